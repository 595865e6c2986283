/*
 * Lets an administrator tick the apps an account may use and save them as one list. Ticks are
 * collected in a set that outlives the redraws, and `draw` gets the current apps each time.
 * Messages are kept beside the set, and every new one redraws the drawer to become visible.
 */
import { html, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { AdminAppRow } from '#contracts/market-admin';
import type { PublicUser } from '#contracts/market-people';
import { pageState, toast, whileBusy } from '#kit';
import { whyNot } from '../../calls/market.ts';
import { setUserApps } from '../../calls/people.ts';
import { pill, typeBadge } from '../../shared/pills.ts';
import { redrawDrawer } from '../linked-drawer.ts';

/** Which apps the account may use. */
export function appGrants(user: PublicUser, saved: () => Promise<void>) {
  // A copy, so that ticking leaves `user.appIds` alone until the server has been asked.
  const ticked = new Set(user.appIds);
  let message = { text: '', tone: 'hint' };
  const say = (text: string, tone = 'hint') => {
    message = { text, tone };
    redrawDrawer();
  };
  const save = async (apps: readonly AdminAppRow[]) => {
    say('保存中…');
    // Sends the complete list, not the changes, in the order of the apps shown. A ticked id that
    // is no longer among the apps drops out: with `a` and `gone` ticked and apps `a` and `b`, only
    // `a` is sent.
    const appIds = apps.map(({ appId }) => appId).filter((appId) => ticked.has(appId));
    const reply = await setUserApps(user.id, appIds);
    if (!reply.ok) return say(whyNot(reply), 'fault');
    say(`已保存（${appIds.length} 个应用）`);
    toast('应用授权已保存', 'ok');
    // The reload is not awaited, so the save counts as finished before the list is fresh.
    void saved();
  };
  // Makes one handler per app. It needs no redraw, since the browser has already changed the box
  // and the set now agrees with it.
  const tick =
    (appId: string) =>
    ({ currentTarget }: Event) => {
      if ((currentTarget as HTMLInputElement).checked) ticked.add(appId);
      else ticked.delete(appId);
    };
  const line = ({ appId, name, type, typeLabel, publishedVersion }: AdminAppRow) => html`
    <li>
      <label class="row grow">
        <input type="checkbox" .checked=${ticked.has(appId)} @change=${tick(appId)}>
        <span class="grow">${name || appId}<span class="hint"><br>${appId}</span></span>
      </label>
      ${typeBadge(type, typeLabel)} ${publishedVersion ? pill('published', '已上架') : pill('muted', '发布后生效')}
    </li>`;
  return {
    /** Without the list of apps nothing can be saved: that would take away all that the account has. */
    draw(apps: readonly AdminAppRow[], fault: string): TemplateResult {
      // The button of this state calls `saved`, which here serves as a reload, to fetch the apps
      // again.
      if (fault) return pageState({ state: 'failed', text: fault, act: () => void saved() });
      return html`
        ${
          apps.length
            ? html`<ul class="lines scrolled">${repeat(apps, ({ appId }) => appId, line)}</ul>`
            : pageState({ state: 'empty', text: '还没有应用' })
        }
        <p class="hint">授权只决定「可见/可用」，应用仍必须已发布才会出现在使用者入口（/users/apps 口径不变）。</p>
        <p class="row links">
          <span class="grow ${message.tone}" role=${message.tone === 'fault' ? 'alert' : 'status'}>${message.text}</span>
          <button type="button" class="primary" @click=${whileBusy(() => save(apps))}>保存授权</button>
        </p>`;
    },
  };
}
