import type { EnvOverview } from '#contracts/environments';
import type { EnvRequest, MyEnvRow, MyEnvsView } from '#contracts/market-environments';
import type { AppReleaseView } from '#contracts/market-releases';

export type EnvView = 'envs' | 'requests' | 'usage';
export type EnvFilter = 'all' | 'running' | 'stopped';
/** `closed`: rejected, withdrawn or given up. */
export type RequestFilter = 'all' | 'pending' | 'approved' | 'closed';

export interface Notice {
  text: string;
  bad?: boolean;
  retry?: boolean;
  /** Shows the way to the sign-in. */
  login?: boolean;
  /** Shows the way to where the market is set up. */
  settings?: boolean;
}

/** Everything that the page shows. A failed load leaves what was there before. */
export const state = {
  overview: undefined as EnvOverview | undefined,
  vms: [] as MyEnvRow[],
  summary: undefined as MyEnvsView['summary'] | undefined,
  /** Viewers may look, and nothing else. Undefined until it is known. */
  canWrite: undefined as boolean | undefined,
  /** The one changed last first. */
  requests: [] as EnvRequest[],
  /** Why the requests can't be read. */
  reqNotice: '',
  /** By app. */
  releases: new Map<string, AppReleaseView>(),
  /** The environments have been read: when there are none, there are none. */
  listReady: false,
  /** The same of the requests. */
  requestsReady: false,
  /** The client has been told of no market, which knows the environments. */
  marketMissing: false,
  notice: { text: '' } as Notice,

  view: 'envs' as EnvView,
  envFilter: 'all' as EnvFilter,
  envQuery: '',
  reqFilter: 'all' as RequestFilter,
  reqQuery: '',
  expandedReq: '',
};

let draw = () => {};

export function drawWith(redrawPage: () => void): void {
  draw = redrawPage;
}

/** Shows what has changed. */
export function redraw(): void {
  draw();
}

export function setNotice(text: string, more: Omit<Notice, 'text'> = {}): void {
  state.notice = { text, ...more };
  redraw();
}

/** Nothing has been read yet, and nothing has failed. */
export function isWaiting(): boolean {
  return !state.listReady && !state.notice.text;
}

export function authNotice(): void {
  const text = '请先用开发者账号登录（与应用市场同一账号）；登录后点「重试」。';
  setNotice(text, { bad: true, retry: true, login: true });
}

/** Production is for those who look after all environments: nobody changes it here, whatever their rights. */
export function isProdEnv({ envType }: Pick<MyEnvRow, 'envType'>): boolean {
  return envType === 'prod';
}

export const envName = ({ name }: Pick<MyEnvRow, 'name'>): string => name || '未命名环境';
