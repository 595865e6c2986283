/*
 * Builds the view where requests for environments are read and decided. One table loads the rows.
 * The same reply brings the counts, which the closure keeps for the navigation badge, the tiles
 * and the line above the table. Choosing a status only narrows rows already loaded. A decision
 * goes from its button through a question to the market; the table is then loaded again whatever
 * the answer, so rows and counts come from the market and aren't adjusted here. An approval that
 * went through also runs `made`.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { ENV_REQUEST_STATUS_LABEL, type EnvRequest, type EnvRequestStatus } from '#contracts/market-environments';
import { confirm, dataTable, exactTime, pageHead, pageState, statTiles, twoLines, type View, whileBusy } from '#kit';
import { requestStatusTag } from '#kit/environments';
import * as calls from '../calls/environments.ts';
import { whyNot } from '../calls/market.ts';
import { askText } from './ask-text.ts';
import { sizeText, toast, typeTag, workButton } from './parts.ts';

/**
 * Inclusive: a reason of 4 characters passes, one of 3 doesn't. The hint in the dialog quotes this
 * number, so both follow a change here.
 */
const SHORTEST_REASON = 4;
const LONGEST_REASON = 200;

export interface Requests {
  view: View;
  load: () => Promise<void>;
}

/** The developers' requests for environments. `made`: an approval has made one. */
export function requests(redraw: () => void, made: () => Promise<void>): Requests {
  // Empty until a load succeeds. A missing `total` is how the tiles and `sum` tell "not known yet"
  // from a true zero.
  let counts: Partial<Record<EnvRequestStatus | 'total', number>> = {};
  // Must match the first entry of STATUSES: the select isn't told what is chosen, so at first it
  // shows its first option.
  let status: EnvRequestStatus | 'all' = 'pending';

  const table = dataTable<EnvRequest>({
    label: '申请单',
    key: ({ id }) => id,
    // Gives back the rows, or a sentence when reading failed. The counts change only on success
    // and when this load wasn't aborted, so a superseded reply can't overwrite newer numbers and a
    // failure leaves the last known ones standing.
    async load(signal) {
      const reply = await calls.listRequests(signal);
      if (reply.ok && !signal.aborted) counts = reply.data.counts;
      redraw();
      return reply.ok ? reply.data.rows : `读取失败：${whyNot(reply)}`;
    },
    filter: (request) => status === 'all' || request.status === status,
    tools: () => html`
      <select aria-label="状态" @change=${choose}>
        ${STATUSES.map(([value, label]) => html`<option value=${value}>状态：${label}</option>`)}
      </select>`,
    columns: [
      {
        title: '申请人',
        value: ({ requesterName, requestedBy }) => requesterName || requestedBy,
        cell: ({ requesterName, requestedBy, ownerName, ownerId }) =>
          twoLines(requesterName || requestedBy || '—', ownerName || ownerId || '未归属'),
      },
      {
        title: '应用',
        value: ({ appName, appId }) => appName || appId,
        cell: ({ appName, appId }) => twoLines(appName || appId || '（未挂应用）', appId || '—'),
      },
      {
        title: '环境名',
        value: ({ name }) => name,
        cell: ({ name, envId }) => twoLines(name, envId || '—'),
        class: 'long',
      },
      { title: '类型', value: ({ envType }) => envType, cell: ({ envType }) => typeTag(envType) },
      { title: '规格', cell: sizeText },
      { title: '用途', cell: purpose, class: 'long' },
      { title: '提交时间', value: ({ createdAt }) => createdAt, cell: ({ createdAt }) => exactTime(createdAt) },
      {
        title: '状态',
        // The first submission goes unmarked; an `attempt` of 2 adds 第 2 次提交.
        cell: ({ status, attempt }) =>
          html`${requestStatusTag(status)}${attempt > 1 ? html`<span class="hint">第 ${attempt} 次提交</span>` : nothing}`,
      },
      { title: '审批', cell: decision, class: 'actions' },
    ],
    empty: none,
    unmatched: none,
  });

  // No new request is needed: `filter` reads `status` afresh when the table is redrawn. The cast
  // holds because the options come from STATUSES.
  function choose({ target }: Event): void {
    status = (target as HTMLSelectElement).value as typeof status;
    table.redraw();
  }

  // Serves both an empty list and a filter that matches nothing, so the text goes by the chosen
  // status and not by which of the two happened.
  function none(): TemplateResult {
    return pageState({
      state: 'empty',
      text: status === 'pending' ? '没有待审批的申请' : '没有匹配的申请',
      more: '开发者在客户端「我的算力 → 申请环境」提交后会出现在这里。',
    });
  }

  // Buttons are offered only while the request is pending. Otherwise the cell tells who decided
  // and when, or a dash if no time of decision is recorded.
  function decision(request: EnvRequest): unknown {
    const { status, decidedAt, decidedBy } = request;
    if (status !== 'pending') return decidedAt ? twoLines(decidedBy || '管理员', exactTime(decidedAt)) : '—';
    // `workButton` calls `run` only after a truthy answer, so a cancelled dialog sends nothing.
    // For the rejection that answer is the reason itself, typed unknown there and hence turned
    // into a string.
    return html`
      ${workButton({
        label: '通过',
        look: 'small primary',
        ask: () => confirm(approvalOf(request)),
        run: () => approveRequest(request),
      })}
      ${workButton({
        label: '驳回',
        look: 'small danger',
        ask: () => askForReason(request),
        run: (reason) => rejectRequest(request, String(reason)),
      })}`;
  }

  // The table is read again before `made`, whose promise is returned so that the button's work
  // includes it. After a failure the table is read too, since the request may have changed
  // meanwhile.
  async function approveRequest({ id, name }: EnvRequest): Promise<void> {
    const reply = await calls.approveRequest(id);
    if (reply.ok) {
      const { envId } = reply.data.request;
      toast(`已通过：${name}${envId ? `（${envId}）` : ''}`, 'ok');
      await table.load();
      return made();
    }
    // The market says itself that the request stays where it is.
    const isShort = reply.status === 409 && reply.body?.error === 'quota_exceeded';
    // Only a 409 with `quota_exceeded` goes without the prefix; a 409 for another reason still
    // reads 通过失败.
    toast(isShort ? whyNot(reply) : `通过失败：${whyNot(reply)}`, 'bad');
    await table.load();
  }

  // `made` isn't called here, as a rejection creates no environment.
  async function rejectRequest({ id, name }: EnvRequest, reason: string): Promise<void> {
    const reply = await calls.rejectRequest(id, reason);
    if (reply.ok) toast(`已驳回：${name}`, 'ok');
    else toast(`驳回失败：${whyNot(reply)}`, 'bad');
    await table.load();
  }

  return {
    load: table.load,
    view: {
      id: 'requests',
      label: '环境申请',
      group: '算力',
      // Shows 0 before the first load, where the tiles show a dash.
      count: () => counts.pending ?? 0,
      enter: () => void table.load(),
      draw: () => html`
        ${pageHead({
          title: '环境申请',
          line: html`客户端「我的算力 → 申请环境」提交的申请单。<b>运维或管理员任意一人</b>通过即生效：通过后自动创建环境，驳回必须写理由。`,
          tools: html`<button type="button" @click=${whileBusy(table.load)}>刷新</button>`,
        })}
        ${statTiles(
          SUMMED.map((one) => ({
            label: ENV_REQUEST_STATUS_LABEL[one],
            value: counts.total === undefined ? '—' : (counts[one] ?? 0),
            waits: one === 'pending' && Boolean(counts.pending),
          })),
        )}
        <div class="row"><h2>申请单</h2><span class="hint">${sum(counts)}</span></div>
        ${table.element}`,
    },
  };
}

/**
 * The order of the tiles. `cancelled` has none; `sum` mentions it instead.
 */
const SUMMED = ['pending', 'approved', 'rejected', 'abandoned'] as const;

const { pending, ...others } = ENV_REQUEST_STATUS_LABEL;
/**
 * Pending comes first, then 全部, then the remaining statuses in the order of the label table. A
 * status added to that table appears here by itself.
 */
const STATUSES = [['pending', pending], ['all', '全部'], ...Object.entries(others)];

/**
 * With a total of 12 and 2 cancelled it reads 共 12 张（含已撤回 2）. A total of 0 also takes this form;
 * only an unknown total gives the explanation.
 */
function sum({ total, cancelled = 0 }: Partial<Record<EnvRequestStatus | 'total', number>>): string {
  if (total === undefined) return '通过后申请单状态变为「已通过」并带 envId；配额不足会保持待审批并显示原因';
  return `共 ${total} 张（含已撤回 ${cancelled}）· 被驳回/已撤回的单申请人可修改后重提，形成的仍是同一张单`;
}

/**
 * At most one note is shown: the current rejection goes before the previous one, and that before
 * the last error. Empty texts are skipped like missing ones.
 */
function purpose({ reason, rejectReason, previousRejectReason, lastError }: EnvRequest): TemplateResult {
  const note =
    (rejectReason && `驳回原因：${rejectReason}`) ||
    (previousRejectReason && `上次驳回：${previousRejectReason}`) ||
    (lastError && `上次未通过：${lastError}`);
  return html`${reason || '—'}${note ? html`<span class="hint">${note}</span>` : nothing}`;
}

function approvalOf(request: EnvRequest) {
  const { name, appName, appId, envType, cpu, memMB, diskGB } = request;
  const wish = `${appName || appId} · ${envType} · ${cpu}C/${memMB}MB/${diskGB}G`;
  const text = `通过「${name}」（${wish}）？通过后立即按这套规格创建环境；配额不足会保持待审批。`;
  return { title: '通过环境申请', text, action: '通过并创建', ready: true };
}

/**
 * Resolves to null when no reason was given, which `workButton` takes as a no. The same `accepts`
 * serves the dialog and its hint, so the two can't disagree.
 */
function askForReason({ name, appName, appId }: EnvRequest): Promise<string | null> {
  const seen = '申请人会在客户端看到这段理由。';
  const accepts = (reason: string) => reason.length >= SHORTEST_REASON;
  return askText({
    title: '驳回环境申请',
    text: `驳回「${name}」（${appName || appId}）。理由会显示在申请人客户端的申请记录里。`,
    label: '驳回理由（必填）',
    placeholder: '例如：规格超出项目配额，请改为 1 vCPU / 512 MB 后重新申请',
    action: '驳回',
    longest: LONGEST_REASON,
    accepts,
    hint: (reason) => (accepts(reason) ? seen : `至少 ${SHORTEST_REASON} 个字，${seen}`),
  });
}
