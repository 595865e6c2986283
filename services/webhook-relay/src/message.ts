/*
 * Turns a notice into the request that a target expects. `requestFor` chooses the form by the
 * target's type: the chat platforms get the text that `markdown` writes, any other target the
 * notice as it came. The address stays as configured unless a DingTalk target has a secret; then
 * `signed` extends it.
 */
import { createHmac } from 'node:crypto';
import type { Unchecked } from '#contracts/call';
import type { AlertNotice } from '#contracts/environment-alerts';
import type { RelayTarget } from './config.ts';

/** What is known of a notice: that it names its rule. Everything else may be missing. */
export type Notice = Unchecked<AlertNotice> & { rule: unknown };

const ICONS: Record<string, string> = { high: '🔴', warn: '🟠', info: '🔵' };

/** The chat platforms refuse longer texts. */
const MOST_BYTES = 4096;

export function markdown(notice: Notice): string {
  const { kind, severity, message, environmentId, at, detail } = notice;
  // Being resolved outweighs the severity, so a resolved `high` shows ✅; a severity without an
  // icon gets the bell.
  const icon = kind === 'resolved' ? '✅' : (ICONS[String(severity)] ?? '🔔');
  const text = [
    `### ${icon} ${titleOf(notice)}`,
    `- 级别：${severity || '—'}`,
    `- 内容：${message || ''}`,
    `- 环境：${environmentId || '—'}`,
    `- 时间：${at || ''}`,
    ...(detail ? [`- 详情：\`${JSON.stringify(detail)}\``] : []),
  ].join('\n');
  // The limit counts bytes, so the cut may fall inside a character. With `stream: true` the
  // decoder holds such a remainder back, where it would otherwise write U+FFFD.
  const beginning = Buffer.from(text).subarray(0, MOST_BYTES);
  return new TextDecoder('utf-8', { ignoreBOM: true }).decode(beginning, { stream: true }); // without half a character
}

const titleOf = ({ kind, rule }: Notice) => `环境管理${kind === 'resolved' ? '恢复' : '告警'}：${rule}`;

/** What a target is sent, and where to. */
export function requestFor(target: RelayTarget, notice: Notice, now = Date.now()): { url: string; body: unknown } {
  const { url } = target;
  switch (target.type?.toLowerCase()) {
    case 'dingtalk': {
      const body = { msgtype: 'markdown', markdown: { title: titleOf(notice), text: markdown(notice) } };
      return { url: target.secret ? signed(url, target.secret, now) : url, body };
    }
    case 'wecom':
      return { url, body: { msgtype: 'markdown', markdown: { content: markdown(notice) } } };
    case 'feishu':
      return { url, body: { msg_type: 'text', content: { text: markdown(notice) } } };
    default:
      return { url, body: notice };
  }
}

/**
 * The time is both signed and sent, since the robot needs it to compute the same signature. Base64
 * may contain `+`, `/` and `=`, which must be escaped in a query. Each try in `post` calls
 * `requestFor` anew and so signs with a fresh time.
 */
function signed(url: string, secret: string, now: number): string {
  const signature = createHmac('sha256', secret).update(`${now}\n${secret}`).digest('base64');
  return `${url}${url.includes('?') ? '&' : '?'}timestamp=${now}&sign=${encodeURIComponent(signature)}`;
}
