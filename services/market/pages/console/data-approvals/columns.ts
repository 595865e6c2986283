/*
 * Defines the table columns for two kinds of data request, those for apps and those of users. The
 * columns for identifier, requester and status are shared; the rest differ, as the two records
 * carry different fields. In both tables a pending request gets buttons to approve or reject it,
 * and a decision that went through calls the `load` that the page passed in.
 */
import { html, type TemplateResult } from 'lit';
import type { AppKeyRequest } from '#contracts/app-keys';
import type { DataRequest } from '#contracts/data-service';
import { type Column, dayAndTime, orDash, twoLines, whileBusy } from '#kit';
import { dayOverTime } from '../../shared/blocks.ts';
import { DOMAIN_NAME, SYSTEM_NAME, textOf } from '../../shared/labels.ts';
import { requestStatusPill } from '../../shared/pills.ts';
import { approveAppKeyRequest, rejectAppKeyRequest } from '../keys/operations.ts';
import { scopeCell } from '../keys/scopes.ts';
import { approveDataRequest, rejectDataRequest } from './decisions.ts';

/**
 * The shared columns may read just the fields that both kinds have.
 */
type Asked = AppKeyRequest | DataRequest;
type Reload = () => Promise<void>;

/**
 * The identifier may be cut off in its cell, so the title attribute holds it in full.
 */
const ID = { title: '申请', class: 'code', cell: ({ id }: Asked) => html`<div class="cut id" title=${id}>${id}</div>` };
const REQUESTER = {
  title: '申请人',
  cell: ({ requester }: Asked) => html`<div class="cut" title=${requester}>${orDash(requester)}</div>`,
};
const STATUS = { title: '状态', cell: ({ status }: Asked) => requestStatusPill(status) };

/** What developers ask for on behalf of their apps. */
export const appColumns = (load: Reload): Column<AppKeyRequest>[] => [
  ID,
  REQUESTER,
  { title: '应用', class: 'slim', cell: ({ appId, contact }) => twoLines(orDash(appId), contact) },
  { title: '范围（中文）', class: 'long', cell: scopeCell },
  {
    title: '用途',
    class: 'long',
    // Without a write purpose the second line gets the empty value itself, not a label with
    // nothing behind it.
    cell: ({ purpose, writePurpose }) => twoLines(orDash(purpose), writePurpose && `写权限：${writePurpose}`),
  },
  { title: '期限', cell: ({ days }) => `${days || 365} 天` },
  STATUS,
  { title: '时间', cell: ({ createdAt }) => dayOverTime(createdAt) },
  {
    title: '操作',
    class: 'actions',
    // A decided request shows its key identifier if it has one and a dash otherwise. The buttons
    // are for pending requests, so that nobody decides twice from the same row.
    cell(request) {
      const { status, keyId } = request;
      if (status !== 'pending') return keyId ? html`<code>${keyId}</code>` : '—';
      return keyRequestDecisions(request, load);
    },
  },
];

/**
 * Wraps the two key operations for one request, so that the buttons can also be used outside this
 * table.
 */
export const keyRequestDecisions = (request: AppKeyRequest, load: Reload): TemplateResult =>
  decisions(
    () => approveAppKeyRequest(request),
    () => rejectAppKeyRequest(request),
    load,
  );

/** What users ask for. */
export const userColumns = (load: Reload): Column<DataRequest>[] => [
  ID,
  REQUESTER,
  { title: '应用 / 环境', class: 'slim', cell: ({ appId, envId }) => twoLines(orDash(appId), envId) },
  {
    title: '范围（中文）',
    class: 'long',
    cell: ({ system, category }) => `${textOf(SYSTEM_NAME, system)} / ${textOf(DOMAIN_NAME, category)}（只读）`,
  },
  {
    title: '用途',
    class: 'long',
    // The second line holds the reason of a rejection and stays empty while there is none.
    cell: ({ purpose, reason }) => twoLines(orDash(purpose), reason && `驳回：${reason}`),
  },
  { title: '期限', cell: ({ days }) => `${days || '—'} 天` },
  STATUS,
  { title: '时间', cell: ({ at, decidedAt }) => twoLines(dayAndTime(at), decidedAt && dayAndTime(decidedAt)) },
  {
    title: '操作',
    class: 'actions',
    // Unlike app requests, a decided user request has no key to show, so a dash stands here.
    cell(request) {
      if (request.status !== 'pending') return '—';
      return decisions(
        () => approveDataRequest(request),
        () => rejectDataRequest(request),
        load,
      );
    },
  },
];

function decisions(approve: () => Promise<boolean>, reject: () => Promise<boolean>, load: Reload): TemplateResult {
  // The work answers true when the decision went through. On false, such as a confirmation that
  // was left, the list is not loaded again. The load belongs to the busy time, so the button is
  // held until it has finished.
  const act = (work: () => Promise<boolean>) =>
    whileBusy(async () => {
      if (await work()) await load();
    });
  return html`
    <button type="button" class="small" @click=${act(approve)}>通过</button>
    <button type="button" class="small danger" @click=${act(reject)}>驳回</button>`;
}
