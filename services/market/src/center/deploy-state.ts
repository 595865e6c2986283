/*
 * Works out an app's deployment state by comparing its newest version with the environments that
 * carry its id. Each matching environment becomes a row, the rows are grouped by type, and the
 * running ones decide between deployed and failed. Without a match, the release history tells a
 * rollback from an app that was not deployed. The functions do no reading of their own and leave
 * the lists they are given unchanged.
 */
import { newestFirst } from '#common';
import type { EnvRelease } from '#contracts/environment-releases';
import type { PublicVm } from '#contracts/environments';
import type { AppSummary } from '#contracts/market-apps';
import type { DeployProjection, EnvRow } from '#contracts/market-center';

type KnownApp = Pick<AppSummary, 'appId' | 'versions'>;

/** Where an app runs. An environment list that couldn't be read makes that unknown, never "not deployed". */
export function mapDeployState(
  app: KnownApp,
  vms: readonly PublicVm[] | null,
  releases: readonly EnvRelease[] | null,
): DeployProjection {
  if (!vms) return { ...nowhere(), state: 'unknown', reason: 'env_unreachable' };
  // Relies on the versions being ordered newest first. An app without versions gives null, and
  // then nothing matches exactly and no drift is reported.
  const latest = app.versions[0]?.version ?? null;
  const envs = vms.filter(({ appId }) => appId === app.appId).map((vm) => rowOf(vm, latest));
  if (envs.length === 0) return { ...nowhere(), state: wasRolledBack(app, releases) ? 'rolled_back' : 'not_deployed' };

  // groupBy leaves out groups without members. Assigning onto the empty groups keeps an array for
  // each type, which `byType.prod[0]` needs.
  const byType = Object.assign(nowhere().byType, Object.groupBy(envs, groupOf));
  const prod = byType.prod[0] ?? null;
  const where = { envs, byType, prod, hasProd: prod !== null };
  const running = envs.filter(({ state }) => state === 'deployed');
  if (running.length === 0) {
    const stopped = { matchedVersion: envs[0]!.appVersion, isLatest: null, versionDrift: false };
    return { ...where, ...stopped, state: 'failed', reason: 'process_not_running' };
  }
  // An environment on the newest version wins wherever it stands in the list. With 0.0.4 newest
  // and both 0.0.3 and 0.0.4 running, the match is 0.0.4 without drift; with 0.0.3 alone it is
  // 0.0.3 with drift.
  const exact = running.find(({ versionMatch }) => versionMatch === 'exact');
  return {
    ...where,
    state: 'deployed',
    reason: null,
    matchedVersion: (exact ?? running[0]!).appVersion,
    isLatest: exact !== undefined,
    versionDrift: !exact && latest !== null,
  };
}

/** The projection of an app that is in no environment. */
export function nowhere(): DeployProjection {
  // Builds new arrays on each call, because mapDeployState assigns its groups into the returned
  // `byType`. A shared constant would carry one app's environments over to the next.
  return {
    state: 'not_deployed',
    reason: null,
    envs: [],
    byType: { prod: [], test: [], staging: [], dev: [], unclassified: [] },
    prod: null,
    hasProd: false,
    matchedVersion: null,
    isLatest: null,
    versionDrift: false,
  };
}

function rowOf(vm: PublicVm, latest: string | null): EnvRow {
  return {
    envId: vm.id,
    name: vm.name || vm.id,
    status: vm.status || 'unknown',
    appVersion: vm.appVersion || null,
    port: vm.port ?? null,
    hostId: vm.hostId || null,
    versionMatch: latest !== null && vm.appVersion === latest ? 'exact' : 'other',
    state: vm.status === 'running' ? 'deployed' : 'failed',
    envType: vm.envType || null,
    envTypeSource: vm.envTypeSource || (vm.envType ? 'manual' : null),
  };
}

function groupOf({ envType }: EnvRow): keyof DeployProjection['byType'] {
  // An own-property check keeps inherited names such as 'toString' from passing as a type. A
  // missing or unlisted type ends up in 'unclassified'.
  return envType && Object.hasOwn(nowhere().byType, envType) ? envType : 'unclassified';
}

function wasRolledBack({ appId }: KnownApp, releases: readonly EnvRelease[] | null): boolean {
  // Only the newest release counts, so a later success clears an earlier rollback. The filter
  // creates a new array, so sorting doesn't reorder the caller's list, and without releases the
  // result is false.
  const [newest] = (releases ?? []).filter((release) => release.appId === appId).sort(newestFirst(({ at }) => at));
  return newest?.ok === false && newest.rolledBack;
}
