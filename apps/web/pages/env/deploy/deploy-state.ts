import type { VersionRow } from '#contracts/market-apps';
import type { MyEnvRow } from '#contracts/market-environments';
import type { AppReleaseView } from '#contracts/market-releases';

/** In the order in which they run. */
export const DEPLOY_STEPS = [
  { key: 'precheck', name: '预检', hint: '环境、应用与版本校验' },
  { key: 'snapshot', name: '快照', hint: '记录可回滚的发布前状态' },
  { key: 'deploy', name: '部署', hint: '写入新版本并启动' },
  { key: 'health', name: '运行确认', hint: '市场不提供 scoped 健康检查，按环境状态判定' },
  { key: 'rollback', name: '自动回滚', hint: '仅在失败时执行' },
] as const;

export type StepKey = (typeof DEPLOY_STEPS)[number]['key'];

export interface DeployStep {
  key: StepKey;
  name: string;
  hint: string;
  state: 'wait' | 'active' | 'ok' | 'bad' | 'skip';
  startedAt: number;
  /** How long it took. */
  ms: number;
  evidence: string;
  error: string;
}

/** What the dialog shows: one environment, what is to run there, and how far that has come. */
export interface DeployState {
  env: MyEnvRow;
  appId: string;
  version: string;
  versionsAll: VersionRow[];
  /** Those that may run in an environment of this type. */
  versions: VersionRow[];
  release: AppReleaseView | undefined;
  versionsLoading: boolean;
  versionsError: string;
  steps: DeployStep[];
  outcome: 'done' | 'failed' | undefined;
  /** How the run ended, in words. */
  message: string;
  /** The way back that this run has taken care of. */
  snapshotId: string;
  /** Ends the run; there is one while it goes on. */
  abort: AbortController | undefined;
}

export function newDeploy(env: MyEnvRow): DeployState {
  return {
    env,
    appId: env.appId ?? '',
    version: env.appVersion ?? '',
    versionsAll: [],
    versions: [],
    release: undefined,
    versionsLoading: false,
    versionsError: '',
    ...nothingRun(),
    abort: undefined,
  };
}

export function nothingRun(): Pick<DeployState, 'steps' | 'outcome' | 'message' | 'snapshotId'> {
  const fresh = { state: 'wait', startedAt: 0, ms: 0, evidence: '', error: '' } as const;
  return {
    steps: DEPLOY_STEPS.map((step) => ({ ...step, ...fresh })),
    outcome: undefined,
    message: '',
    snapshotId: '',
  };
}
