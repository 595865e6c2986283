/*
 * Shows the latest 100 audit records, and offers an export and a check of the log's hash chain.
 * The table and the check are independent: `verify` asks the service for a verdict on the chain,
 * not on the rows shown here. Its result is kept in `output` and `isSound` until the next check,
 * and `draw` puts it below the table.
 */
import { html } from 'lit';
import type { AuditEntry, AuditOutcome, ChainVerification } from '#contracts/audit';
import { readAudit, verifyAudit } from '#contracts/data-service';
import { dayAndTime, statusTag, type Tone, titled, whileBusy } from '#kit';
import { askData } from '../api.ts';
import { list } from '../list.ts';
import { attempt } from '../say.ts';
import { outputBox, type Section } from '../section.ts';
import { saveExport } from './export.ts';

/**
 * The type makes this table cover each known outcome; one that the service sends beyond those gets
 * the plain tone in the cell below.
 */
const TONES: Record<AuditOutcome, Tone> = { success: 'ok', denied: 'bad', approval_required: 'warn', error: 'bad' };

export function auditLog(redraw: () => void): Section {
  let output = '';
  // Starts as true so that the output box, still empty, is not marked as bad before the first
  // check.
  let isSound = true;
  const entries = list<AuditEntry>({
    label: '能力审计',
    key: ({ traceId, ts, seq }) => `${traceId} ${ts} ${seq}`,
    most: 100,
    load: async (signal) => (await askData(readAudit, {}, { limit: 100 }, { signal })).records,
    columns: [
      { title: '时间', value: ({ ts }) => dayAndTime(ts), class: 'when' },
      { title: '应用', value: ({ appId }) => appId, class: 'address' },
      { title: '能力', value: ({ capabilityId }) => capabilityId, class: 'code' },
      { title: '设备', value: ({ deviceCode }) => deviceCode, class: 'code' },
      {
        title: '结果',
        value: ({ outcome }) => outcome,
        cell: ({ outcome }) => statusTag(TONES[outcome] ?? 'plain', outcome),
      },
      { title: '原因', value: ({ reason }) => reason, class: 'long' },
    ],
    empty: '没有记录',
  });
  // Catches its own faults, because a check that could not be made is also a result to show in the
  // box.
  async function verify(): Promise<void> {
    try {
      const found = await askData(verifyAudit);
      // Text and flag change together, so that an earlier verdict's colour never stands beside a
      // new text.
      [output, isSound] = [verdict(found), found.ok];
    } catch (fault) {
      // A failed request counts as not sound: nothing was proved, so it must not look like a pass.
      [output, isSound] = [`校验失败：${(fault as Error).message}`, false];
    }
    // `output` is a plain variable, so the page shows the verdict only once it is drawn again.
    redraw();
  }
  return {
    load: entries.load,
    draw: () =>
      titled({
        title: '能力审计',
        hint: '一次调用一条，含拒绝原因；导出与完整性校验。',
        tools: html`
          <button type="button" @click=${whileBusy(() => attempt('', entries.load))}>刷新</button>
          <button type="button" @click=${whileBusy(() => saveExport('audit'))}>导出 CSV</button>
          <button type="button" @click=${whileBusy(verify)}>校验完整性</button>`,
        content: html`${entries.element}${outputBox(output, !isSound)}`,
      }),
  };
}

function verdict({ ok, total, chained, legacy, headHash, brokenAt }: ChainVerification): string {
  // `brokenAt` is written out as JSON, so its fields are shown whatever they are.
  if (!ok) return `发现断链 ✘\n位置：${JSON.stringify(brokenAt)}\n（共 ${total} 条，已链 ${chained}）`;
  // The first 16 characters of the head hash are enough to compare by eye. When there is no hash,
  // just the ellipsis remains.
  return `链完整 ✔\n记录 ${total} 条（已链 ${chained}，历史未链 ${legacy}）\n链头 ${(headHash ?? '').slice(0, 16)}…`;
}
