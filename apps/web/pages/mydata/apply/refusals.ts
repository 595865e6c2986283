/*
 * Translates a refused application into a line of the form and a text to show there. The reason in
 * the answer is looked up first; the status decides only when the reason is missing or unknown. A
 * refusal that concerns no single field goes to the line `form`.
 */
import { textOf } from '#common/text';
import { fileKeyRequest } from '#contracts/app-keys';
import type { Reply } from '#kit';
import type { Line } from './form-state.ts';

const DATA_WRONG = '数据范围不合法，请重新勾选。';
const NO_DEVELOPER = '当前账号还没有开发者权限，不能提交应用级申请；可以改用用户级申请。';
const NOT_SIGNED_IN = '请先在客户端左下角登录Tarnello 账号，再提交申请。';
const AWAY = '应用市场 / 数据服务不可达，申请未提交；请检查网络后重试。';

/** By the reason that the market or the data service gives: where to say it, and what to say when it has no words. */
const REASONS: Record<string, [line: Line, text: string]> = {
  purpose_too_short: ['purpose', '用途说明至少 10 个字（审批人主要看这一段）。'],
  purpose_too_long: ['purpose', '用途说明最多 300 个字。'],
  write_purpose_required: ['write', '写权限说明至少 10 个字。'],
  dataScopes_required: ['assets', DATA_WRONG],
  bad_data_scopes: ['assets', DATA_WRONG],
  bad_days: ['days', '期限为 1–365 天。'],
  need_login: ['form', NOT_SIGNED_IN],
  login_required: ['form', NOT_SIGNED_IN],
  unauthorized: ['form', NOT_SIGNED_IN],
  dev_forbidden: ['form', NO_DEVELOPER],
  market_role_missing: ['form', NO_DEVELOPER],
  market_unreachable: ['form', AWAY],
  data_unreachable: ['form', AWAY],
};

/** These are said in the page's own words. */
const OWN_WORDS: Record<string, [line: Line, text: string]> = {
  contact_required: ['contact', '联系人不能为空。'],
  market_route_missing: [
    'form',
    `应用中心版本过旧，缺少 ${fileKeyRequest.path} 接口；请升级应用中心，或改用用户级申请。`,
  ],
};

export function refusalOf({ status, body, message }: Pick<Reply<unknown>, 'status' | 'body' | 'message'>): {
  line: Line;
  text: string;
} {
  // `error` goes before `reason` when the answer has both.
  const reason = textOf(body?.error) || textOf(body?.reason);
  // `Object.hasOwn` keeps a reason such as `constructor` from finding what each object inherits.
  const own = Object.hasOwn(OWN_WORDS, reason) && OWN_WORDS[reason];
  if (own) return { line: own[0], text: own[1] };
  // Status 0 means that no answer came, so there is no use in looking further.
  if (status === 0) return { line: 'form', text: '本机网关不可达，申请未提交。' };
  const [line, text] = (Object.hasOwn(REASONS, reason) && REASONS[reason]) || byStatus(status);
  // `bad_days` without a message gives the line `days` with the table's text; with a message, the
  // same line gets that message.
  return { line, text: message || text };
}

function byStatus(status: number): [Line, string] {
  if (status === 401) return ['form', NOT_SIGNED_IN];
  if (status === 403) return ['form', NO_DEVELOPER];
  return ['form', `提交失败（HTTP ${status}），请稍后重试。`];
}
