import { pageState, type Reply } from '#kit';
import { NO_MARKET, notSetUp } from '../../cards/not-set-up.ts';
import { marketMissing } from '../publish/session.ts';
import type { Load } from './records.ts';

/** Asks anew. What is shown already stays until the answer is there. Words in place of data say what went wrong. */
export async function read<T extends object>(
  load: Load<T>,
  ask: () => Promise<T | string>,
  redraw: () => void,
): Promise<void> {
  Object.assign(load, { loading: true, error: '' });
  redraw();
  const found = await ask();
  const isFault = typeof found === 'string';
  Object.assign(load, { loading: false, error: isFault ? found : '', data: isFault ? undefined : found });
  redraw();
}

/** The content as soon as there is any; until then what the reader waits for, or why it can't come. */
export function whenRead<T>(load: Load<T>, waiting: string, again: () => void, content: (data: T) => unknown): unknown {
  if (load.data !== undefined) return content(load.data);
  if (load.error === NO_MARKET) return notSetUp(NO_MARKET);
  return load.loading
    ? pageState({ state: 'loading', text: waiting })
    : pageState({ state: 'failed', text: load.error, act: again });
}

/** Why an answer is none, in the service's own words where it has some. */
export function reasonOf({ status, message, body }: Reply<unknown>): string {
  if (marketMissing()) return NO_MARKET;
  if (status === 0) return '服务不可达，请稍后重试';
  return message || String(body?.reason ?? '') || `请求失败（HTTP ${status}）`;
}
