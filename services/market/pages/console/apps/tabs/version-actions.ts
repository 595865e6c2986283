/*
 * Chooses the buttons for one version from its status and from the online and trial pointers. It
 * returns state by state: offline, in development, in review, online, and at last the versions
 * that can be released, rolled back to or taken offline. Buttons that do their work here share a
 * helper, which reports a change only if the work says that something was done.
 */
import { html, type TemplateResult } from 'lit';
import type { VersionRow } from '#contracts/market-apps';
import { whileBusy } from '#kit';
import { cmpVersion } from '../../../shared/texts.ts';
import { clearTrialVersion, offlineVersion, releaseVersion, setTrialVersion } from '../../reviews/releases.ts';
import { submitVersion } from '../submit.ts';
import { isOnline, isTrial, type Versions } from './releases.ts';

interface Steps {
  /** Opens the review, and sees to what follows from it. */
  review(version: string): Promise<void>;
  changed(): Promise<void>;
}

/** What can be done with a version, as far as its state allows it. */
export function versionActions(
  appId: string,
  row: VersionRow,
  now: Versions,
  { review, changed }: Steps,
): TemplateResult {
  const { version, status } = row;
  const act = (label: string, hint: string, work: () => Promise<boolean>) => {
    // The reload lies inside the busy wrapper too, so the click counts as finished only after the
    // rows are fresh.
    const click = whileBusy(async () => {
      if (await work()) await changed();
    });
    return html`<button type="button" class="small" title=${hint} @click=${click}>${label}</button>`;
  };
  const submit = () => submitVersion(appId, version);
  // Leaving here also keeps an offline version from being offered as a trial.
  if (status === 'offline') return act('重新送审', '', submit);
  const trial = isTrial(row, now)
    ? act('取消体验版', '清除体验版指针', () => clearTrialVersion(appId))
    : act('设为体验版', '只改体验版指针，可部署到 staging', () => setTrialVersion(appId, version));
  if (status === 'dev') return html`${act('送审', '', submit)} ${trial}`;
  if (status === 'review')
    return html`<button type="button" class="small" @click=${() => review(version)}>审核</button> ${trial}`;

  // Both parts are encoded so that no character in them can alter the path: `1.0.0+7` becomes
  // `1.0.0%2B7`.
  const address = `/market/dl/${encodeURIComponent(appId)}/${encodeURIComponent(version)}`;
  const download = html`<a class="button small" href=${address}>下载</a>`;
  if (isOnline(row, now)) {
    const why = '当前线上版本不能下架；先发布/回退到其他版本';
    return html`
      ${download} <span class="hint">当前线上</span>
      <button type="button" class="small" disabled title=${why}>下架</button> ${trial}`;
  }
  // Without a release record there is no online version to compare with, so the row offers a
  // release and no rollback, with a count of 0.
  const { version: online, prodEnvCount = 0 } = now.release ?? {};
  const release = (rollback: boolean) => () => releaseVersion(appId, version, { rollback, prodEnvCount });
  // With 1.3.0 online, 1.2.0 gets the rollback and 1.4.0 the release. Both call the same function
  // and differ only in the flag.
  return html`
    ${download}
    ${
      online && cmpVersion(version, online) < 0
        ? act('回退到该版本', '把 prod 回退到该版本', release(true))
        : act('发布到线上', '部署到 prod 并切换线上指针', release(false))
    }
    ${act('下架', '', () => offlineVersion(appId, version))} ${trial}`;
}
