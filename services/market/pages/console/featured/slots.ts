/*
 * Edits the ordered choice of featured apps as a draft in memory. `take` fills the draft from what
 * was read, the buttons replace `chosen`, and `save` sends the ids in their present order and then
 * calls `saved`, so that the owner can read again. Everything is drawn from variables shared in
 * the closure; `take` doesn't ask for a redraw, while the other changes do.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { AdminAppRow, FeaturedSlot } from '#contracts/market-admin';
import { pageState, toast, whileBusy } from '#kit';
import { featureApps } from '../../calls/catalog.ts';
import { whyNot } from '../../calls/market.ts';
import { pill } from '../../shared/pills.ts';
import { page } from '../known.ts';

/**
 * The warning in `add` spells this number out, so the two have to change together.
 */
const MAX = 6;

/** Which apps stand in front, and in what order, until that is saved. */
export function slots(saved: () => Promise<void>) {
  // The slots as they were last read. They still give a name to a chosen app when the list of apps
  // is missing or lacks it.
  let before: readonly FeaturedSlot[] = [];
  let apps: readonly AdminAppRow[] = [];
  /** Why the apps could not be read. */
  let fault = '';
  let chosen: string[] = [];
  let search = '';
  let message = { text: '', bad: false };

  const choose = (next: string[]) => {
    chosen = next;
    page.redraw();
  };
  const add = (appId: string) => {
    // With six chosen, a seventh only brings up the warning and the draft stays as it is.
    if (chosen.length >= MAX) return toast('推荐位最多 6 个，请先移除一个', 'warn');
    choose([...chosen, appId]);
  };
  // Exchanges the entry at `at` with the one before it: `swap(2)` turns a, b, c into a, c, b. `at`
  // must lie between 1 and the last index, which the disabled buttons at both ends ensure.
  const swap = (at: number) => {
    const next = [...chosen];
    [next[at - 1], next[at]] = [next[at]!, next[at - 1]!];
    choose(next);
  };
  const say = (text: string, bad = false) => {
    message = { text, bad };
    page.redraw();
  };
  const save = async () => {
    say('保存中…');
    const reply = await featureApps(chosen);
    // A refusal leaves the draft untouched, so it can be corrected and sent again.
    if (!reply.ok) return say(whyNot(reply), true);
    say('');
    toast('推荐位已保存', 'ok');
    // Waiting here keeps `save` pending until the owner has finished reading again.
    await saved();
  };

  const candidate = ({ appId, name, category }: AdminAppRow) => html`
    <li>
      <div class="grow">${name}<div class="hint"><code>${appId}</code> · ${category?.name || '其他'}</div></div>
      <button type="button" class="small" aria-label="添加 ${name}" @click=${() => add(appId)}>添加</button>
    </li>`;
  const slot = (appId: string, at: number) => {
    const app = apps.find((one) => one.appId === appId) ?? before.find((one) => one.appId === appId);
    const name = app?.name || appId;
    // Moving down is the same exchange seen from the next entry. For the app at index 1, up calls
    // `swap(1)` and down calls `swap(2)`.
    const move = (label: string, to: number, possible: boolean) => html`
      <button type="button" class="small" aria-label="${label} ${name}" ?disabled=${!possible} @click=${() => swap(to)}>${label}</button>`;
    return html`
      <li>
        <b>${at + 1}</b>
        <div class="grow">
          ${name}
          <div class="hint"><code>${appId}</code> ${app?.publishedVersion ? nothing : pill('danger', '已下架，不可推荐')}</div>
        </div>
        ${move('上移', at, at > 0)}
        ${move('下移', at + 1, at < chosen.length - 1)}
        <button type="button" class="small danger" aria-label="移除 ${name}"
          @click=${() => choose(chosen.filter((one) => one !== appId))}>移除</button>
      </li>`;
  };
  const candidates = () => {
    // Without the list of apps only the candidates give way to the reason; the chosen ones can
    // still be moved, removed and saved.
    if (fault) return pageState({ state: 'failed', text: fault });
    const wanted = search.trim().toLowerCase();
    // Only published apps that aren't chosen yet are offered. An empty search matches all of
    // these, since every text includes the empty one.
    const found = apps.filter(
      ({ appId, name, publishedVersion }) =>
        publishedVersion && !chosen.includes(appId) && `${appId} ${name}`.toLowerCase().includes(wanted),
    );
    if (!found.length) return pageState({ state: 'empty', text: '没有可添加的应用' });
    return html`<ul class="lines scrolled">${repeat(found, ({ appId }) => appId, candidate)}</ul>`;
  };

  return {
    /** Takes over what the market says; what was not saved is gone. */
    take(slotsNow: readonly FeaturedSlot[], appsNow: readonly AdminAppRow[] | string): void {
      before = slotsNow;
      // A string is the reason why the apps couldn't be read. Setting both at once drops old apps
      // on a failure and an old reason on success.
      [apps, fault] = typeof appsNow === 'string' ? [[], appsNow] : [appsNow, ''];
      chosen = slotsNow.map(({ appId }) => appId);
    },
    draw: (): TemplateResult => html`
      <div class="halves">
        <section aria-label="候选应用">
          <h3>候选应用（仅已上架）</h3>
          <input type="search" placeholder="搜索" aria-label="搜索候选应用" .value=${search}
            @input=${(event: Event) => {
              search = (event.target as HTMLInputElement).value;
              page.redraw();
            }}>
          ${candidates()}
        </section>
        <section aria-label="已选应用">
          <h3>已选（按顺序） <span class="hint">${chosen.length} / ${MAX}</span></h3>
          ${
            chosen.length
              ? html`<ol class="lines">${repeat(chosen, (appId) => appId, slot)}</ol>`
              : pageState({ state: 'empty', text: '还没有推荐应用' })
          }
        </section>
      </div>
      <p class="row links">
        <button type="button" class="primary" @click=${whileBusy(save)}>保存推荐位</button>
        <span class="hint">保存后立即影响门面展示，不改发布状态。</span>
        <span class=${message.bad ? 'fault' : 'hint'} role=${message.bad ? 'alert' : 'status'}>${message.text}</span>
      </p>`,
  };
}
