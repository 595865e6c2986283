/*
 * Reads the versions of one app and draws them as a table with the outcome of each review. The
 * answer goes through `read` into `detail.versions`, and the tab draws from that state alone. If
 * the market gives no list, the versions that came with the app's status take its place under a
 * warning; an error is shown only if there are none of those either.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { deepFreeze, newestFirst, recordsIn, textOf } from '#common/text';
import type { GateCheck } from '#contracts/market-apps';
import { statusTag, type Tone } from '#kit';
import { appRelease, appVersions } from '../../data/apps/environments.ts';
import { nameIn } from '../data-scopes.ts';
import { fmtTime, plainVersion } from '../formats.ts';
import { fmtBytes } from './bytes.ts';
import { read, reasonOf, whenRead } from './load.ts';
import type { Detail, Version, VersionList } from './records.ts';

export const VERSION_STATUS_TEXT: Readonly<Record<string, string>> = deepFreeze({
  dev: '草稿',
  review: '待审核',
  published: '已上架',
  offline: '已下架',
});

export function loadVersions(detail: Detail): Promise<void> {
  return read(detail.versions, () => versionsOf(detail), detail.redraw);
}

async function versionsOf({ appId, status }: Detail): Promise<VersionList | string> {
  // Both questions run side by side. Without release data both pointers are null, and no row gets
  // a badge.
  const [found, release] = await Promise.all([appVersions(appId), appRelease(appId)]);
  const pointers = { online: release.data?.version ?? null, trial: release.data?.trial?.version ?? null };
  const timeOf = ({ uploadedAt, updatedAt }: Version) => uploadedAt || updatedAt || '';
  // A reply that succeeded but holds no array of versions is treated like a failed one.
  const listed: Version[] | undefined =
    found.ok && Array.isArray(found.data.versions) ? found.data.versions : undefined;
  if (listed) {
    // A row without an appId is kept; only one that names another app is dropped. An empty list is
    // still an answer and does not bring up the remembered versions.
    const own = listed.filter((row) => !row.appId || row.appId === appId);
    // Sorting makes a new array, so the list in the reply keeps its order.
    return { rows: own.toSorted(newestFirst(timeOf)), warning: '', ...pointers };
  }
  const known: Version[] = status?.market?.versions ?? [];
  const warning = '市场版本接口暂时不可达，下面显示客户端缓存的最近版本；稍后可点「重试」。';
  // A plain string makes `read` record a fault, which the tab shows with a way to ask again.
  return known.length ? { rows: known.toSorted(newestFirst(timeOf)), warning, ...pointers } : reasonOf(found);
}

interface Conclusion {
  text: string;
  tone: Tone;
  reason: string;
  /** What a person has to confirm, or has confirmed. */
  acks: GateCheck[];
}

/** What the review has come to: the last thing that happened decides. */
export function versionConclusion({ status, reviews }: Pick<Version, 'status' | 'reviews'>): Conclusion {
  // The order of the array counts as the order of events; nothing here sorts the reviews by time.
  const last = recordsIn(reviews).at(-1);
  const isWaiting = status === 'review';
  if (!last) return { text: isWaiting ? '审核中' : '未送审', tone: 'plain', reason: '', acks: [] };
  const checks = recordsIn(last.checks) as unknown as GateCheck[];
  // An undecided check, with `ok` null, needs a person even without `requiresAck`. One with `ok`
  // false is listed only if `requiresAck` is true.
  const acks = checks.filter(({ requiresAck, ok }) => requiresAck === true || ok === null);
  const reason = textOf(last.comment);
  const action = String(last.action ?? '').toLowerCase();
  if (action === 'reject') return { text: '驳回', tone: 'bad', reason, acks };
  if (action === 'approve') return { text: '通过', tone: 'ok', reason, acks };
  // Any other last action lands here. A rejection followed by a new submission, with the status at
  // `review`, gives 审核中, and the old reason is no longer shown.
  return isWaiting
    ? { text: '审核中', tone: 'warn', reason: '', acks }
    : { text: '已提交', tone: 'plain', reason, acks };
}

export function versionsTab(detail: Detail): unknown {
  const again = () => loadVersions(detail);
  return whenRead(detail.versions, '正在读取版本记录…', again, (list) => {
    if (!list.rows.length) {
      return html`<p class="empty">还没有版本记录。先在「我的应用」卡片提交发布申请，这里会显示每次送审的结论。</p>`;
    }
    return html`
      ${
        list.warning
          ? html`<div class="notice warn"><span class="grow">${list.warning}</span><button type="button" class="small" @click=${again}>重试</button></div>`
          : nothing
      }
      <table>
        <thead><tr><th>版本</th><th>状态</th><th>时间</th><th>结论</th></tr></thead>
        <tbody>${list.rows.map((row) => versionRow(row, list))}</tbody>
      </table>
      <p class="hint">
        结论来自市场审核记录；驳回原因保留原文，需确认项来自审核关证据。「线上」「体验版」徽标来自市场发布指针。
      </p>`;
  });
}

function versionRow(row: Version, { online, trial }: VersionList): TemplateResult {
  const { version, status, statusLabel, size, uploadedAt, updatedAt } = row;
  const conclusion = versionConclusion(row);
  const { text, tone, reason, acks } = conclusion;
  // The state takes the tone of the conclusion, so a rejected version looks bad in both columns.
  // The reason is drawn only for a rejection, though an approval may carry one too.
  return html`<tr>
    <td>
      <b>v${plainVersion(version) || '—'}</b>
      ${version && version === online ? statusTag('ok', '线上') : nothing}
      ${version && version === trial ? statusTag('warn', '体验版') : nothing}
      ${size ? html`<div class="hint">${fmtBytes(size)}</div>` : nothing}
    </td>
    <td>${statusTag(tone, status ? nameIn(VERSION_STATUS_TEXT, status) : statusLabel || '—')}</td>
    <td>${fmtTime(uploadedAt || updatedAt)}</td>
    <td>
      ${statusTag(tone, text)} ${tone === 'bad' && reason ? html`<p class="reason">${reason}</p>` : nothing}
      ${acks.length ? html`<p class="hint">需确认项</p><ul>${acks.map(ackLine)}</ul>` : nothing}
    </td>
  </tr>`;
}

function ackLine({ id, name, detail, acknowledged, ackReason }: GateCheck): TemplateResult {
  const done = `已确认${ackReason ? `：${ackReason}` : ''}`;
  return html`<li><b>${name || id || '检查项'}</b> ${acknowledged ? done : detail || '需要管理员确认'}</li>`;
}
