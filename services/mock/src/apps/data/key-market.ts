import type { AppKeyWarning } from '#contracts/app-keys';
import { askService } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import { marketBase, marketSilent } from '../../market/base.ts';
import { clearDevSession } from '../../market/developer-session.ts';
import { type DevSessionFailure, ensureDevSession } from '../../market/developer-sign-in.ts';

/** What the market says of an app's data key, or why it says nothing. */
export interface KeyReply {
  /** 0 when no answer came. */
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: a reply is anything until its caller has checked it
  json?: any;
  /** The market could not be asked. Its message may be empty. */
  failure?: { reason: string; message: string };
}

/** Asks the market as the developer that the user is. A session that it no longer accepts is left for the next attempt. */
export async function askForKeys<Sent>(call: Call<Sent>, values: PathValues, sent: Sent): Promise<KeyReply> {
  const found = await ensureDevSession();
  if (!found.ok) return { status: found.status, failure: withoutSession(found) };
  const base = marketBase();
  const headers = { accept: 'application/json', cookie: found.session.cookie };
  const reply = await askService(base, call, values, sent, { headers, timeoutMs: 15_000 });
  if (reply.error) return { status: 0, failure: { reason: 'market_unreachable', message: marketSilent(base, reply) } };
  if (reply.status === 401) clearDevSession('empty');
  return { status: reply.status, json: reply.json };
}

function withoutSession({ stage, reason, message, refusal }: DevSessionFailure): NonNullable<KeyReply['failure']> {
  switch (stage) {
    case 'signed-out':
      return { reason: 'need_login', message: '' };
    case 'refused':
      return { reason: refusal?.error || 'dev_sso_failed', message: refusal?.message ?? '' };
    case 'no-cookie':
      return { reason, message: '' };
    case 'unreachable':
      return { reason, message };
  }
}

/** Why the state of a key can't be told, in words that nobody takes for an approval. */
export function warningOf({ status, json, failure }: KeyReply): AppKeyWarning {
  const reason = failure?.reason || json?.error || `http_${status}`;
  if (['need_login', 'user_login_required'].includes(reason) || status === 401) {
    return {
      code: 'need_login',
      message: '请先登录Tarnello 账号（与应用市场同一账号），再查看数据授权状态',
    };
  }
  if (['dev_forbidden', 'market_role_missing'].includes(reason)) {
    const hint = '请到应用市场控制台「使用者与授权」给自己开通开发者权限后点「重试」。';
    return {
      code: 'developer_required',
      message: `当前账号还没有「开发者」权限，看不到应用的数据授权状态。${hint}`,
    };
  }
  if (reason === 'not_owner') {
    return { code: reason, message: json?.message || '这个应用属于其他开发者，无法查看数据授权' };
  }
  if (status === 404) {
    const hint = '暂时无法确认授权状态；这不代表已授权。请把应用中心升级到与客户端一致的版本。';
    return { code: 'market_route_missing', message: `应用中心版本过旧，缺少 data-key 接口，${hint}` };
  }
  if (reason === 'market_unreachable' || status === 0 || status >= 500 || (!failure && !json)) {
    return { code: 'data_unreachable', message: '无法连接数据服务，暂时无法确认授权状态；这不代表已授权。' };
  }
  const message = failure?.message || json?.message || `应用中心返回异常（HTTP ${status}）`;
  return { code: reason, message };
}
