/*
 * Turns a failed reply into one sentence for the user, going from the most exact source to the
 * least: a known reason in the body, the status 401 or 403, the kind of connection error, and at
 * last whatever parts there are. noticeSignedOut is a separate step that only reacts to the
 * status, so callers use it beside the text.
 */
import type { Reply } from '#kit';
import { authNotice } from './state.ts';

const SIGN_IN = '请先用开发者账号登录（与应用市场同一账号）';

/** What the reasons of gateway, market and environment service mean to the user. */
const FRIENDLY_ERRORS: Record<string, string> = {
  env_token_invalid: '环境服务登录状态已失效，请重新登录后再试',
  unauthorized: '登录状态已失效，请重新登录后再试',
  login_required: SIGN_IN,
  need_login: SIGN_IN,
  dev_forbidden: '当前账号没有开发者权限',
  dev_required: '请用开发者账号登录（与应用市场同一账号）',
  not_app_owner: '这不是你的应用',
  app_not_found: '应用还没在市场登记',
  app_required: '请选择所属应用：环境必须挂在你的应用上',
  env_readonly: '只读账号不能操作',
  env_not_found: '环境不存在或不属于你',
  confirm_required: '删除环境需要二次确认',
  market_unreachable: '应用中心暂不可达，请稍后重试',
  market_bad_response: '应用中心返回异常，请稍后重试',
  env_not_configured: '应用市场还没有接上环境服务，请联系市场管理员',
  env_unreachable: '环境服务暂不可达，请稍后重试',
  bad_env_type: '环境类型只能是 dev / test / staging / prod',
  forbidden: '当前账号没有这个环境的操作权限',
  prod_requires_admin: '生产环境只能由管理员操作',
  prod_confirm_required: '创建生产环境需要管理员二次确认',
  version_required: '请选择要部署的版本',
  version_not_allowed: '这个版本不能部署到当前环境，请选择允许的版本',
  version_not_found: '制品仓里找不到这个版本，请先上传',
  release_required: '该应用还没有线上版本，先在市场控制台发布',
  approval_required: '创建算力需要环境管理员审批：请用「申请环境」提交申请',
  name_required: '请填写环境名称',
  reason_required: '请填写用途/申请理由（至少 6 个字）',
  bad_spec: 'vCPU / 内存 / 磁盘超出允许范围',
  env_request_not_found: '申请单不存在或不属于你',
  already_decided: '该申请已经审批过了，刷新后可看到最新状态',
  not_pending: '该申请已不在待审批状态',
  not_resubmittable: '这张申请单不能再修改重提（已通过需新建申请，已废弃为终态）',
  not_abandonable: '这张申请单不能废弃；待审批的请用「撤回」',
  quota_exceeded: '配额不足：申请保持待审批，请联系环境管理员扩容或调整规格',
};

const NO_ANSWER = { timeout: '请求超时', aborted: '已取消', unreachable: '网络错误' };

/** What to tell the user of a failed reply. */
export function httpError({ status, body, message, error }: Reply<unknown>): string {
  // The field reason goes before error, and a reply without a body gives an empty string.
  const reason = String(body?.reason || body?.error || '');
  // Checks own keys only, because a reason such as toString would otherwise find an inherited
  // function.
  if (Object.hasOwn(FRIENDLY_ERRORS, reason)) return FRIENDLY_ERRORS[reason]!;
  if (status === 401) return '登录状态已失效，请重新登录后再试';
  if (status === 403) return '当前账号没有这个操作的权限';
  if (error) return NO_ANSWER[error];
  // Status 500 with reason deploy_failed and no message gives "HTTP 500 · deploy_failed"; empty
  // parts leave no separator behind.
  return [`HTTP ${status}`, reason, message].filter(Boolean).join(' · ');
}

/** Shows the way to the sign-in when that is what a reply asks for. */
export function noticeSignedOut({ status }: Reply<unknown>): void {
  if (status === 401) authNotice();
}
