/*
 * Turns the state of an app into a text, colours and hover text, so that pages can show it alike.
 * APP_STATE_MAP gives each state its text and tone, and TONES gives the tone its colours.
 * appStateInfo joins the two and adds the version, and appStatusBadge draws the result.
 */
import { html, type TemplateResult } from 'lit';
import { deepFreeze } from '#common/text';
import type { AppState } from '#contracts/apps';

/** The colours of text, border and background; which state has which says something. */
const TONES = {
  muted: ['#6b7280', '#dfe3e8', '#f3f4f6'],
  info: ['#1d4ed8', '#bfdbfe', '#eff6ff'],
  warn: ['#9a4b00', '#f7cdae', '#fff2e6'],
  bad: ['#b42318', '#f2c8c8', '#fdecea'],
  ok: ['#196b24', '#bfe3c5', '#eef8ef'],
} as const;

type AppTone = keyof typeof TONES;

/** How far an app has come, as every page says it. */
export const APP_STATE_MAP: Readonly<Record<AppState, Readonly<{ text: string; tone: AppTone }>>> = deepFreeze({
  draft: { text: '未纳管', tone: 'muted' },
  adopted: { text: '已纳管', tone: 'info' },
  submitted: { text: '送审中', tone: 'warn' },
  returned: { text: '已退回', tone: 'bad' },
  published: { text: '已上架', tone: 'ok' },
  offline: { text: '已下架', tone: 'muted' },
  unknown: { text: '状态未知', tone: 'muted' },
});

/**
 * Taken from the map's own keys, so a state added there is known here too.
 */
export const APP_STATES = Object.freeze(Object.keys(APP_STATE_MAP) as AppState[]);

export interface AppStateInfo {
  key: AppState;
  text: string;
  tone: AppTone;
  color: string;
  borderColor: string;
  background: string;
  title: string;
}

interface AppStateOptions {
  /** The adopted version. */
  version?: string | number | null;
  /** In place of the usual hover text. */
  title?: string;
}

export function appStateInfo(state?: unknown, { version, title }: AppStateOptions = {}): AppStateInfo {
  // Searched for in the list and not looked up in the map, where `toString` would find an
  // inherited function. Whatever isn't listed, undefined included, becomes `unknown`.
  const key = APP_STATES.find((known) => known === state) ?? 'unknown';
  const { text, tone } = APP_STATE_MAP[key];
  const [color, borderColor, background] = TONES[tone];
  // Only an adopted app shows its version: ` 1.2.0 ` is trimmed and gives `已纳管 v1.2.0`. With `??`
  // a 0 still counts as a version, while null, undefined and blanks leave the bare text.
  const adopted = key === 'adopted' ? String(version ?? '').trim() : '';
  // Also stands in for an empty title, which counts as none.
  const usual = key === 'unknown' ? '市场状态未同步（未登录或市场不可达）' : '应用状态';
  return {
    key,
    text: adopted ? `${text} v${adopted}` : text,
    tone,
    color,
    borderColor,
    background,
    title: title || usual,
  };
}

/** The state as a small mark in a line. */
export function appStatusBadge(
  state?: unknown,
  { className, ...options }: AppStateOptions & { className?: string } = {},
): TemplateResult {
  const { key, text, color, borderColor, background, title } = appStateInfo(state, options);
  const classes = ['app-state', `st-${key}`, className].filter(Boolean).join(' ');
  const style = `color:${color};border-color:${borderColor};background:${background}`;
  return html`<span class=${classes} data-state=${key} title=${title} style=${style}>${text}</span>`;
}
