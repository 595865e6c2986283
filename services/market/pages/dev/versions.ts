/*
 * Puts the state of an app's versions into words: a badge for the status, the reason for a
 * rejection, and a dialog listing the versions with their reviews. The badge and the reason also
 * serve the table of apps, so a change here shows in both places.
 */
import { html, type TemplateResult } from 'lit';
import type { VersionStatus } from '#contracts/market-apps';
import type { OwnApp } from '#contracts/market-people';
import { dayAndTime, dialog, statusTag, type Tone } from '#kit';

const STATUS: Record<VersionStatus, [Tone, string]> = {
  dev: ['info', '开发版'],
  review: ['warn', '待审核'],
  published: ['ok', '已发布'],
  offline: ['plain', '已下架'],
};

export function statusBadge(status: string | undefined): TemplateResult {
  // Looks at own keys only. An unknown status is shown as it came, a missing one as a dash.
  return Object.hasOwn(STATUS, status ?? '')
    ? statusTag(...STATUS[status as VersionStatus])
    : statusTag('info', status || '—');
}

type OwnVersion = OwnApp['versions'][number];

/** Why a version was rejected, unless it has been approved since. */
export function rejectionOf(version: OwnVersion | undefined): string {
  // Takes the last decision, which relies on reviews standing oldest first; other actions are
  // passed over. A rejection followed by an approval gives an empty text, while one followed by
  // something undecided still gives its comment.
  const decided = version?.reviews.findLast(({ action }) => action === 'approve' || action === 'reject');
  return decided?.action === 'reject' ? decided.comment : '';
}

export function openVersions({ appId, name, versions }: OwnApp): void {
  dialog({
    title: '版本列表',
    subtitle: `${name} · ${appId}`,
    wide: true,
    // An app without versions gets a sentence instead of a table with just a head.
    content: () => (versions.length ? versionTable(versions) : html`<p class="muted">还没有版本</p>`),
  });
}

function versionTable(versions: readonly OwnVersion[]): TemplateResult {
  return html`
    <table>
      <thead><tr><th>版本</th><th>状态</th><th>上传时间</th><th>最近审核</th></tr></thead>
      <tbody>
        ${versions.map(
          ({ version, status, uploadedAt, reviews }) => html`
            <tr>
              <td>v${version}</td>
              <td>${statusBadge(status)}</td>
              <td>${dayAndTime(uploadedAt)}</td>
              <td>${reviews.length ? reviews.map(reviewLine) : '—'}</td>
            </tr>`,
        )}
      </tbody>
    </table>`;
}

/**
 * The action stands as the market names it, with the comment behind it if there is one.
 */
const reviewLine = ({ action, comment }: OwnVersion['reviews'][number]) =>
  html`<div class="text">${comment ? `${action}：${comment}` : action}</div>`;
