/*
 * Puts the approval queues and five other record lists behind one row of tabs. The sections share
 * `open`: `enter` sets it from the address and loads that section, and `draw` shows it below the
 * tabs. `look` works apart from `open` and refreshes only what can wait for a decision.
 */
import { html } from 'lit';
import { goTo, tabs, type View } from '#kit';
import { adminToken, signedOn } from '../api.ts';
import type { Header } from '../header.ts';
import { accessLog } from '../records/access-log.ts';
import { auditLog } from '../records/audit.ts';
import { grantLedger } from '../records/grants.ts';
import { keyLedger } from '../records/keys.ts';
import { heldWrites } from '../records/writes.ts';
import { attempt } from '../say.ts';
import type { Section } from '../section.ts';
import type { Queues } from './queues.ts';

/** `look` asks whether something waits, whichever view is open. */
export function approvals(
  queues: Queues,
  { status }: Header,
  redraw: () => void,
): View & { look: () => Promise<void> } {
  // Kept by name because the tab and `look` must use the same list: what `look` loads is what the
  // tab counts.
  const writes = heldWrites(redraw);
  const sections: { id: string; label: string; failed: string; section: Section }[] = [
    section('pending', '待审批', '', { load: queues.load, draw: queues.pending }),
    section('handled', '已处理', '', { load: queues.load, draw: queues.handled }),
    section('grants', '授权台账', '授权台账', grantLedger()),
    section('keys', 'KEY 清单', 'KEY 清单', keyLedger(redraw)),
    section('log', '接口访问日志', '访问日志', accessLog()),
    section('audit', '能力审计', '能力审计', auditLog(redraw)),
    section('write', '写操作审批', '写操作审批', writes),
  ];
  // Lasts as long as the view, so an address with a missing or unknown `tab` leaves the earlier
  // choice in place.
  let open = sections[0]!;
  return {
    id: 'approvals',
    label: '数据权限审批',
    count: queues.count,
    enter({ query }) {
      open = sections.find(({ id }) => id === query.get('tab')) ?? open; // who comes back finds what was open
      void attempt(open.failed, open.section.load);
    },
    async look() {
      await queues.load();
      if (signedOn || adminToken()) await writes.load().catch(() => {}); // the list itself says why
    },
    draw: () => html`
      <div class="approvals-head">
        ${tabs('审批', sections.map(withCount), open.id, setApprovalTab)}
        ${status()}
      </div>
      ${open.section.draw()}`,
  };
}

/**
 * Changes the address only; `enter` reads the id back from `tab` and sets `open`.
 */
const setApprovalTab = (id: string) => goTo(`#/approvals?tab=${id}`);

/** A held write lasts for half an hour only, so it has to be seen from wherever somebody is. */
const withCount = ({ id, label, section }: { id: string; label: string; section: Section }) => ({
  id,
  label,
  count: section.count?.(),
});

/**
 * `name` starts the message for a failed load: '授权台账' gives '授权台账加载失败：'.
 */
function section(id: string, label: string, name: string, section: Section) {
  return { id, label, failed: `${name}加载失败：`, section };
}
