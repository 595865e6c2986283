import { html, nothing, type TemplateResult } from 'lit';
import type { GateCheck } from '#contracts/market-apps';
import { pageState, statusTag, type Tone } from '#kit';

/** How a gate of the review went, in a word. What waits for a person has not failed. */
export function checkState({ ok, requiresAck, acknowledged }: Readonly<GateCheck>): [tone: Tone, label: string] {
  if (ok) return ['ok', '通过'];
  if (ok === false) return ['bad', '不通过'];
  if (requiresAck) return acknowledged ? ['ok', '已确认'] : ['warn', '需确认'];
  return ['plain', '跳过'];
}

/** The same where nobody confirms anything. */
export function plainCheckState({ ok }: Readonly<GateCheck>): [tone: Tone, label: string] {
  if (ok === false) return ['bad', '不通过'];
  return ok ? ['ok', '通过'] : ['plain', '未执行'];
}

/** Every gate with what it found. */
export function checkList(checks: readonly GateCheck[], stateOf = checkState): TemplateResult {
  if (!checks.length) return pageState({ state: 'empty', text: '无逐关证据' });
  return html`
    <ul class="lines checks">
      ${checks.map(
        (check) => html`
          <li>
            ${statusTag(...stateOf(check))}
            <div class="grow">${check.name || check.id}<div class="hint">${check.detail}</div></div>
          </li>`,
      )}
    </ul>`;
}

export interface CheckCounts {
  passed: number;
  failed: number;
  /** Nobody has looked, or nobody had to. */
  skipped: number;
}

export function countChecks(checks: readonly GateCheck[]): CheckCounts {
  const passed = checks.filter(({ ok }) => ok).length;
  const failed = checks.filter(({ ok }) => ok === false).length;
  return { passed, failed, skipped: checks.length - passed - failed };
}

/** How the gates went in all. What a person has confirmed counts as passed. */
export function checkSummary(checks: readonly GateCheck[]): TemplateResult {
  const { passed, failed, skipped } = countChecks(checks);
  const settled = checks.filter(({ ok, acknowledged }) => ok === null && acknowledged).length;
  const open = awaiting(checks).length;
  return summary(checks, passed + settled, failed, `跳过 ${skipped - settled}`, open ? `需确认 ${open}` : '');
}

export function plainCheckSummary(checks: readonly GateCheck[]): TemplateResult {
  const { passed, failed, skipped } = countChecks(checks);
  return summary(checks, passed, failed, `未执行 ${skipped}`);
}

const summary = ({ length }: readonly GateCheck[], passed: number, failed: number, rest: string, open = '') => html`
  <p class="row below">
    共 ${length} 关 ${statusTag('ok', `通过 ${passed}`)} ${statusTag('bad', `不通过 ${failed}`)}
    ${statusTag('plain', rest)} ${open ? statusTag('warn', open) : nothing}
  </p>`;

/** The gates that only a person can let pass. */
export const awaiting = (checks: readonly GateCheck[]) =>
  checks.filter(({ requiresAck, acknowledged }) => requiresAck && !acknowledged);

/** The checks as they will be recorded once somebody has confirmed them with this reason. */
export function confirmed(checks: readonly GateCheck[], reason: string): GateCheck[] {
  return checks.map((check) => {
    if (!check.requiresAck) return check;
    const isNoted = !reason || check.detail.includes('管理员已确认');
    const detail = isNoted ? check.detail : `${check.detail}（管理员已确认：${reason}）`;
    return { ...check, acknowledged: true, detail };
  });
}
