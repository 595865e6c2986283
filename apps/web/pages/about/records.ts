/*
 * Draws the records of the about page: the upgrades of this machine, the releases and the
 * development history. Upgrades and history come back as templates for the caller to render, while
 * the changelog renders itself into its place, because its button has to draw it again at full
 * length. Each of them shows a sentence instead when there is nothing to list.
 */
import { html, nothing, render, type TemplateResult } from 'lit';
import type { ChangelogEntry, HistoryEntry, UpgradeRecord } from '#contracts/diagnostics';
import { dayAndTime } from '#kit';
import { mini } from './mini.ts';
import { newestFirst } from './order.ts';

const FIRST_RELEASES = 10;

/** A time as far as it is one. */
export function when(time: string | null): string {
  // A missing time becomes a dash, and a text that can't be parsed is shown unchanged rather than
  // as an invalid date.
  if (!time) return '—';
  return Number.isNaN(Date.parse(time)) ? time : dayAndTime(time);
}

export function renderUpgrades(upgrades: UpgradeRecord[]): TemplateResult {
  if (!upgrades.length) return html`<p class="muted">还没有升级记录（本机记录将从下一版本开始）。</p>`;
  // Sorting works in place, so a copy keeps the caller's list as it was. The times are compared as
  // texts, which gives the right order as long as they share one format.
  const newest = [...upgrades].sort((a, b) => (a.at < b.at ? 1 : a.at > b.at ? -1 : 0));
  return html`<table>
    <thead><tr><th>时间</th><th>版本变化</th><th>该版本构建时间</th></tr></thead>
    <tbody>
      ${newest.map(
        ({ at, from, to, builtAt }) => html`<tr>
          <td>${when(at)}</td>
          <td>${from ? `v${from} → ` : '（首次记录）'}v${to}</td>
          <td>${when(builtAt)}</td>
        </tr>`,
      )}
    </tbody>
  </table>`;
}

/** The newest releases, and the others once they are asked for. */
export function renderChangelog(place: HTMLElement, releases: ChangelogEntry[], running: string, all = false): void {
  const sorted = newestFirst(releases);
  const shown = all ? sorted : sorted.slice(0, FIRST_RELEASES);
  // With 12 releases, 10 are shown and the button offers the other 2; once all are shown this is 0
  // and the button goes.
  const hidden = sorted.length - shown.length;
  // Renders into the same place with `all` set. A later call without it, as after a reload of the
  // page's data, folds the list again.
  const showAll = () => renderChangelog(place, releases, running, true);
  const content = html`
    ${shown.map((release) => releaseCard(release, release.version === running))}
    ${hidden ? html`<button type="button" @click=${showAll}>展开更早版本（还有 ${hidden} 条）</button>` : nothing}
  `;
  const none = html`<p class="muted">安装包里没有 CHANGELOG.md（打包时应随包分发）。</p>`;
  render(sorted.length ? content : none, place);
}

function releaseCard({ version, title, date, body }: ChangelogEntry, current: boolean): TemplateResult {
  return html`<article class=${current ? 'current' : ''}>
    <h3>v${version}${title ? ` — ${title}` : ''} ${current ? html`<span class="tag ok">当前</span>` : nothing}</h3>
    ${date ? html`<p class="hint">${date}</p>` : nothing}
    <div class="body">${mini(body)}</div>
  </article>`;
}

export function renderHistory(history: HistoryEntry[]): TemplateResult {
  if (!history.length) return html`<p class="muted">安装包里没有 docs/研发历程.md（打包时应随包分发）。</p>`;
  // Undated entries are taken out first and put at the end in their given order, since an empty
  // date has no place in the comparison.
  const dated = history.filter(({ date }) => date).sort((a, b) => (a.date < b.date ? 1 : a.date > b.date ? -1 : 0));
  const undated = history.filter(({ date }) => !date);
  return html`${[...dated, ...undated].map(
    ({ date, title, body }) => html`<article>
      <h3>${[date, title].filter(Boolean).join(' — ')}</h3>
      <div class="body">${mini(body)}</div>
    </article>`,
  )}`;
}
