import { type Reply, type RequestOptions, request, tabStore } from '#kit';

const API = '/market/api/v1';
const TOKEN = 'qz-market-admin';

/** The administrator's token, for whoever has no account. It is gone when the tab is closed. */
export const token = {
  get: () => tabStore.get(TOKEN) ?? '',
  set: (value: string) => tabStore.set(TOKEN, value.trim()),
  forget: () => tabStore.remove(TOKEN),
};

/** Asks the market, with a path below its API. */
export function ask(path: string, options: RequestOptions = {}): Promise<Reply<unknown>> {
  const given = token.get();
  return request(`${API}/${path}`, { ...options, headers: given ? { 'x-market-token': given } : {} });
}

/** Why a call came to nothing: the market's own words where it has some. */
export function faultText({ status, message }: Reply<unknown>, what: string): string {
  if (status === 0) return `网络不可达：${message || '请求失败'}`;
  return message || `${what}（HTTP ${status}）`;
}
