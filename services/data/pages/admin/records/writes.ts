import { html } from 'lit';
import { plainLine } from '#common/text';
import type { ApprovalTicket } from '#contracts/capability';
import { approveWrite, listApprovals, rejectWrite } from '#contracts/data-service';
import { dayAndTime, statusTag, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { list } from '../list.ts';
import { askReason, attempt } from '../say.ts';
import { outputBox, type Section } from '../section.ts';

/** Writes that apps and agents asked for. Each is carried out once, when somebody here agrees. */
export function heldWrites(redraw: () => void): Section {
  let output = '';
  const writes = list<ApprovalTicket>({
    label: '写操作审批',
    key: ({ id }) => id,
    load: async (signal) => (await askData(listApprovals, {}, { status: 'pending' }, { signal })).approvals,
    columns: [
      { title: '时间', value: ({ createdAt }) => dayAndTime(createdAt) },
      { title: '应用', value: ({ appId }) => appId },
      {
        title: '能力',
        value: ({ capabilityId }) => capabilityId,
        cell: (ticket) =>
          html`<code>${plainLine(ticket.capabilityId)}</code><div class="command">${commandOf(ticket)}</div>`,
        class: 'long',
      },
      { title: '设备', value: ({ deviceCode }) => plainLine(deviceCode ?? ''), class: 'code' },
      { title: '状态', value: ({ status }) => status, cell: ({ status }) => statusTag('warn', status) },
      {
        title: '操作',
        class: 'actions',
        // A second click would only be refused, and cover what came of the first.
        cell: (ticket) => html`
          <button type="button" class="small primary" @click=${whileBusy(() => approve(ticket))}>批准并执行</button>
          <button type="button" class="small danger" @click=${() => reject(ticket)}>驳回</button>`,
      },
    ],
    empty: '没有待审批',
  });

  /** How many there are stands outside the list too. */
  const load = () => writes.load().finally(redraw);

  async function approve({ id }: ApprovalTicket): Promise<void> {
    try {
      const { result } = await askData(approveWrite, { id }, { comment: '管理台批准' });
      output = `已执行：${JSON.stringify(result, null, 2)}`;
    } catch (fault) {
      output = `失败：${(fault as Error).message}`;
      return redraw();
    }
    redraw();
    await attempt('', load);
  }
  async function reject({ id }: ApprovalTicket): Promise<void> {
    const comment = await askReason({ title: '驳回写操作', target: '驳回后本次写操作不会执行。' });
    if (!comment) return;
    await attempt('驳回失败：', async () => {
      await askData(rejectWrite, { id }, { comment });
      await load();
    });
  }

  return {
    load,
    count: () => writes.rows.length,
    draw: () =>
      titled({
        title: '写操作审批',
        hint: '批准即执行一次；驳回必须写意见。',
        tools: html`<button type="button" @click=${whileBusy(() => attempt('', load))}>刷新</button>`,
        content: html`${writes.element}${outputBox(output)}`,
      }),
  };
}

/** All that would be sent to the device, so that nobody approves what they can't see. */
function commandOf({ params, deviceCode }: ApprovalTicket): string {
  const { code, value, ...others } = params;
  const setsProperty = code !== undefined && value !== undefined;
  return Object.entries(setsProperty ? { [String(code)]: value, ...others } : params)
    .filter(([name, given]) => name !== 'deviceCode' || given !== deviceCode)
    .map(([name, given]) => plainLine(`${name} = ${typeof given === 'string' ? given : JSON.stringify(given)}`))
    .join('，');
}
