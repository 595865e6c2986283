/*
 * Provides the button that submits an app's newest version, shared by the overview and review
 * tabs. A click sends the version that was drawn, reports the outcome in a toast and, on success
 * only, goes to the review tab.
 */
import { html, type TemplateResult } from 'lit';
import { ifDefined } from 'lit/directives/if-defined.js';
import type { MyApp } from '#contracts/market-center-views';
import { goTo, toast, whileBusy } from '#kit';
import { submitVersion } from '../../calls/apps.ts';
import { whyNot } from '../../calls/market.ts';

/** Sends the newest version of an app to its review. */
export function submitButton({ app, versions, review }: MyApp, label: string): TemplateResult {
  // Undefined for an app without versions; `submit` then stops before any request.
  const version = versions[0]?.version;
  return html`
    <button type="button" class="primary" ?disabled=${!review.canSubmit}
      title=${ifDefined(review.canSubmit ? undefined : '当前状态不允许送审')}
      @click=${whileBusy(() => submit(app.appId, version))}>${label}</button>`;
}

async function submit(appId: string, version: string | undefined): Promise<void> {
  if (!version) return toast('没有可送审的版本', 'bad');
  const reply = await submitVersion(appId, version);
  // A failure stays on the current page, so the click can be repeated there.
  if (!reply.ok) return toast(`送审失败：${whyNot(reply)}`, 'bad');
  toast(`已送审 v${version}`, 'ok');
  goTo(`#/my/${encodeURIComponent(appId)}?tab=review`);
}
