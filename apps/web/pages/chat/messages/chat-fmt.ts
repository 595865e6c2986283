import { unescaped } from '#common/text';
import { timeAgo } from '#kit';

export { humanSize as fmtSize } from '#common/text';

const NO_KEY = { title: '还没配置模型密钥', hint: '到账号菜单「模型与密钥」填写 API Key 后重试' };

/** What to say about a failed turn, by its error code. */
const ERR_TEXT = new Map(
  Object.entries({
    no_api_key: NO_KEY,
    missing_api_key: NO_KEY,
    invalid_api_key: { title: '模型密钥无效或已过期', hint: '到账号菜单「模型与密钥」换一个新的 Key' },
    quota_exceeded: { title: '账户余额或配额不足', hint: '充值，或换一个 Key / 换模型' },
    rate_limited: { title: '请求被限流了', hint: '等几十秒再试，已自动重试过' },
    network: { title: '连不上模型服务', hint: '检查网络或代理；内网可把接口地址改成内网端点' },
    context_overflow: { title: '这个会话太长了', hint: '新开一个会话，或把长文档拆成几次问' },
    sandbox_lock: { title: '沙箱锁冲突', hint: '已自动重试；仍失败请重启客户端' },
    session_missing: { title: '会话已更新', hint: '旧会话不在了，已自动新开一个' },
    stalled: { title: '模型长时间没有响应', hint: '可能是网络中断，点重试继续' },
    unheard: { title: '这条消息没有送达', hint: '本地服务当时没有接下它，点重试再发一次' },
    timeout: { title: '生成超时', hint: '点重试继续' },
  }),
);

const WRONG_ADDRESS =
  '模型接口地址不对（404） — 到「模型与密钥」：DeepSeek 官方地址留空（内部走 /anthropic），自建兼容端点要填到 /anthropic 这一级';

/** One line for the user about a failed turn. A detail says more than the hint that belongs to the code. */
export function friendlyError(code: string, detail = ''): string {
  if (/HTTP_404/i.test(detail)) return WRONG_ADDRESS;
  const known = ERR_TEXT.get(codeOf(code));
  const title = known?.title ?? `执行失败：${code || '未知错误'}`;
  const hint = detail || known?.hint;
  return hint ? `${title} —— ${hint}` : title;
}

/** Whether the user is told by the code alone what went wrong. */
export function speaksForItself(code: string): boolean {
  return ERR_TEXT.has(codeOf(code));
}

/** A text may follow the code. */
function codeOf(code: string): string {
  return code.replace(/:.*/s, '');
}

/** `999`, `1.0k`, `1.25M`. */
export function fmtTok(count: number): string {
  if (count >= 1e6) return `${(count / 1e6).toFixed(2)}M`;
  return count >= 1000 ? `${(count / 1000).toFixed(1)}k` : `${count}`;
}

/** How long ago a time was: `刚刚`, `5 分`, `3 小时`, `6 天`, then the date. Empty for none. */
export function relTime(ms: number, now = Date.now()): string {
  return timeAgo(ms, { now, gap: ' ' });
}

/** The file name that an image's address ends with. */
export function imageNameOf(address: string): string {
  const path = URL.parse(address, globalThis.location?.href)?.pathname ?? '';
  return unescaped(path.split('/').at(-1)!) || 'image.png';
}

/** A file's content as base64. */
export function fileToB64(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).split(',')[1] ?? '');
    reader.onerror = () => reject(new Error('读取文件失败'));
    reader.readAsDataURL(file);
  });
}
