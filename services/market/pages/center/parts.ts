import { html, nothing, type TemplateResult } from 'lit';
import type { GateCheck } from '#contracts/market-apps';
import type { Blocker } from '#contracts/market-center';
import { pageHead, pageState } from '#kit';
import { type Way, wayTo } from './session.ts';

interface Head {
  title: unknown;
  /** The list that this belongs to, and its own id. */
  crumb?: readonly [list: Way, id: string];
  line?: unknown;
  /** What can be done here: `只读`. */
  mode?: string;
  tools?: unknown;
}

export function head({ title, crumb, line, mode, tools }: Head): TemplateResult {
  const above = crumb && html`<p class="hint"><a href=${crumb[0].href}>${crumb[0].label}</a> / ${crumb[1]}</p>`;
  const all = html`${mode ? html`<span class="tag dashed">${mode}</span>` : nothing}${tools ?? nothing}`;
  return pageHead({ above, title, line, tools: all });
}

const ICONS = { bad: '⛔', ok: '✓', warn: 'ⓘ', info: 'ⓘ' };

export function banner(kind: keyof typeof ICONS, content: unknown): TemplateResult {
  return html`
    <div class="notice ${kind}" role=${kind === 'bad' ? 'alert' : 'note'}>
      <span aria-hidden="true">${ICONS[kind]}</span><div class="grow">${content}</div>
    </div>`;
}

export const unreachable = () =>
  banner(
    'info',
    html`环境服务不可达：部署状态显示为「状态未知」，这不是「未部署」。<b>部署事实只由环境服务提供，本页不猜。</b>`,
  );

/** Nothing to show, and what follows from that. */
export const empty = (text: string, more?: unknown) => pageState({ state: 'empty', text, more });

/** A link to another page of the market, which opens beside this one. */
export const away = (label: string, href: string, look = 'button') =>
  html`<a class=${look} href=${href} target="_blank" rel="noreferrer">${label}</a>`;

/** What keeps an app's newest version from being online, each with the way to where it can be dealt with. */
export function blockerBanner(blockers: readonly Blocker[], more = ''): TemplateResult {
  if (!blockers.length) return banner('ok', `没有待处理项${more}`);
  const lines = blockers.map(({ message, action }) => {
    const way = action?.href ? wayTo({ label: action.label || '去处理', href: action.href }) : null;
    return html`<li>· ${message} ${way ? html`<a href=${way.href}>${way.label}</a>` : nothing}</li>`;
  });
  return banner('bad', html`<b>${blockers.length} 项待处理</b><ul class="plain-list">${lines}</ul>`);
}

/** Parts of what is open, each with an address. One that is not among them marks none. */
export function tabLinks(base: string, all: Readonly<Record<string, string>>, now: string): TemplateResult {
  return html`
    <nav class="tab-links" aria-label="页签">
      ${Object.entries(all).map(
        ([id, label]) => html`<a href="${base}?tab=${id}" aria-current=${id === now ? 'page' : 'false'}>${label}</a>`,
      )}
    </nav>`;
}

/** A short table, `none` in place of its rows. What is long, sorted or searched is a `dataTable`. */
export function rowsTable(
  label: string,
  heads: readonly string[],
  rows: readonly (readonly unknown[])[],
  none = '',
): TemplateResult {
  return html`
    <div class="data-table">
      <div class="frame">
        <table aria-label=${label}>
          <thead><tr>${heads.map((text) => html`<th>${text}</th>`)}</tr></thead>
          <tbody>
            ${rows.map((cells) => html`<tr>${cells.map((cell) => html`<td class="free">${cell}</td>`)}</tr>`)}
            ${rows.length ? nothing : html`<tr><td colspan=${heads.length}>${none}</td></tr>`}
          </tbody>
        </table>
      </div>
    </div>`;
}

const verdict = (ok: boolean | null) => (ok ? '通过' : ok === false ? '未过' : '跳过');

export const gateTable = (gates: readonly GateCheck[]) =>
  rowsTable(
    '逐关证据',
    ['关卡', '结论', '证据'],
    gates.map(({ name, id, ok, detail }) => [name || id, verdict(ok), detail]),
    '还没有审核证据（尚未产生审核结论）',
  );
