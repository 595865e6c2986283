/*
 * Offers the decisions that fit somebody's state and carries them out. Somebody pending can be
 * approved or rejected, somebody active disabled, somebody disabled enabled again; other states
 * get no button. The calls come from `decisions[kind]`, while `word` only fills the texts. Whether
 * the market accepts or refuses, the people are loaded anew, because a refusal can mean that the
 * row on the page is out of date.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { PersonStatus } from '#contracts/market-people';
import { confirm, formDialog, type Reply, toast, whileBusy } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { decisions } from '../../calls/people.ts';
import { pill } from '../../shared/pills.ts';

export interface Person {
  id: string;
  status: PersonStatus;
}

export interface Decisions {
  /** What these people are, for the market and in words. */
  kind: keyof typeof decisions;
  word: '开发者' | '使用者';
  /** Asked before somebody is shut out. */
  warning?: string;
  /** `批准` unless told. */
  approve?: string;
  /** Asks for the people anew: also when somebody else was faster. */
  load: () => Promise<void>;
  /** Something was decided. */
  decided?: () => void;
}

/** What an administrator can decide about somebody, as far as their state allows it. */
export function decisionButtons({ id, status }: Person, options: Decisions): TemplateResult | typeof nothing {
  const { kind, word, warning, approve = '批准', load, decided } = options;
  const ask = decisions[kind];
  // `what` is the verb in both toasts, so 批准 with 开发者 reads 已批准开发者. The request is already under
  // way when it is handed in.
  const decide = async (what: string, answer: Promise<Reply<unknown>>) => {
    const reply = await answer;
    if (reply.ok) decided?.();
    if (reply.ok) toast(`已${what}${word}`, 'ok');
    else toast(`${what}失败：${whyNot(reply)}`, 'bad');
    await load();
  };
  const reject = async () => {
    const rejected = await formDialog({
      title: `驳回${word}申请`,
      fields: [{ name: 'comment', label: '驳回理由（必填）', kind: 'area', required: '不能为空', wide: true }],
      submit: [{ id: 'reject', label: '驳回', danger: true }],
      failed: '驳回失败',
      send: async ({ comment }) => {
        const reply = await ask.reject(id, comment);
        if (reply.ok) return;
        // Not awaited, so the dialog can show the reason at once while the list behind it is
        // refreshed. Returning nothing tells the dialog that the rejection went through.
        void load();
        return whyNot(reply);
      },
    });
    // Closed without a rejection: nothing has changed, and a refused attempt has already reloaded
    // the people.
    if (!rejected) return;
    decided?.();
    toast(`已驳回${word}申请`, 'ok');
    await load();
  };
  const disable = async () => {
    const question = { title: `停用${word}`, text: warning, action: '停用', danger: true };
    // Without a `warning` there is no question, and the click disables at once.
    if (!warning || (await confirm(question))) await decide('停用', ask.setStatus(id, 'disabled'));
  };
  const button = (label: string, act: () => Promise<unknown>, look = '') =>
    html`<button type="button" class="small ${look}" @click=${whileBusy(act)}>${label}</button>`;
  if (status === 'pending')
    return html`${button(approve, () => decide('批准', ask.approve(id)))} ${button('驳回', reject, 'danger')}`;
  if (status === 'active') return button('停用', disable, 'danger');
  return status === 'disabled' ? button('启用', () => decide('启用', ask.setStatus(id, 'active'))) : nothing;
}

const STATUS: Record<string, [code: string, label: string]> = {
  active: ['active', '已通过'],
  pending: ['pending', '待审批'],
  rejected: ['rejected', '已驳回'],
  disabled: ['offline', '已停用'],
};

export function personStatusPill(status: string): TemplateResult {
  // An unknown status is shown as it came, without a code; an empty one becomes a dash.
  const [code, label] = STATUS[status] ?? ['', status || '—'];
  return pill(code, label);
}
