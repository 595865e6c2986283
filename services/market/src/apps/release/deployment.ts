/*
 * Hands versions to the environment service, either for one environment or as a plan over several,
 * and turns its replies into a `DeployResult`. Both ways send the same package payload, extended
 * by who deployed it. A reply with status 0 is handled apart, as it carries no outcome: after a
 * time-out the environments are asked what they run now. Failed replies become results with `ok`
 * false, so callers have to look at the result.
 */
import { type PlanRecord, type ReleasePlan, releaseToVm, runPlan } from '#contracts/environment-releases';
import { ENVIRONMENT_WORK_MS } from '#contracts/environment-work';
import type { PublicVm } from '#contracts/environments';
import type { VersionMeta } from '#contracts/market-apps';
import type { DeployResult } from '#contracts/market-releases';
import { stateAfterTimeout } from '../../environment-service/after-timeout.ts';
import { readEnvironments } from '../../environment-service/all-environments.ts';
import type { EnvironmentClient, EnvironmentReply } from '../../environment-service/client.ts';
import type { Settings } from '../../settings.ts';
import { storedArtifactPath } from '../../store.ts';

/** Where the environment service finds the package of a version. */
interface PackagePayload {
  appId: string;
  version: string;
  /** For a service on this machine. */
  artifact: string;
  /** For one on another. */
  artifactUrl: string;
  /**
   * Left out altogether when the version record has no checksum.
   */
  sha256?: string;
}

/** Brings versions into environments. */
export interface Deployment {
  configured: boolean;
  /** The production environments of an app, running or not; null when nobody can tell. */
  fetchProdEnvs(appId: string): Promise<PublicVm[] | null>;
  /**
   * Only puts the data together; nothing is sent.
   */
  deployPayload(appId: string, version: string, meta: VersionMeta): PackagePayload;
  /**
   * A version that is never deployed comes back as skipped, without a request. Without
   * `deployedBy` the payload says nothing of its origin.
   */
  deployToEnv(
    vmId: string,
    appId: string,
    version: string,
    meta: VersionMeta,
    deployedBy?: string,
  ): Promise<DeployResult>;
  /** The first environment is tried before the others get the version; after a failure all return to the old one. */
  callReleasePlan(
    appId: string,
    version: string,
    meta: VersionMeta,
    envs: PublicVm[],
    batchSize: number,
    actor: string,
  ): Promise<DeployResult>;
}

/** Only packages are unpacked into environments. */
export function isVappMeta({ artifactFormat }: Pick<VersionMeta, 'artifactFormat'>): boolean {
  // A record without a format, or with an empty one, counts as a package.
  return !artifactFormat || artifactFormat === 'vapp';
}

/** Why a version is never deployed; null for one that is. */
export function skipReasonOf(
  meta: Pick<VersionMeta, 'artifactFormat' | 'type'>,
): 'web_artifact' | 'native_artifact' | null {
  if (isVappMeta(meta)) return null;
  // A missing type counts as web: a raw artifact without one gives `web_artifact`, a raw one of
  // type cs gives `native_artifact`.
  return (meta.type || 'web') === 'web' ? 'web_artifact' : 'native_artifact';
}

export function createDeployment(
  { dataRoot, port, publicBase }: Pick<Settings, 'dataRoot' | 'port' | 'publicBase'>,
  environments: EnvironmentClient,
): Deployment {
  // Without a public base the download address points at this machine, where only a service on the
  // same machine can use it.
  const marketBase = publicBase || `http://127.0.0.1:${port}`;

  // Only a time-out leaves open whether the work was done, so only then is the state looked up.
  // Other failures keep their own message.
  async function faultOf({ timedOut, message }: EnvironmentReply<unknown>, vmIds: string[]): Promise<string> {
    return timedOut ? stateAfterTimeout(environments, vmIds) : message;
  }

  // Id and version are encoded, so that a slash or question mark in them can't change the path.
  const deployPayload: Deployment['deployPayload'] = (appId, version, meta) => ({
    appId,
    version,
    artifact: storedArtifactPath(dataRoot, meta),
    artifactUrl: `${marketBase}/market/dl/${encodeURIComponent(appId)}/${encodeURIComponent(version)}`,
    ...(meta.sha256 && { sha256: meta.sha256 }),
  });

  return {
    configured: environments.configured,
    deployPayload,
    async fetchProdEnvs(appId) {
      const { data } = await readEnvironments(environments);
      // An empty list means that the app has no production environment; null means that the
      // environments couldn't be read. Callers have to keep the two apart.
      return data?.filter((env) => env.appId === appId && env.envType === 'prod') ?? null;
    },
    async deployToEnv(vmId, appId, version, meta, deployedBy) {
      const reason = skipReasonOf(meta);
      if (reason) return { skipped: true, reason, vmId };
      const origin = deployedBy ? { deployedBy, deploySource: 'market' } : {};
      const payload = { ...deployPayload(appId, version, meta), ...origin };
      const reply = await environments.change(releaseToVm, { id: vmId }, payload);
      const { ok, status, data, message } = reply;
      if (status === 0) return { ok, reason: reply.reason, message: await faultOf(reply, [vmId]), vmId };
      return { ok, status, vmId, entry: data?.entry ?? null, steps: data?.steps ?? null, message: message || null };
    },
    async callReleasePlan(appId, version, meta, envs, batchSize, actor) {
      const vmIds = envs.map(({ id }) => id);
      // The order of `envs` decides which one is tried first, so the list must not be empty: the
      // `!` only quiets the type check.
      const sent = { vmIds, canaryVmId: vmIds[0]!, batchSize, rollbackOnFailure: true } as const;
      const origin = { deployedBy: `admin:${actor}`, deploySource: 'market' };
      const plan: ReleasePlan = { ...deployPayload(appId, version, meta), ...origin, ...sent };
      const limit = ENVIRONMENT_WORK_MS.server * vmIds.length; // one after another
      const reply = await environments.change(runPlan, {}, plan, limit);
      if (reply.status === 0) {
        // `plan_failed` is kept for a configured service that gave no answer; otherwise the
        // client's own reason is passed on.
        const error = environments.configured ? 'plan_failed' : reply.reason;
        return { ...sent, ok: false, error, message: await faultOf(reply, vmIds) };
      }
      const { data } = reply;
      // The record comes either under `plan` or as the reply itself. Without data it is empty, and
      // the values that were sent fill the gaps below.
      const record: Partial<PlanRecord> = (data && 'plan' in data ? data.plan : data) ?? {};
      // Follows the order of the work, first environment and then the batches, so the step named
      // is that of the earliest failure.
      const tried = [record.canary, ...(record.batches ?? []).flatMap(({ results }) => results)];
      const failedAt = tried.find((one) => one?.ok === false)?.failedAt;
      // Success needs both an accepted request and a record with `ok` true: status 200 with a
      // failed plan gives `ok` false. What the service recorded replaces what was sent.
      return {
        ...sent,
        ok: reply.ok && record.ok === true,
        status: reply.status,
        planId: record.planId ?? '',
        failedVmId: record.failedVmId ?? '',
        ...(failedAt && { failedAt }),
        canaryVmId: record.canaryVmId ?? sent.canaryVmId,
        vmIds: record.vmIds ?? vmIds,
        batchSize: record.batchSize ?? batchSize,
        error: reply.reason || null,
        message: (!reply.ok && reply.message) || null, // a plan that was carried out is told as a success, also when it failed
      };
    },
  };
}
