/*
 * Lists an app's versions with their state and actions, and opens a review by itself when the
 * address asks for one. Versions, release pointers and release status are requested together and
 * kept as one snapshot, from which the cells take the badges and buttons. After an action this tab
 * and the list behind the drawer are loaded again. The wish for a review lies in the shared app
 * object and is cleared there, and in the address of an open drawer, once it is dealt with.
 */
import { html, nothing } from 'lit';
import type { VersionRow } from '#contracts/market-apps';
import { dataTable, fileSize, noteInAddress, toast } from '#kit';
import { releaseOf, releaseStatusOf, versionsOf } from '../../../calls/apps.ts';
import { pill, versionPill } from '../../../shared/pills.ts';
import { card, dayOverTime, loaded } from '../../parts.ts';
import { openReviewModal } from '../../reviews/dialog.ts';
import { releaseUnderWay } from '../../reviews/releases.ts';
import { versionConclusionHtml } from './conclusion.ts';
import { isOnline, isTrial, pointers, releaseSummary, type Versions } from './releases.ts';
import type { OpenApp, Tab } from './tab.ts';
import { versionActions } from './version-actions.ts';

const NOTE =
  '不提供删除 / 覆盖发布版本；管理员可代开发者送审。发布到线上 / 回退会立即部署 prod 并切换线上指针，当前线上版本不能下架。' +
  '「设为体验版」只改体验版指针（staging 可部署该版本），不影响线上；未下架版本都可设，指针所在版本显示「体验版」徽标。';

/** Every version of an app, and what can be done with it. */
export function versionTab(app: OpenApp): Tab {
  const { appId } = app;
  // Set when the address's review opens and not reset, so a load that comes while the modal is
  // open, or later, does not open a second one.
  let isReviewing = false;
  // The cells read this variable each time they are drawn. With the null pointers it starts with,
  // no row counts as online or on trial.
  let now: Versions = { versions: [], release: null, status: null };
  const table = dataTable<VersionRow>({
    label: '历史版本',
    key: ({ version }) => version,
    empty: '还没有版本',
    columns: [
      {
        title: '版本',
        cell: (row) => html`
          v${row.version} ${isOnline(row, now) ? pill('ok', '线上') : nothing}
          ${isTrial(row, now) ? pill('trial', '体验版') : nothing}`,
      },
      { title: '状态', cell: ({ status }) => versionPill(status) },
      { title: '审核结论', class: 'slim', cell: versionConclusionHtml },
      { title: '大小', class: 'number', cell: ({ size }) => fileSize(size) },
      { title: '上传时间', cell: ({ uploadedAt }) => dayOverTime(uploadedAt) },
      { title: '发布时间', cell: ({ publishedAt }) => dayOverTime(publishedAt) },
      {
        title: '签名',
        cell: ({ signature }) => (signature === 'ed25519' ? pill('ok', 'ed25519') : pill('muted', '未签名')),
      },
      { title: '操作', class: 'actions wraps', cell: (row) => versionActions(appId, row, now, { review, changed }) },
    ],
  });
  const found = loaded<Versions>('加载版本…', async (signal) => {
    const [versions, release, status] = await Promise.all([
      versionsOf(appId, signal),
      releaseOf(appId, signal),
      releaseStatusOf(appId, signal),
    ]);
    // Only the versions are indispensable. Pointers or a status that could not be read become
    // null, for which the texts above the table have their own wording.
    if (!versions.ok) return { ...versions, data: undefined };
    const data = {
      versions: versions.data.versions,
      release: release.ok ? release.data : null,
      status: status.ok ? status.data : null,
    };
    if (!signal.aborted) {
      // Must come before the table is shown, or the cells would draw the new rows with the
      // pointers of the load before.
      now = data;
      table.show(now.versions);
    }
    return { ...versions, data };
  });
  const changed = async () => {
    // Calls `found.load` and not the `load` below, so a reload after an action does not look for a
    // wanted review again.
    await Promise.all([found.load(), app.changed()]);
  };
  const review = async (version: string) => {
    await openReviewModal(appId, version);
    // Comes before the reload and does not depend on how the modal ended.
    reviewed();
    await changed();
  };
  /** Nobody who comes back to this address is asked again. */
  const reviewed = () => {
    app.review = '';
    // Once the drawer is closed the address may belong to something else and is left alone.
    if (app.open) noteInAddress({ review: null });
  };
  const load = async () => {
    await found.load();
    // Read only after the load, because the drawer may have been closed in the meantime.
    const { review: wanted, open } = app;
    if (!wanted || !open || !found.value || found.failed || isReviewing) return;
    const waits = found.value.versions.some(({ version, status }) => version === wanted && status === 'review');
    if (waits) {
      isReviewing = true;
      // Returned, so the load settles only when the review and the reload after it are over.
      return review(wanted);
    }
    toast('该版本已不在送审状态，无法审核', 'warn');
    reviewed();
  };
  return {
    load,
    draw: () =>
      found.shown(({ versions, release, status }) => {
        // Asked at each draw, since a release can begin or end without the versions being loaded
        // again.
        const doing = releaseUnderWay(appId);
        return card({
          title: '历史版本',
          hint: `${versions.length} 个版本 · ${pointers(release)}`,
          content: html`
            <p class="below" role="status">${releaseSummary(status)}${doing ? html` · <b>${doing}</b>` : nothing}</p>
            ${table.element}
            <p class="hint">${NOTE}</p>`,
        });
      }),
  };
}
