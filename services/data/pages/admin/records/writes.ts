import { html, type TemplateResult } from 'lit';
import { asRecord, plainLine } from '#common/text';
import { WRITE_IN_DOUBT } from '#contracts/capability';
import { approveWrite, type HeldWrite, listApprovals, rejectWrite } from '#contracts/data-service';
import { dayAndTime, statusTag, titled, whileBusy } from '#kit';
import { type ApiError, askData } from '../api.ts';
import { list } from '../list.ts';
import { askReason, attempt } from '../say.ts';
import { outputBox, type Section } from '../section.ts';

/** Writes that apps and agents asked for. Each is carried out once, when somebody here agrees. */
export function heldWrites(redraw: () => void): Section {
  let output = '';
  let hasFailed = false;
  const writes = list<HeldWrite>({
    label: '写操作审批',
    key: ({ id }) => id,
    load: async (signal) => (await askData(listApprovals, {}, { status: 'pending' }, { signal })).approvals,
    columns: [
      { title: '时间', value: ({ createdAt }) => dayAndTime(createdAt), class: 'when' },
      { title: '应用', value: ({ appId }) => appId, class: 'address' },
      {
        title: '能力',
        value: ({ capabilityId }) => capabilityId,
        cell: commandCell,
        class: 'long',
      },
      {
        title: '设备',
        value: ({ deviceCode }) => deviceCode,
        cell: ({ names, deviceCode }) => {
          const code = plainLine(deviceCode ?? '—');
          return names?.device ? namedAndCoded(plainLine(names.device), code) : html`<b class="code">${code}</b>`;
        },
        class: 'long',
      },
      { title: '状态', value: ({ status }) => status, cell: () => statusTag('warn', '待审批') },
      {
        title: '操作',
        class: 'actions',
        // A second click would only be refused, and cover what came of the first.
        cell: (ticket) => html`
          <div class="decide">
            <button type="button" class="primary" @click=${whileBusy(() => approve(ticket))}>批准并执行</button>
            <button type="button" class="danger" @click=${() => reject(ticket)}>驳回</button>
          </div>`,
      },
    ],
    empty: '没有待审批',
  });

  /** How many there are stands outside the list too. */
  const load = () => writes.load().finally(redraw);

  async function approve({ id }: HeldWrite): Promise<void> {
    hasFailed = false;
    try {
      const { result } = await askData(approveWrite, { id }, { comment: '管理台批准' });
      // an engine may take a write and say that the device hasn't carried it out
      const told = asRecord(result).executed === false ? '已下发，但引擎答复设备还没有执行' : '已执行';
      output = `${told}：${JSON.stringify(result, null, 2)}`;
    } catch (fault) {
      output = `失败：${whyNot(fault as ApiError)}`;
      hasFailed = true;
      return redraw();
    }
    redraw();
    await attempt('', load);
  }
  async function reject({ id, deviceCode, names }: HeldWrite): Promise<void> {
    const comment = await askReason({ title: '驳回写操作', target: '驳回后本次写操作不会执行。' });
    if (!comment) return;
    hasFailed = false;
    output = ''; // what came of another write would be taken for what came of this one
    redraw();
    await attempt('驳回失败：', async () => {
      await askData(rejectWrite, { id }, { comment });
      output = `已驳回：${plainLine(names?.device || deviceCode || id)}`;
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
        content: html`${writes.element}${outputBox(output, hasFailed)}`,
      }),
  };
}

/** Where the service itself says nothing, the write may be on its way: whoever asks for it again may send it twice. */
function whyNot({ message, status, body }: ApiError): string {
  const isLost = status === 0 || (status >= 500 && !body?.reason);
  return isLost ? `${message}；${WRITE_IN_DOUBT}` : message;
}

/** What will happen, in the words of the station where the engine has some, and below it the codes that are sent. */
function commandCell(ticket: HeldWrite): TemplateResult {
  const act = actOf(ticket);
  const capability = plainLine(ticket.capabilityId);
  const command = commandOf(ticket);
  if (act) return namedAndCoded(act, `${capability} ${command}`);
  return html`<b class="code">${command || capability}</b> <div class="hint code">${command ? capability : ''}</div>`;
}

function namedAndCoded(name: string, codes: string): TemplateResult {
  return html`<strong>${name}</strong> <div class="hint code">${codes}</div>`;
}

/** `B泵启停控制 → 运行`; empty when the engine has no names for it. */
function actOf({ names }: HeldWrite): string {
  return names?.property ? plainLine(`${names.property} → ${names.value}`) : '';
}

/** All that would be sent to the device, so that nobody approves what they can't see. */
function commandOf({ params, deviceCode }: HeldWrite): string {
  const { code, value, ...others } = params;
  const setsProperty = code !== undefined && value !== undefined;
  return Object.entries(setsProperty ? { [String(code)]: value, ...others } : params)
    .filter(([name, given]) => name !== 'deviceCode' || given !== deviceCode)
    .map(([name, given]) => plainLine(`${name} = ${typeof given === 'string' ? given : JSON.stringify(given)}`))
    .join('，');
}
