/*
 * Draws the section where a developer asks for more apps, with the earlier applications below the
 * form. The form is made once per `application` call and its element is reused at each drawing,
 * while the records come in through `view`. After a successful submission the caller's `reload`
 * fetches the records again.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { DevApply } from '#contracts/market-people';
import { failureText, form } from '#kit';
import { applyForApps } from '../calls/people.ts';

const STATUS: Record<DevApply['status'], string> = { pending: '待审批', approved: '已通过', rejected: '已驳回' };

export interface Application {
  /** The form with what was asked for before. */
  view(applies: readonly DevApply[]): TemplateResult;
  /**
   * Fills in the number of apps before the form is shown, and leaves the reason alone.
   */
  want(apps: number): void;
}

/** Asks for more apps, or for an environment of one's own. */
export function application(reload: () => Promise<void>): Application {
  const fields = form({
    fields: [
      {
        name: 'wantApps',
        label: '需要的应用数',
        kind: 'number',
        value: 3,
        min: 2,
        max: 50,
        // An empty text counts as 0 and fails, and so does 2.5, which is no whole number.
        check: (text) => (Number.isInteger(Number(text)) && Number(text) >= 2 ? '' : '申请数量至少 2 个'),
      },
      {
        name: 'reason',
        label: '用途说明',
        placeholder: '例如：给车站做三张卡片（泵/扶梯/告警）',
        maxLength: 300,
        wide: true,
      },
    ],
    submit: '提交申请',
    busy: '提交中…',
    // A returned text is the failure message; on success the form says so itself before it
    // reloads.
    async send({ wantApps, reason }, _button, self) {
      const reply = await applyForApps(wantApps, reason);
      if (!reply.ok) return failureText(reply, '提交失败', '应用市场不可达，请稍后再试');
      self.say('已提交，等管理员审批（通过后额度与环境 ID 会更新）', 'ok');
      await reload();
    },
  });
  return {
    want: (wantApps) => fields.set({ wantApps }),
    view: (applies) => html`
      <section class="card application" aria-label="申请更多应用或独立环境">
        <h2>申请更多应用或独立环境 <span class="hint">提交后等管理员审批</span></h2>
        <p>默认额度是 1 个轻量应用。需要部署更多应用时提交申请，管理员审批后会给你更大的额度与指定的环境 ID（费用另计）。</p>
        ${fields.element}
        ${applies.length ? html`<div class="records"><p>申请记录：</p>${applies.map(record)}</div>` : nothing}
      </section>`,
  };
}

/**
 * A status without a label is shown as it came.
 */
const record = ({ id, wantApps, status, comment }: DevApply) =>
  html`<p>${id} 申请 ${wantApps} 个 → <b>${STATUS[status] ?? status}</b>${comment ? `（${comment}）` : nothing}</p>`;
