/*
 * Turns state codes and catalogue fields into small lit templates, so that a given state looks the
 * same wherever it is shown. Most of the functions pick a code and a label and pass them to
 * `pill`, which finds the colour in `TONES`. Type and tag badges build their own spans because
 * their colour comes from a CSS class instead. `servicesInline` differs in returning plain text.
 * Nothing here keeps state: the result depends on the arguments and on the label tables.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AdminAppRow } from '#contracts/market-admin';
import type { CatalogTag } from '#contracts/market-catalog';
import { type PublicUser, SERVICE_KEYS, type ServiceRights } from '#contracts/market-people';
import { statusTag, type Tone } from '#kit';
import { keyStateOf } from './data-access.ts';
import * as labels from './labels.ts';

const { textOf } = labels;

const TONES: Record<string, Tone | 'accent'> = {
  published: 'ok',
  ok: 'ok',
  approved: 'ok',
  active: 'ok',
  review: 'warn',
  pending: 'warn',
  warn: 'warn',
  dev: 'info',
  recommend: 'accent',
  trial: 'accent',
  danger: 'bad',
  rejected: 'bad',
  failed: 'bad',
};

/** A state in a word, in the colour that its code has on every page. */
export function pill(code: string | null | undefined, label: unknown): TemplateResult {
  // A missing code is looked up as an empty string, which has no entry, so it ends as `plain`.
  // Codes such as `muted` get there the same way, without being listed.
  const tone = TONES[code ?? ''] ?? 'plain';
  // `accent` is an extra tone of this table beside the kit's `Tone`, so its markup is written here
  // and the rest goes to `statusTag`.
  return tone === 'accent'
    ? html`<span class="tag accent"><i class="mark"></i>${label}</span>`
    : statusTag(tone, label);
}

export const statusPill = (status: string) => pill(status, textOf(labels.STATUS_LABEL, status));
export const versionPill = (status: string) => pill(status, textOf(labels.VERSION_STATUS_LABEL, status));

export function keyStatusPill(key: Parameters<typeof keyStateOf>[0]): TemplateResult {
  const state = keyStateOf(key);
  // `TONES` has no `expired` entry, so that state borrows `warn`; without this it would come out
  // plain. The label still follows the real state.
  return pill(state === 'expired' ? 'warn' : state, labels.KEY_STATUS_LABEL[state]);
}

export function requestStatusPill(status: string | null | undefined): TemplateResult {
  // With `||`, an empty string counts as `pending` too, not just null and undefined.
  const now = status || 'pending';
  // This picks the colour alone: an unknown status is coloured like `pending`, while the label
  // below is looked up by the status itself.
  const code = { approved: 'approved', rejected: 'rejected', withdrawn: 'muted' }[now] ?? 'pending';
  return pill(code, textOf(labels.REQUEST_STATUS_LABEL, now));
}

const TYPE_CLASS = ['web', 'cs', 'android', 'harmony'];

export function typeBadge(type: string, label?: string | null): TemplateResult {
  // An unknown type gets the class of `web`, yet its own text is still shown when no label came.
  return html`<span class="tag type ${TYPE_CLASS.includes(type) ? type : 'web'}">${label || type}</span>`;
}

export const tagChip = ({ name, color }: Pick<CatalogTag, 'name' | 'color'>) =>
  html`<span class="tag ${labels.TAG_TONE[color]}">${name}</span>`;

/** Where an app stands, and which version says so. */
export function latestStatusCell(app: AdminAppRow): TemplateResult {
  const version = `v${app.latestVersion || '—'}`;
  // A published app with a newer version in review shows two states: with 1.0.0 online and 1.1.0
  // waiting, the cell says published, and the hint pairs v1.1.0 with the waiting pill.
  if (app.publishedVersion && app.reviewPending) {
    const waiting = pill('review', '新版本待审');
    return html`${pill('published', '已上架')}<div class="hint">${version} ${waiting}</div>`;
  }
  const line = app.status === 'published' ? `最新 ${version}` : version;
  return html`${statusPill(app.status)}<div class="hint">${line}</div>`;
}

export function rolePill(role: string, builtin: boolean): TemplateResult {
  // The codes are borrowed for their colours: `ops` gets the warning tone and `admin` the good
  // one. Other roles give undefined and come out plain.
  const code = { ops: 'pending', admin: 'active' }[role];
  return html`${pill(code, labels.roleLabel(role))} ${builtin ? pill('muted', '内置') : nothing}`;
}

/** Whether an account may publish apps, whatever it has asked for. */
export const mayPublish = ({ builtin, services }: Pick<PublicUser, 'builtin' | 'services'>) =>
  builtin || ['developer', 'admin'].includes(services?.market);

export function requestedDevPill(user: PublicUser): TemplateResult | typeof nothing {
  // The request stops showing once the rights are there, even if the flag on the account stays
  // set.
  return user.requestedDeveloper && !mayPublish(user) ? pill('pending', '申请开发者') : nothing;
}

/** `应用市场·审核员 · 环境管理·只读` */
export function servicesInline(services: Partial<ServiceRights> | null | undefined): string {
  // Going through `SERVICE_KEYS` fixes the order of the text, whatever order the rights came in. A
  // missing right counts as `none` and is dropped in the next step.
  const rights = SERVICE_KEYS.map((key) => [key, services?.[key] ?? 'none'] as const);
  const held = rights.filter(([, level]) => level !== 'none');
  const texts = held.map(([key, level]) => `${labels.SERVICE_LABEL[key]}·${textOf(labels.SERVICE_VALUE_LABEL, level)}`);
  return texts.join(' · ') || '无';
}
