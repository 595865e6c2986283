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
