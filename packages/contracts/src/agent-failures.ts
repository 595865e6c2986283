/** Why a run of the agent runtime failed, and what the user can do about it. */
export interface Failure {
  code: string;
  hint: string;
}

const SESSION_MISSING =
  /\bsession\s+("[^\s"]*"|\S+)\s+(does not exist|not found)|(unknown|no such) session\b[\s:]*("[^\s"]*"|\S*)/i;

/** The machine's proxy, certificates or clock keep the line from being made, and do so again a moment later. */
const BARRED = /ERR_PROXY|CERT_|_CERT|UNABLE_TO_VERIFY|certificate/i;

/** The first one that the error text matches decides. A status stands alone: it may also occur amid a longer number. */
const KINDS: [RegExp, string, string][] = [
  [
    /MISSING_CREDENTIAL|no API key|API key for provider/i,
    'no_api_key',
    '没有可用的模型密钥：到「设置 → 模型与密钥」填 API Key',
  ],
  [/(?<!\d)401(?!\d)|Unauthorized|invalid api.?key/i, 'invalid_api_key', '模型密钥无效或已过期：到设置里换一个 Key'],
  [/(?<!\d)402(?!\d)|insufficient|quota|balance/i, 'quota_exceeded', '账户余额/配额不足：充值或换用其他 Key/模型'],
  [/(?<!\d)429(?!\d)|rate.?limit|too many requests/i, 'rate_limited', '请求过于频繁被限流：稍等片刻重试'],
  [BARRED, 'network', '连不上模型服务：检查代理、证书或本机时间，或把接口地址改为内网端点'],
  [
    /ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|socket hang up|fetch failed/i,
    'network',
    '连不上模型服务：检查网络/代理，或把接口地址改为内网端点',
  ],
  [/context|token limit|too long|maximum context/i, 'context_overflow', '新开一个会话，或把长文档拆成几次问'],
  [/dsh-acl-locks|acl.*lock/i, 'sandbox_lock', '沙箱锁冲突：已自动重试一次，仍失败请重启客户端'],
];

export function classifyError(errorText: string, exitCode: number | null): Failure {
  // a session's id is any text: its digits are no status and its letters no reason
  const text = errorText.replace(SESSION_MISSING, '');
  const kind = KINDS.find(([pattern]) => pattern.test(text));
  if (kind) return { code: kind[1], hint: kind[2] };
  if (text !== errorText) {
    return { code: 'session_missing', hint: '原会话已不存在（升级或清理后常见）：已自动新开一个会话' };
  }
  const lastLine = errorText
    .split('\n')
    .map((line) => line.trim())
    .findLast(Boolean);
  return { code: `exit_${exitCode}`, hint: lastLine ?? '未识别的错误' };
}

/** Whether the same turn may well succeed a little later. */
export function isTransient(error: string, errorText = ''): boolean {
  const text = errorText.replace(SESSION_MISSING, '');
  if (/ECONNRESET|ETIMEDOUT|EAI_AGAIN|socket hang up|(?<!\d)(429|502|503|504)(?!\d)/i.test(text)) return true;
  const [code] = error.split(':');
  return ['network', 'rate_limited', 'stalled'].includes(code!) && !BARRED.test(text);
}
