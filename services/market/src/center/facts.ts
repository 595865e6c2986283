import { asRecord, recordsIn } from '#common';
import { type Alert, listAlerts } from '#contracts/environment-alerts';
import { type EnvRelease, listReleases } from '#contracts/environment-releases';
import {
  type EnvOverview,
  envOverview,
  type HostView,
  listHosts,
  listVms,
  type PublicSnapshot,
  type PublicVm,
} from '#contracts/environments';
import type { EnvFreshness } from '#contracts/market-center';
import type { EnvironmentClient, EnvironmentReply } from '../environment-service/client.ts';

export type EnvFault = 'env_not_configured' | 'env_unreachable' | 'env_bad_payload';

/** What the environment service said for one view. A list that is null wasn't asked for, or couldn't be read. */
export interface EnvFacts {
  /** The environments are known. */
  ok: boolean;
  /** Something that was asked for is missing. */
  stale: boolean;
  asOf: string;
  reason: EnvFault | null;
  vms: PublicVm[] | null;
  hosts: HostView[] | null;
  alerts: Alert[] | null;
  releases: EnvRelease[] | null;
  quota: EnvOverview['quota'] | null;
  usage: EnvOverview['usage'] | null;
}

/** The environments, and what else a view shows of them, all asked for at once. */
export async function envFacts(
  environments: EnvironmentClient,
  ...wanted: ('hosts' | 'alerts' | 'releases' | 'overview')[]
): Promise<EnvFacts> {
  const asOf = new Date().toISOString();
  const [vms, hosts, alerts, releases, overview] = await Promise.all([
    environments.read(listVms),
    wanted.includes('hosts') ? environments.read(listHosts) : null,
    wanted.includes('alerts') ? environments.read(listAlerts, {}, { limit: 50 }) : null,
    wanted.includes('releases') ? environments.read(listReleases, {}, { limit: 50 }) : null,
    wanted.includes('overview') ? environments.read(envOverview) : null,
  ]);
  const reason = firstFault(vms, hosts, alerts, releases, overview);
  return {
    ok: vms.ok,
    stale: reason !== null,
    asOf,
    reason,
    vms: listIn(vms, 'vms'),
    hosts: listIn(hosts, 'hosts'),
    alerts: listIn(alerts, 'alerts'),
    releases: listIn(releases, 'releases'),
    quota: overview?.data?.quota ?? null,
    usage: overview?.data?.usage ?? null,
  };
}

/** What the center shows of the environment service, by the name of the list in its replies. */
interface Lists {
  vms: PublicVm;
  hosts: HostView;
  alerts: Alert;
  releases: EnvRelease;
  snapshots: PublicSnapshot;
}

/** The list that a reply holds; null when it wasn't asked for or couldn't be read. */
export function listIn<K extends keyof Lists>(
  reply: EnvironmentReply<Pick<{ [Name in keyof Lists]: Lists[Name][] }, K>> | null,
  name: K,
): Lists[K][] | null {
  return reply?.ok ? (recordsIn(asRecord(reply.data)[name]) as unknown as Lists[K][]) : null;
}

/** Why the first of some reads failed that did; null when none has. */
export function firstFault(...replies: (EnvironmentReply<unknown> | null)[]): EnvFault | null {
  const failed = replies.find((reply) => reply && !reply.ok);
  return failed ? faultOf(failed) : null;
}

function faultOf({ reason }: EnvironmentReply<unknown>): EnvFault {
  return reason === 'env_not_configured' || reason === 'env_bad_payload' ? reason : 'env_unreachable';
}

export function freshnessOf({ stale, asOf, reason }: EnvFacts): EnvFreshness {
  return { stale, asOf, reason, envType: null };
}
