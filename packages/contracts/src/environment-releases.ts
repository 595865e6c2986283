import { call } from './call.ts';
import type { PublicVm } from './environments.ts';

/** Which version of an app is to run in an environment, and where its package lies. Drivers get it whole. */
export interface DeployPayload {
  /** A registered build, which then decides about package, app and version. */
  buildId?: string;
  appId?: string;
  version?: string;
  /** A file on the service's machine. */
  artifact?: string;
  /** From where the package is fetched when there is no such file. */
  artifactUrl?: string;
  sha256?: string;
  deployedBy?: string;
  [more: string]: unknown;
}

/** The same version for several environments: one first, then the others. */
export interface ReleasePlan extends DeployPayload {
  vmIds?: string[];
  canaryVmId?: string;
  batchSize?: number;
  /** Only an exact false leaves the new version where it already runs. */
  rollbackOnFailure?: boolean;
  /** The release of this environment fails without being tried. */
  simulateFailVmId?: string;
}

export type ReleaseStepName = '预检' | '快照（回滚点）' | '部署' | '健康检查' | '自动回滚' | '模拟失败';

export interface ReleaseStep {
  name: ReleaseStepName;
  ok: boolean;
  ms: number;
  detail?: unknown;
  error?: string;
  code?: string;
}

/** One attempt to release, as the history keeps it. */
export interface EnvRelease {
  id: string;
  at: string;
  vmId: string;
  appId: string | null;
  version: string;
  environmentId: string;
  ok: boolean;
  rolledBack: boolean;
  steps: ReleaseStep[];
  entry: string | null;
}

export interface PlanResult {
  vmId: string;
  ok: boolean;
  failedAt: string | null;
}

/** One release to several environments, as the history keeps it. */
export interface PlanRecord {
  planId: string;
  at: string;
  appId: string | null;
  version: string | null;
  canaryVmId: string;
  vmIds: string[];
  batchSize: number;
  ok: boolean;
  canary: PlanResult;
  batches: { vmIds: string[]; results: PlanResult[]; ok: boolean }[];
  rollbacks: { vmId: string; ok: boolean; error: string | null; appVersion: string | null }[];
  failedVmId: string | null;
  durationMs: number;
}

/** A package that was registered, so that releases can name it. */
export interface BuildRecord {
  buildId: string;
  at: string;
  artifact: string;
  sha256: string;
  size: number;
  appId: string;
  version: string;
  type: string;
  entry: string | null;
  externalBuild: boolean;
  entries: number;
  manifest: Record<string, unknown>;
}

/** What came of a release to one environment. A failure says what was tried, and may have no environment to show. */
export interface ReleaseReply {
  steps: ReleaseStep[];
  vm?: PublicVm;
  release?: EnvRelease;
  /** Where the app answers. */
  entry?: string | null;
  /** Only of a failure; absent when it ended before anything was deployed. */
  rolledBack?: boolean;
}

/** A plan that ran gives its record; when the first environment failed, with that release's steps beside it. */
export type PlanReply = PlanRecord | { plan: PlanRecord; steps: ReleaseStep[] };

export const releaseToVm = call<DeployPayload, ReleaseReply>('POST', '/env/vms/:id/release');
export const runPlan = call<ReleasePlan, PlanReply>('POST', '/env/release-plan');

/** Without snapshot, health check and history. */
export const deployToVm = call<DeployPayload, { deployed: boolean; vm: PublicVm; entry: string | null }>(
  'POST',
  '/env/vms/:id/deploy',
);

export const listReleases = call<{ limit?: number }, { count: number; releases: EnvRelease[] }>('GET', '/env/releases');

/** Oldest first. */
export const listPlans = call<{ limit?: number }, { plans: PlanRecord[] }>('GET', '/env/plans');
export const listBuilds = call<{ limit?: number }, { count: number; builds: BuildRecord[] }>('GET', '/env/builds');
export const showBuild = call<null, BuildRecord>('GET', '/env/builds/:id');

/** `idempotent`: the package was registered before. */
export const registerBuild = call<
  Pick<DeployPayload, 'artifact' | 'artifactUrl' | 'sha256' | 'appId' | 'version'>,
  BuildRecord & { idempotent?: boolean }
>('POST', '/env/builds');
