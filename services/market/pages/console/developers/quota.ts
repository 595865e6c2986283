/*
 * Builds the form for a developer's quota and environment, with a notice above it while a request
 * is pending. There are two ways to a new quota: saving typed values, or approving the request as
 * it stands. Both call the market, then `changed`, and put the record that comes back into the
 * form, so the fields show what was stored.
 */
import { html, nothing } from 'lit';
import type { DevApply, Developer } from '#contracts/market-people';
import { dayAndTime, form, toast, whileBusy } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { approveApply, setQuota } from '../../calls/people.ts';
import { pill } from '../../shared/pills.ts';
import { quotaOf } from './records.ts';

/** How many apps a developer may own and where these run. `changed` gives the developer as the market has it then. */
export function quotaForm(dev: Developer, changed: () => Promise<Developer | undefined>) {
  const self = form({
    fields: [
      { name: 'quota', label: '额度（1–50）', kind: 'number', min: 1, max: 50, value: quotaOf(dev) },
      { name: 'envId', label: '环境 ID（可留空 = 公共环境）', placeholder: 'env-xxx', value: dev.envId },
    ],
    submit: '保存',
    busy: '保存中…',
    note: () => html`<p class="hint">额度改到覆盖申请后，这张申请单会自动结单（系统结单），不用再批一次。</p>`,
    async send({ quota, envId }) {
      // The identifier is that of the record the form was made with; the quota and the environment
      // come from the fields.
      const reply = await setQuota(dev.id, quota ?? 0, envId);
      if (!reply.ok) return whyNot(reply);
      // The market may settle requests that the new quota covers, and the toast tells how many:
      // with 2 closed it names them, with 0 it reports just the saving.
      const closed = reply.data.closedApplies.length;
      toast(closed ? `额度 / 环境已保存，${closed} 张申请单已自动结单` : '额度 / 环境已保存', 'ok');
      await show();
      self.say('已保存', 'ok');
    },
  });
  const show = async () => {
    // If the developer is gone after the reload, the fields keep what they have.
    const now = await changed();
    if (now) self.set({ quota: quotaOf(now), envId: now.envId });
  };
  const approve = async (apply: DevApply) => {
    self.say('批准中…');
    const reply = await approveApply(apply);
    if (!reply.ok) {
      self.say(whyNot(reply), 'bad');
      // The failure is told twice: beside the form, where it stays, and as a toast.
      return toast(`批准失败：${whyNot(reply)}`, 'bad');
    }
    // Takes away the progress message before the toast reports success.
    self.say('');
    toast(`已按申请批准 ${apply.wantApps} 个额度，申请单已结单`, 'ok');
    await show();
  };
  const wish = (apply: DevApply) => html`
    <div class="notice warn">
      ${pill('pending', '待处理申请')}
      <span class="grow">${dayAndTime(apply.createdAt)} 提交，申请额度 ${apply.wantApps} 个</span>
      <button type="button" class="primary" @click=${whileBusy(() => approve(apply))}>按申请批准（${apply.wantApps} 个）</button>
    </div>
    <p class="hint below">一次点击 = 额度批到 ${apply.wantApps} 个 + 这张申请单结单</p>`;
  // The form is one lasting element that is put in again at each drawing, while the notice comes
  // and goes with the pending request.
  return { draw: (pending: DevApply | undefined) => html`${pending ? wish(pending) : nothing}${self.element}` };
}
