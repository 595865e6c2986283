/*
 * Assembles the environment pages from several reads sent to the environment service at once. In
 * each view one read is essential and the others are supplementary: if a supplementary one fails,
 * its list is empty and `stale` is set. When the essential read fails, the list view still returns
 * an object with `ok: false`, while the single view throws a Refusal. The single view also adds
 * what the market knows of the app deployed there.
 */
import { Refusal, recordsIn } from '#common';
import { listAlerts } from '#contracts/environment-alerts';
import { listReleases } from '#contracts/environment-releases';
import { type EnvOverview, envOverview, listHosts, listSnapshots, showVm } from '#contracts/environments';
import { readCatalog } from '../catalog.ts';
import type { EnvironmentClient } from '../environment-service/client.ts';
import { getListing } from '../listings.ts';
import { getApp } from '../store.ts';
import { firstFault, listIn } from './facts.ts';
import { ENV_TYPE_SPEC } from './fixed.ts';
import { headOf } from './reading.ts';
import { fourStates } from './states.ts';

const MOST_RELEASES = 5;

/** All environments. Where they can't be read the view says so, for no environments would be a fact. */
export async function centerEnvs(environments: EnvironmentClient) {
  const [overview, hosts, alerts, releases] = await Promise.all([
    environments.read(envOverview),
    environments.read(listHosts),
    environments.read(listAlerts, {}, { limit: 50 }),
    environments.read(listReleases, {}, { limit: 50 }),
  ]);
  // Spread into both the failed and the full reply, so callers find these fields either way.
  const types = { envType: null, envTypeSpec: ENV_TYPE_SPEC };
  // Only the overview decides whether the view fails. If just the alerts can't be read, for
  // instance, the environments are still shown and the reply is marked stale.
  const fault = firstFault(overview);
  if (fault) {
    const message = '环境服务不可达；页面应显示"环境数据不可用"，不要显示 0 台环境';
    const nothing = { quota: null, usage: null, vms: [], hosts: [], alerts: [], runningReleases: [] };
    return { ok: false as const, stale: true, error: fault, message, ...types, ...nothing };
  }
  const { quota = null, usage = null } = overview.data ?? {};
  const vms = recordsIn(overview.data?.vms) as unknown as EnvOverview['vms'];
  const reason = firstFault(hosts, alerts, releases);
  // Releases of environments that are not in the current list are dropped before the cut to five,
  // so they don't take up places. The rest keep the order in which the service sent them.
  const known = new Set(vms.map(({ id }) => id));
  const running = (listIn(releases, 'releases') ?? []).filter(({ vmId }) => known.has(vmId));
  return {
    stale: reason !== null,
    reason,
    ...types,
    quota,
    usage,
    vms,
    hosts: listIn(hosts, 'hosts') ?? [],
    alerts: listIn(alerts, 'alerts') ?? [],
    runningReleases: running.slice(0, MOST_RELEASES),
    unclassified: vms.filter(({ envType }) => !envType).length,
  };
}

/** One environment with its history. */
export async function centerEnv(dataRoot: string, environments: EnvironmentClient, envId: string, asOf: string) {
  // Has to come before the reads, because a failed read of the environment is refused as
  // unreachable below, which would hide that no service is configured.
  if (!environments.configured) throw new Refusal('env_not_configured', '市场未配置 MARKET_ENV_BASE，无法读取环境');
  const [found, snapshots, releases, alerts] = await Promise.all([
    environments.read(showVm, { id: envId }),
    environments.read(listSnapshots, { id: envId }),
    environments.read(listReleases, {}, { limit: 100 }),
    environments.read(listAlerts, {}, { limit: 100 }),
  ]);
  const env = found.data;
  // Only this read is essential. The snapshots, releases and alerts may fail and then show as
  // empty lists with `stale` set.
  if (!found.ok || !env) throw new Refusal('env_unreachable', '环境管理服务不可达，暂不能读取该环境');
  // Releases and alerts are requested for the whole service and narrowed to this environment here.
  // Empty values become null, except for the host, which falls back to 'local'.
  return {
    stale: firstFault(snapshots, releases, alerts) !== null,
    envType: env.envType || null,
    envTypeSpec: ENV_TYPE_SPEC,
    env: {
      envId: env.id,
      name: env.name,
      status: env.status,
      envType: env.envType || null,
      envTypeSource: env.envTypeSource || (env.envType ? 'manual' : null),
      envTypeUpdatedAt: env.envTypeUpdatedAt || null,
      cpu: env.cpu,
      memMB: env.memMB,
      diskGB: env.diskGB,
      hostId: env.hostId || 'local',
      port: env.port || null,
      appId: env.appId || null,
      appVersion: env.appVersion || null,
      createdAt: env.createdAt || null,
    },
    app: env.appId ? await appThere(dataRoot, env.appId, asOf) : null,
    releases: (listIn(releases, 'releases') ?? []).filter(({ vmId }) => vmId === envId),
    snapshots: listIn(snapshots, 'snapshots') ?? [],
    alerts: (listIn(alerts, 'alerts') ?? []).filter(({ message }) => message.includes(envId)),
    writeHint: '本页只读；启停/发布/回滚请回 /env/console/',
  };
}

/** Where else the app runs is not looked up here, so its deployment reads as unknown. */
async function appThere(dataRoot: string, appId: string, asOf: string) {
  const app = await getApp(dataRoot, appId);
  // An environment may carry an app id that the market has no app for; the page then shows the
  // environment with a null app.
  if (!app) return null;
  // The lists must be null and not empty: mapDeployState reads an empty list as 'not_deployed',
  // but null as 'unknown'.
  const unread = { ok: false, stale: true, asOf, reason: 'env_unreachable' } as const;
  const facts = { ...unread, vms: null, hosts: null, alerts: null, releases: null, quota: null, usage: null };
  // Taken out so that `updatedAt` doesn't end up in the reply with the rest of the head.
  const { updatedAt, ...head } = headOf(app);
  return { ...head, states: fourStates(app, readCatalog(dataRoot), facts, getListing(dataRoot, appId)) };
}
