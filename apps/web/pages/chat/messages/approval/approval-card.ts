/*
 * Draws held writes as lit templates, from a whole list down to the rows of one card. The footer
 * is chosen at drawing time from state that admin-base.ts shares, so a card drawn before the
 * gateway has answered may need another drawing to switch between terminal hint and link. Text
 * from tools enters through lit bindings, which escape it.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { copy } from '../copy.ts';
import { approvedHere, currentAdminBase, heldWritesUrl } from './admin-base.ts';
import { type ApprovalCard, dedupeApprovals } from './approval-records.ts';

const STATUS: Record<string, string> = {
  approved: '已通过',
  executed: '已通过',
  rejected: '已驳回',
  expired: '已过期',
  pending: '待审批',
};

export function approvalStatusText(status: string): string {
  // A status outside the table, say "queued", gives 状态未知 instead of an empty badge.
  return STATUS[status] ?? '状态未知';
}

/**
 * The first card of a ticket wins; later ones with the same number are dropped.
 */
export function approvalCardsHtml(cards: ApprovalCard[], base?: string): unknown[] {
  return dedupeApprovals(cards).map((card) => approvalCardHtml(card, base));
}

/** What is held, under which number, and where it is approved. */
export function approvalCardHtml(card: ApprovalCard, base?: string): TemplateResult | typeof nothing {
  const { approvalId, title, target, message, agentName } = card;
  if (!approvalId) return nothing;
  // An explicit `base`, even an empty one, rules out the terminal hint. `nothing` leaves the
  // data-agent attribute off altogether.
  return html`<section class="approval-card" data-approval-id=${approvalId} data-agent=${agentName || nothing}>
    <header>
      <span class="approval-mark" aria-hidden="true">待</span><b>需要审批</b><span class="tag warn">写操作</span>
      ${agentName ? html`<span class="tag">子智能体</span>` : nothing}
    </header>
    <dl>
      ${row('能力', title || '写操作')} ${target ? row('对象', target) : nothing}
      ${row('审批单号', numberHtml(approvalId))} ${message ? row('说明', message) : nothing}
      ${agentName ? row('来源', sourceHtml(card)) : nothing}
    </dl>
    <footer>${base === undefined && approvedHere() ? IN_TERMINAL : workbenchLink(base ?? currentAdminBase())}</footer>
  </section>`;
}

const IN_TERMINAL = html`<span class="hint">
  还没有设置数据资产服务，写操作就在这台电脑上审批：在 Tarnello 的文件夹里打开终端，运行 <code>npm run approve</code>
</span>`;

/**
 * applyAdminBase finds these links by the class approval-link and rewrites their href, so the
 * class must stay.
 */
function workbenchLink(base: string): TemplateResult {
  return html`<a
      class="button small approval-link"
      href=${heldWritesUrl(base)}
      target="_blank"
      rel="noopener noreferrer"
      title="在数据资产后台打开审批入口"
    >去审批 ↗</a>
    <span class="hint">批准入口在数据资产后台；批准后回到本会话刷新即可看到结果。</span>`;
}

function row(label: string, value: unknown): TemplateResult {
  return html`<div><dt>${label}</dt><dd>${value}</dd></div>`;
}

function numberHtml(approvalId: string): TemplateResult {
  const copyNumber = (event: Event) => copy(approvalId, event.currentTarget as HTMLElement);
  return html`<code title="审批单号">${approvalId}</code>
    <button
      type="button"
      class="small quiet"
      data-tip="复制审批单号"
      aria-label="复制审批单号 ${approvalId}"
      @click=${copyNumber}
    >复制单号</button>`;
}

/**
 * An empty status shows no badge, so 状态未知 stands only for a status that was given but isn't
 * listed.
 */
function sourceHtml({ agentName, status }: ApprovalCard): TemplateResult {
  return html`来自子智能体 · ${agentName} ${status ? html`<b>${approvalStatusText(status)}</b>` : nothing}`;
}
