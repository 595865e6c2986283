import { describeError, Refusal } from '#common';
import { type HistoryStore, openHistoryStore } from '../history-store.ts';

let warned = false;

/** The open history, or null when there is none just now: a chat goes on without. Only the first time is worth a line. */
export async function historyFor(where: string): Promise<HistoryStore | null> {
  try {
    return await openHistoryStore();
  } catch (error) {
    if (!warned) {
      console.warn(`[davudov-web] 对话历史库不可用（${where}）：${describeError(error)}；本轮对话不落库`);
    }
    warned = true;
    return null;
  }
}

/** The same for requests that are about nothing else. */
export async function requireHistory(where: string): Promise<HistoryStore> {
  const store = await historyFor(where);
  if (store) return store;
  throw new Refusal('history_unavailable', '对话历史暂时不可用（服务端历史库打不开），本轮对话不影响');
}

/** Does something with the history; when that fails the caller reads what failed, and why. */
export async function withHistory<T>(reason: HistoryFault, what: string, use: () => Promise<T>): Promise<T> {
  try {
    return await use();
  } catch (error) {
    throw new Refusal(reason, `${what}：${describeError(error)}`);
  }
}

type HistoryFault = 'history_read_failed' | 'history_write_failed';
