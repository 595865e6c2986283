/*
 * Builds the notices about an app's data key. Three sources are asked in a fixed order: the
 * market's warnings, the status of the key, and how its scopes compare with the declaration. Each
 * yields pairs of tone and text, and callouts drops blank and repeated texts before it turns the
 * rest into markup.
 */
import { html, type TemplateResult } from 'lit';
import type { DataKeyStatus } from '#contracts/app-keys';
import type { Tone } from '#kit';
import { grantScopes } from '../../cards/key-scopes.ts';
import { fmtTime } from '../formats.ts';
import { KEY_DESC, keyDesc, unknownCause } from './key-state.ts';
import { rowStatus } from './permissions.ts';
import type { PermissionRow } from './records.ts';

type Callout = readonly [tone: Tone, text: string];

/**
 * Tones without an entry, such as warn and bad, get the exclamation mark.
 */
const MARKS: Partial<Record<Tone, string>> = { ok: '✓', info: 'i' };

export function callout(tone: Tone, text: unknown): TemplateResult {
  return html`<p class="notice ${tone}"><b aria-hidden="true">${MARKS[tone] ?? '!'}</b><span>${text}</span></p>`;
}

/** What the developer should know before anything else. Nothing is said twice. */
export function callouts(status: DataKeyStatus, declared: readonly PermissionRow[]): TemplateResult[] {
  // Set.add returns the set, which is truthy, so the filter below notes a text and keeps it in one
  // step. Of two equal texts the first stays, with its tone.
  const texts = new Set<string>();
  return [...warnings(status), ...aboutState(status), ...aboutScopes(status, declared)]
    .filter(([, text]) => text.trim() && !texts.has(text) && texts.add(text))
    .map(([tone, text]) => callout(tone, text));
}

/** What the page says in words of its own. */
const SAID_ELSEWHERE = ['not_written', 'inherited_system_key', 'local_key_unverified', 'not_owner'];

function warnings({ status, warnings }: DataKeyStatus): Callout[] {
  // For an unknown status aboutState already explains the cause through keyDesc, so the warnings
  // would say it twice.
  if (status === 'unknown') return [];
  return warnings
    .filter(({ code }) => !SAID_ELSEWHERE.includes(code))
    .map(({ code, message }) => ['warn', message || code]);
}

function aboutState(status: DataKeyStatus): Callout[] {
  const { request, grant, key } = status;
  const text = `申请已提交（${request?.id || 'req_…'}），等待数据管理员审批；批准后 keyId 自动写入 app.json，不需要手抄。`;
  // Added to other statuses too: a key that is revoked or expired may have a new request waiting.
  const waiting: Callout[] = request?.status === 'pending' ? [['info', text]] : [];
  switch (status.status) {
    case 'pending':
      return waiting;
    case 'rejected': {
      const reason = request?.reason ? `：${request.reason}` : '，原因未填写';
      return [['bad', `申请被驳回${reason}。按驳回原因修改数据范围或用途后重新申请。`]];
    }
    case 'expired':
    case 'revoked':
      return [['bad', KEY_DESC[status.status]], ...waiting];
    case 'unknown': // a right that is missing is no fault
      return [[unknownCause(status)?.code === 'developer_required' ? 'info' : 'warn', keyDesc(status)]];
    case 'inherited':
      return [['warn', KEY_DESC.inherited], ...waiting];
    case 'approved': {
      const text = `已批准（${fmtTime(request?.decidedAt)}），keyId 已由服务端绑定到这个应用。`;
      // The approval is announced only if the latest request is the approved one and a grant id
      // exists. If a further request is pending on an approved key, the waiting notice appears
      // instead.
      const isLast = request?.status === 'approved' && (grant?.grantId || key?.grantId);
      return isLast && request.decidedAt ? [['ok', text]] : waiting;
    }
    default:
      return [];
  }
}

function aboutScopes(status: DataKeyStatus, declared: readonly PermissionRow[]): Callout[] {
  const opensAll = grantScopes(status).some(({ dataDomains }) => dataDomains?.includes('*'));
  const wantsAll = declared.some(({ domain }) => domain === '*');
  // Unaligned rows are counted apart from uncovered ones: a grant of two of the four readings, for
  // example, counts here.
  const unaligned = declared.filter((row) => rowStatus(row, status) === 'unaligned').length;
  const said: Callout[] = [];
  // A declaration that asks for * itself, or an app that declares nothing, brings no advice to
  // narrow the key.
  if (status.status === 'approved' && opensAll && declared.length && !wantsAll) {
    said.push(['warn', 'KEY 的范围大于应用声明；建议下次续期时收紧到声明范围。']);
  }
  if (unaligned) {
    const why = '应用声明 id 与数据目录 id 暂无法归一';
    said.push(['warn', `有 ${unaligned} 项领域词表待对齐（${why}），不会直接判成未覆盖。`]);
  }
  return said;
}
