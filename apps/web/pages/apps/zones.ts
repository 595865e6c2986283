/*
 * Draws the body of the apps page: the apps that pass the filters, split into two lists by
 * `adopted`, and the preview panel. Everything is read from the shared `page` state at each call.
 * Both lists go through cards, which picks what to show when there is nothing to list. showDraft
 * works on elements in the document, so zones must have been drawn before it is called.
 */
import { html, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { AppListItem } from '#contracts/apps';
import { pageState } from '#kit';
import { $, pointOut } from '../client/index.ts';
import { appCard } from './card.ts';
import { show } from './filters.ts';
import { loadApps } from './list.ts';
import { previewPanel } from './preview.ts';
import { page } from './state.ts';

const NO_ASSETS = '还没有已纳管的应用。在对话右栏「应用」里点「纳管到我的应用」，它就会出现在这里。';
const NO_DRAFTS = '没有未纳管的草稿。上面选一个模板，或者让助手在工作区 apps/ 下生成。';

/** The user's assets, then what a chat has made and nobody has adopted yet, and beside them the app that is looked at. */
export function zones(): TemplateResult {
  const assets = page.apps.filter(({ adopted }) => adopted);
  const drafts = page.apps.filter(({ adopted }) => !adopted);
  return html`<div class="zones ${page.current ? 'with-preview' : ''}">
    <div class="lists">
      <section aria-labelledby="assets">
        <header>
          <h2 id="assets">已纳管（资产）</h2>
          <span class="tag">${countOf(assets)}</span>
          <span class="hint">版本已冻结，可提交发布申请</span>
        </header>
        ${cards(assets, NO_ASSETS, ({ adopted }) => adopted !== null)}
      </section>
      <details id="drafts">
        <summary>
          <h2>会话草稿（未纳管）</h2>
          <span class="tag">${countOf(drafts)}</span>
          <span class="hint">未纳管，不能提交发布</span>
        </summary>
        ${cards(drafts, NO_DRAFTS, ({ adopted }) => adopted === null)}
      </details>
    </div>
    ${previewPanel()}
  </div>`;
}

/** Leads the eyes to an app that has just been made: the drafts may be folded. */
export function showDraft(name: string): void {
  $<HTMLDetailsElement>('drafts').open = true;
  // Escaped, since a quote or backslash in the folder name would break the selector.
  pointOut(`[data-app="${CSS.escape(name)}"]`);
}

/**
 * Before the first read a dash stands here, because 0 would claim that there are no apps.
 */
const countOf = (apps: AppListItem[]) => (page.loaded ? `${apps.length} 个` : '—');

function cards(apps: AppListItem[], none: string, belongs: (app: AppListItem) => boolean): TemplateResult {
  // The fault shows here only while no read has ever worked; after that the lists are drawn from
  // what is known.
  if (!page.loaded) {
    return page.fault
      ? pageState({ state: 'failed', text: page.fault, act: loadApps })
      : pageState({ state: 'loading' });
  }
  if (apps.length) return html`<div class="app-cards">${repeat(apps, ({ name }) => name, appCard)}</div>`;
  // No app of this kind passed the filters, so whatever `page.all` has of it is hidden: with three
  // drafts there and none in `page.apps` the text says 3, and with none in either the plain text
  // for an empty list appears.
  const hidden = page.all.filter(belongs).length;
  if (!hidden) return html`<p class="empty">${none}</p>`;
  return pageState({
    state: 'empty',
    text: `已隐藏 ${hidden} 个应用`,
    more: '客户端这次启动前改动的应用和模板示例，平时不显示。',
    action: '显示',
    act: showAll,
  });
}

function showAll(): void {
  // Both filters are lifted together, because the count does not tell which of them held an app
  // back.
  for (const filter of ['examples', 'history'] as const) show(filter, true);
  void loadApps();
}
