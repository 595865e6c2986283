/*
 * Puts manifests and review records into words and markup. `manifestText` takes a manifest of
 * unknown shape and gives one sentence, with a fallback for what isn't declared. The two record
 * functions differ in title, counts and style of the check list, and share `entry` for the common
 * layout.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { asRecord, isRecord } from '#common/text';
import type { ReviewRecord } from '#contracts/market-apps';
import { dayAndTime } from '#kit';
import { REVIEW_ACTION_LABEL, textOf } from '../../shared/labels.ts';
import { pill } from '../../shared/pills.ts';
import { checkList, countChecks, plainCheckState } from './checks.ts';

/** What a package says that it may do and read, in a sentence. */
export function manifestText(manifest: unknown): string {
  const { requestedCapabilities: abilities, requestedScopes } = asRecord(manifest);
  const able =
    Array.isArray(abilities) && abilities.length
      ? `声明能力 ${abilities.length} 项：${abilities.join('、')}`
      : '未声明额外能力';
  return `${able}。${scopesText(requestedScopes)}。`;
}

function scopesText(scopes: unknown): string {
  // An empty list falls through to the test below and ends as undeclared, like no scopes at all.
  if (Array.isArray(scopes) && scopes.length) {
    // Scopes in a list name `system` and `deviceType` in the singular; the object form further
    // down has plurals.
    const ranges = scopes.map(asRecord).map((scope) => [scope.system, scope.deviceType, scope.dataDomains]);
    return `数据范围：${ranges.map((parts) => parts.map(anyOf).join(' / ')).join('；')}`;
  }
  if (!isRecord(scopes)) return '未声明数据范围';
  const { systems, deviceTypes, dataDomains } = scopes;
  return `数据范围：系统 ${anyOf(systems)} / 设备类型 ${anyOf(deviceTypes)} / 数据域 ${anyOf(dataDomains)}`;
}

/**
 * The `||` follows both branches, so an empty list, null and undefined all give `*`, while the
 * number 0 stays `0`.
 */
const anyOf = (value: unknown) => (Array.isArray(value) ? value.join(',') : String(value ?? '')) || '*';

type VersionReview = ReviewRecord & { version: string };

/** One step of a version's way through the review, for a timeline. */
export function reviewRecordHtml(appId: string, record: VersionReview): TemplateResult {
  const { action, version, checks = [] } = record;
  // Only this timeline words an approval so; `historyEntry` takes the label from the table for it
  // as well.
  const name = action === 'approve' ? '审核通过' : textOf(REVIEW_ACTION_LABEL, action);
  const { passed, failed, skipped } = countChecks(checks);
  const counts = `通过 ${passed} / 失败 ${failed} / 跳过 ${skipped}`;
  return entry(record, html`${pill(CODES[action], name)} · ${appId}@${version}`, counts, checkList(checks));
}

/** The same in the history of all apps. */
export function historyEntry(record: VersionReview & { appId: string }): TemplateResult {
  const { action, appId, version, checks = [] } = record;
  const { passed, failed } = countChecks(checks);
  const title = html`${pill(CODES[action], textOf(REVIEW_ACTION_LABEL, action))} ${appId}@${version}`;
  return entry(record, title, `通过 ${passed} / 失败 ${failed}`, checkList(checks, plainCheckState));
}

/**
 * Leads from a review's action to the code that `pill` is given. A new action needs an entry here
 * too, or its code is undefined.
 */
const CODES = { approve: 'approved', reject: 'rejected', submit: 'dev', offline: 'offline' };

/**
 * Looks at the record's own `checks`, not at the `[]` its callers fall back to: a record with none
 * shows neither counts nor the folded evidence.
 */
const entry = ({ at, comment, checks }: ReviewRecord, title: unknown, counts: string, evidence: unknown) => html`
  <div class="grow">
    ${title}
    <div class="hint">${dayAndTime(at)}${checks?.length ? ` · ${counts}` : nothing}</div>
    ${comment ? html`<p>${comment}</p>` : nothing}
    ${checks?.length ? html`<details><summary>逐关证据</summary>${evidence}</details>` : nothing}
  </div>`;
