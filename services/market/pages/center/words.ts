/*
 * Turns the states of apps, listings, versions and deployments, and a few other values, into the
 * labels and badges that the center's views share. The badges take their colour from one table of
 * tones for all kinds and their words from a table for each kind. States that need a look of their
 * own are picked out before the common path, and missing values get a dash or a text that says so.
 */
import { html, type TemplateResult } from 'lit';
import { ENV_TYPE_LABEL } from '#contracts/environments';
import { STATE_LABELS } from '#contracts/market-center';
import { dayAndTime, statusTag, type Tone, twoDigits } from '#kit';
import { textOf } from '../shared/labels.ts';

// An app has four kinds of states. Each has a badge of its own, which names its kind: they are never one word.

const TONES: Readonly<Record<string, Tone>> = {
  active: 'ok',
  approved: 'ok',
  deployed: 'ok',
  listed: 'ok',
  uploaded: 'info',
  validated: 'info',
  deploying: 'info',
  in_review: 'warn',
  pending: 'warn',
  degraded: 'warn',
  rolled_back: 'warn',
  suspended: 'warn',
  rejected: 'bad',
  failed: 'bad',
};

/**
 * A state without a tone still gets a badge, in the `plain` look, so a new state doesn't break the
 * view.
 */
function badge(kind: string, labels: Readonly<Record<string, string>>, state: string): TemplateResult {
  return statusTag(TONES[state] ?? 'plain', `${kind} ${textOf(labels, state)}`);
}

export const appBadge = (state: string) => badge('应用', STATE_LABELS.app, state);
export const listingBadge = (state: string) => badge('市场', STATE_LABELS.listing, state);

/** An app that is only a link has no version. */
export function versionBadge(state: string | null, version?: string | null): TemplateResult {
  if (!state) return statusTag('plain', '版本 无制品');
  const label = `版本 ${textOf(STATE_LABELS.version, state)}`;
  // With a version, ` · v1.2.0` follows the label; null or an empty text leaves it out.
  return statusTag(TONES[state] ?? 'plain', version ? `${label} · v${version}` : label);
}

/** What nobody knows must not look like what isn't deployed. */
export function deployBadge(state: string): TemplateResult {
  // Has to come before the common path: `TONES` has no entry for it, so `badge` would draw it as
  // plain as any other state without a tone.
  if (state === 'unknown') {
    return html`<span class="tag warn dashed"><i class="mark"></i>部署 ${STATE_LABELS.deploy.unknown}</span>`;
  }
  if (state === 'not_applicable') {
    return html`<span class="tag dashed">部署 ${STATE_LABELS.deploy.not_applicable}</span>`;
  }
  return badge('部署', STATE_LABELS.deploy, state);
}

export const envTypeText = (type: string | null | undefined) => textOf(ENV_TYPE_LABEL, type, '未分类');

export function envTypeBadge(type: string | null | undefined): TemplateResult {
  // A missing type is marked as a warning, since somebody still has to classify the environment.
  if (!type) return statusTag('warn', envTypeText(type));
  return html`<span class="tag ${type === 'prod' ? 'production' : 'accent'}">${envTypeText(type)}</span>`;
}

export const RUN_LABEL = { running: '运行中', stopped: '已停止', unknown: '未知' };

/**
 * The loose comparison catches null and undefined but not `false`, so unknown stays apart from no.
 */
export const yesNo = (value: boolean | null | undefined) => (value == null ? '—' : value ? '是' : '否');

/** `2027-01-05 09:07:30`; `dayAndTime` ends with the minute. */
export function secondTime(at: string | null | undefined): string {
  const minute = dayAndTime(at);
  // A dash means that there is no time, and seconds mustn't be hung on it. Otherwise `2027-01-05
  // 09:07` and 30 seconds give `2027-01-05 09:07:30`.
  return minute === '—' ? minute : `${minute}:${twoDigits(new Date(at!).getSeconds())}`;
}

/** `01-05 09:07` */
export const shortTime = (at: string | null | undefined) => dayAndTime(at).slice(5) || '—';
