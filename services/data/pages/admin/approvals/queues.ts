import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { domainsIn, unknownDomains } from '#contracts/data-domains';
import { NO_END } from '#contracts/data-service';
import type { DataScope } from '#contracts/dataauth';
import { dayAndTime, facts, latest, pageState, statusTag, type Tone } from '#kit';
import { type ApiError, adminToken, signedOn } from '../api.ts';
import { list } from '../list.ts';
import { askReason, attempt, toast } from '../say.ts';
import { scopeName } from './names.ts';
import { approve, type HandledRow, handledRows, type PendingItem, pendingItems, reject } from './requests.ts';

const KINDS: Record<PendingItem['kind'], string> = { app: '应用数据授权', user: '用户数据权限' };

const RESULTS: Record<string, [Tone, string]> = { approved: ['ok', '通过'], rejected: ['bad', '驳回'] };

export interface Queues {
  count: () => number;
  load: () => Promise<void>;
  pending: () => unknown;
  handled: () => unknown;
}

/** The requests for data that wait for an approver, and those that were decided lately. */
export function approvalQueues(redraw: () => void): Queues {
  let items: readonly PendingItem[] | null = null;
  /** Why the cards are not there. */
  let fault: ApiError | null = null;
  let needsToken = false;
  const running = new Set<string>();
  const newest = latest();

  const handled = list<HandledRow>({
    label: '已处理',
    key: keyOf,
    load: handledRows,
    failed: '已处理加载失败：',
    columns: [
      { title: '类型', value: ({ kind }) => KINDS[kind], cell: ({ kind }) => kindTag(kind) },
      { title: '对象', value: ({ target }) => target, class: 'long' },
      { title: '结果', cell: ({ status }) => (RESULTS[status] ? statusTag(...RESULTS[status]) : status) },
      { title: '处理人', value: ({ decidedBy }) => decidedBy },
      { title: '时间', value: ({ decidedAt }) => dayAndTime(decidedAt) },
      { title: '驳回原因', value: ({ reason }) => reason, class: 'long' },
    ],
    empty: () => pageState({ state: 'empty', text: needsToken ? '填管理令牌后加载。' : '最近 30 天没有已处理记录。' }),
  });

  async function load(): Promise<void> {
    const signal = newest();
    needsToken = !signedOn && !adminToken();
    if (needsToken) {
      items = fault = null;
      handled.show([]);
      return redraw();
    }
    if (!items) {
      fault = null; // they are on their way, and the page says so
      redraw();
    }
    try {
      const { items: found, marketFault } = await pendingItems();
      if (signal.aborted) return; // a newer question is under way
      items = found;
      fault = null;
      if (marketFault) toast(`应用级申请加载失败：${marketFault.message}`, 'bad');
    } catch (error) {
      if (signal.aborted) return;
      if ((error as ApiError).refused && items) return; // what was shown stays
      fault = error as ApiError;
      items = null;
      if (fault.refused) return redraw();
    }
    redraw();
    await handled.load().catch(() => {}); // the table itself says why
  }

  async function pass(item: PendingItem): Promise<void> {
    const key = keyOf(item);
    if (running.has(key)) return;
    running.add(key);
    redraw();
    await attempt('操作失败：', async () => {
      const keyId = await approve(item);
      const said = item.kind === 'app' ? `KEY 已自动签发（${maskedId(keyId)}）` : '数据权限已自动并入授权台账';
      toast(`已通过，${said}`, 'ok');
    });
    await load(); // after a refusal too: somebody else may have decided, or the app has got other data meanwhile
    running.delete(key);
    redraw();
  }

  async function refuse(item: PendingItem): Promise<void> {
    const { appLabel, requester, kind } = item;
    const target = [appLabel, requester].filter(Boolean).join(' · ');
    const reason = await askReason({ title: `驳回${KINDS[kind]}`, target });
    if (!reason) return;
    await attempt('驳回失败：', async () => {
      await reject(item, reason);
      toast('已驳回', 'ok');
    });
    await load();
  }

  const card = (item: PendingItem): TemplateResult => {
    const busy = running.has(keyOf(item));
    return html`
      <article class="card request" aria-label=${item.appLabel}>
        <header>
          <strong>${item.appLabel}</strong><time class="hint">${dayAndTime(item.createdAt)}</time>
          ${kindTag(item.kind)}
        </header>
        ${facts(factsOf(item))}
        <footer>
          <button type="button" class="primary" ?disabled=${busy} @click=${() => pass(item)}>${busy ? '处理中…' : '通过'}</button>
          <button type="button" class="danger" @click=${() => refuse(item)}>驳回</button>
        </footer>
      </article>`;
  };

  const empty = () => html`<div class="card">${insteadOfCards(needsToken, fault, items !== null, load)}</div>`;
  return {
    count: () => items?.length ?? 0,
    load,
    pending: () => (items?.length ? html`<div class="requests">${repeat(items, keyOf, card)}</div>` : empty()),
    // Both come together: while nobody may see the one, or has yet, there is nothing to say of the other.
    handled: () => (items || needsToken || (fault && !fault.refused) ? handled.element : empty()),
  };
}

/** What is asked for; no state, and so without a mark. */
function kindTag(kind: PendingItem['kind']): TemplateResult {
  return html`<span class="tag">${KINDS[kind]}</span>`;
}

/** The same id may stand for a request of either kind. */
function keyOf({ kind, id }: Pick<PendingItem, 'kind' | 'id'>): string {
  return `${kind} ${id}`;
}

function factsOf({ kind, requester, purpose, writePurpose, scopes, kept, days }: PendingItem): [string, unknown][] {
  return [
    ['申请人', requester],
    ['用途', purpose && html`<span class="lines">${purpose}</span>`],
    ...(writePurpose ? [['写权限说明', html`<span class="lines">${writePurpose}</span>`] as [string, unknown]] : []),
    ['范围', html`${chips(scopes)}${unreadable(scopes)}`],
    [
      '期限',
      html`${days ? `${days} 天` : '—'}${kind === 'user' ? html`<p class="hint">${NO_END}</p>` : alsoFor(kept)}`,
    ],
  ];
}

function chips(scopes: DataScope[]): TemplateResult {
  const names = scopes.map(scopeName).map(({ name, writes }) => {
    return html`<span class="tag">${writes ? html`<strong>${name}</strong>` : name}</span>`;
  });
  return html`<span class="chips">${names.length ? names : '—'}</span>`;
}

/** An app has one key at a time: the term that is asked for is the term of all its data. */
function alsoFor(kept: PendingItem['kept']): TemplateResult | typeof nothing {
  if (!kept) return nothing;
  const end = kept.expiresAt ? `${dayAndTime(kept.expiresAt).slice(0, 10)} 到期` : '长期有效';
  const more = kept.dataScopes.length > 0;
  return html`<p>应用现有的授权（${end}）也改为这个期限${more ? '：' : '。'}</p>${more ? chips(kept.dataScopes) : nothing}`;
}

/** Users may ask in words of their own. An approval would be stored, and open nothing. */
function unreadable(scopes: PendingItem['scopes']): TemplateResult | typeof nothing {
  const words = unknownDomains(scopes.flatMap(({ dataDomains }) => (dataDomains ?? []).flatMap(domainsIn)));
  if (!words.length) return nothing;
  return html`<p class="notice warn">没有能力认得「${words.join('」「')}」：通过后也读不到任何数据。请先和申请人确认要哪类数据。</p>`;
}

function insteadOfCards(
  needsToken: boolean,
  fault: ApiError | null,
  loaded: boolean,
  load: () => Promise<void>,
): TemplateResult | typeof nothing {
  const bold = (text: string) => html`<strong>${text}</strong>`;
  if (needsToken) {
    const more = '直连应急通道才需要令牌；从应用市场进入审批工作台不需要。';
    return pageState({ state: 'empty', text: bold('先填管理令牌并点「加载」'), more });
  }
  if (fault?.refused) return pageState({ state: 'forbidden', more: fault.message });
  if (fault) return pageState({ state: 'failed', text: bold('待审批加载失败'), more: fault.message, act: load });
  if (!loaded) return pageState({ state: 'loading' });
  return pageState({ state: 'empty', text: bold('没有待审批的申请'), more: '新申请会自动出现在这里。' });
}

/** Enough of a key's id to find it in the list. */
function maskedId(keyId: string): string {
  if (!keyId) return 'k_…';
  return keyId.length > 8 ? `${keyId.slice(0, 8)}…` : keyId;
}
