import { html, nothing } from 'lit';
import type { DevApply } from '#contracts/market-people';
import { dayAndTime, form, toast, whileBusy } from '#kit';
import { pill } from '../../shared/pills.ts';
import { ask, errText } from '../session.ts';
import { type Developer, quotaOf } from './records.ts';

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
      const path = `devs/${encodeURIComponent(dev.id)}/quota`;
      const reply = await ask<{ closedApplies: string[] }>(path, { body: { quota: quota ?? 0, envId } });
      if (!reply.ok) return errText(reply);
      const closed = reply.data.closedApplies?.length ?? 0;
      toast(closed ? `额度 / 环境已保存，${closed} 张申请单已自动结单` : '额度 / 环境已保存', 'ok');
      await show();
      self.say('已保存', 'ok');
    },
  });
  const show = async () => {
    const now = await changed();
    if (now) self.set({ quota: quotaOf(now), envId: now.envId });
  };
  const approve = async ({ id, wantApps }: DevApply) => {
    self.say('批准中…');
    const body = { decision: 'approve', comment: `按申请批准：额度 ${wantApps} 个`, quota: wantApps };
    const reply = await ask(`dev-applies/${encodeURIComponent(id)}`, { body });
    if (!reply.ok) {
      self.say(errText(reply), 'bad');
      return toast(`批准失败：${errText(reply)}`, 'bad');
    }
    self.say('');
    toast(`已按申请批准 ${wantApps} 个额度，申请单已结单`, 'ok');
    await show();
  };
  const wish = (apply: DevApply) => html`
    <div class="notice warn">
      ${pill('pending', '待处理申请')}
      <span class="grow">${dayAndTime(apply.createdAt)} 提交，申请额度 ${apply.wantApps} 个</span>
      <button type="button" class="primary" @click=${whileBusy(() => approve(apply))}>按申请批准（${apply.wantApps} 个）</button>
    </div>
    <p class="hint below">一次点击 = 额度批到 ${apply.wantApps} 个 + 这张申请单结单</p>`;
  return { draw: (pending: DevApply | undefined) => html`${pending ? wish(pending) : nothing}${self.element}` };
}
