/*
 * Draws an app as a card, in a full form for the grid and a small one for the recommended strip.
 * The caller passes in `open`, so the cards don't know how details are shown. Both forms open the
 * details from a button and also from a click on the card's free area, while the action link goes
 * straight to the app or its download.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { PublicApp } from '#contracts/market-apps';
import { dayAndTime, fileSize, whileBusy } from '#kit';
import { tagChip, typeBadge } from '../shared/pills.ts';
import { actionLink, shapeOf } from '../shared/ways.ts';
import { categoryOf } from './apps.ts';

const SHOWN_TAGS = 2;

type Open = (app: PublicApp) => Promise<void>;

export function card(app: PublicApp, open: Open): TemplateResult {
  const { appId, name, description, tags, featured, publishedVersion, publishedSize, publishedAt } = app;
  // With five tags, two are shown and the rest becomes `+3`; at two or fewer it is zero or
  // negative and nothing is added.
  const rest = tags.length - SHOWN_TAGS;
  return html`
    <li class="card app" @click=${beside(() => open(app))}>
      <header>
        <h3 class="cut" title=${name}>${name}</h3>
        ${featured ? html`<span class="tag accent">推荐</span>` : nothing}
      </header>
      <div class="row">
        <span class="hint cut">${appId} · v${publishedVersion}</span>
        ${typeBadge(app.type, app.typeLabel || shapeOf(app).label)}
      </div>
      <p class="about ${description ? '' : 'muted'}">${description || '（无说明）'}</p>
      <p class="tags">
        <span class="tag">${categoryOf(app).name}</span>
        ${tags.slice(0, SHOWN_TAGS).map(tagChip)}
        ${rest > 0 ? html`<span class="hint">+${rest}</span>` : nothing}
      </p>
      <p class="hint">${fileSize(publishedSize)} · 更新于 ${dayAndTime(publishedAt)}</p>
      <div class="actions">
        <button type="button" aria-label="${name} 详情" @click=${whileBusy(() => open(app))}>详情</button>
        ${actionLink(app, { look: 'primary' })}
      </div>
    </li>`;
}

/** The same in the strip of what the market recommends. */
export function smallCard(app: PublicApp, open: Open): TemplateResult {
  // The name itself is the button here, which gives keyboard users a way in that the clickable
  // list item doesn't offer.
  const { appId, name } = app;
  return html`
    <li class="card" @click=${beside(() => open(app))}>
      <button type="button" class="quiet cut" title=${name} @click=${whileBusy(() => open(app))}>${name}</button>
      <p class="hint cut">${appId} · ${categoryOf(app).name}</p>
      ${actionLink(app, { look: 'small' })}
    </li>`;
}

/** A click on a card itself, not on what can be pressed in it. */
function beside(act: () => void) {
  return ({ target }: Event) => {
    // Clicks on buttons bubble up to the card, so without this test one press would open the app
    // twice. `.actions` also covers the gaps between the buttons. Selecting text with the mouse
    // ends in a click as well, hence the check for a selection.
    if (!(target as Element).closest('a, button, .actions') && !getSelection()?.toString()) act();
  };
}
