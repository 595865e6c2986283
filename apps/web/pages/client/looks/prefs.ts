import { onMessage, store, tellFrames } from '#kit';
import { DICT } from './dictionary.ts';
import { translatePage } from './translate.ts';

const LANGS = [
  { id: 'zh-CN', label: '简体中文' },
  { id: 'en', label: 'English' },
] as const;
const FONTS = [
  { id: 'sm', label: '小', scale: 0.9 },
  { id: 'md', label: '标准', scale: 1 },
  { id: 'lg', label: '大', scale: 1.15 },
  { id: 'xl', label: '特大', scale: 1.3 },
] as const;
const FS_STEPS = [12, 13, 14, 15, 16, 18, 22, 28];

type Lang = (typeof LANGS)[number]['id'];
type Font = (typeof FONTS)[number];

/** The language and text size of all pages. */
export interface DavudovPrefs {
  LANGS: typeof LANGS;
  FONTS: typeof FONTS;
  lang(): Lang;
  font(): Font;
  scale(): number;
  /** Stores, applies and passes on a choice; one that is not in the table changes nothing. */
  setLang(id: string): void;
  setFont(id: string): void;
  /** The English of a fixed text when English is chosen, else the text itself. */
  t(text: string): string;
  apply(): void;
  refresh(): void;
}

const LANG_KEY = 'davudov.lang';
const FONT_KEY = 'davudov.font';
/** Choices that the browser would not store; they hold in this document. */
const unstored = new Map<string, string>();

const read = (key: string) => unstored.get(key) ?? store.get(key);
const lang = (): Lang => LANGS.find(({ id }) => id === read(LANG_KEY))?.id ?? 'zh-CN';
const font = (): Font => FONTS.find(({ id }) => id === read(FONT_KEY)) ?? FONTS[1];

export function t(text: string): string {
  return lang() === 'en' ? (DICT.get(text) ?? text) : text;
}

/** A name within a sentence. English wants space around it. */
export function quoted(name: string): string {
  return lang() === 'en' ? ` "${name}"` : `「${name}」`;
}

function applyFont(): void {
  const { id, scale } = font();
  const { style, dataset } = document.documentElement;
  for (const px of FS_STEPS) style.setProperty(`--fs-${px}`, `${scaled(px, scale)}px`);
  dataset.font = id;
}

/** To a tenth of a pixel, halves up. In whole numbers first: 1.15 × 13 alone falls a trace short of its half. */
export function scaled(px: number, scale: number): number {
  return Math.round((px * Math.round(scale * 100)) / 10) / 10;
}

function refresh(): void {
  document.documentElement.lang = lang();
  document.documentElement.dataset.lang = lang();
  translatePage(lang() === 'en' ? DICT : null);
}

function apply(): void {
  applyFont();
  refresh();
  const detail = { lang: lang(), font: font().id, scale: font().scale };
  document.dispatchEvent(new CustomEvent('davudov:prefs', { detail }));
}

function choose(key: string, id: string): void {
  if (store.set(key, id)) unstored.delete(key);
  else unstored.set(key, id);
  apply();
  tellFrames({ type: 'davudov:prefs', lang: lang(), font: font().id });
}

export function startPrefs(): DavudovPrefs {
  applyFont();
  refresh();
  window.addEventListener('storage', ({ key }) => {
    if (key === LANG_KEY || key === FONT_KEY || key === null) apply();
  });
  onMessage('davudov:prefs', apply);
  return {
    LANGS,
    FONTS,
    lang,
    font,
    scale: () => font().scale,
    setLang(id) {
      if (LANGS.some((known) => known.id === id)) choose(LANG_KEY, id);
    },
    setFont(id) {
      if (FONTS.some((known) => known.id === id)) choose(FONT_KEY, id);
    },
    t,
    apply,
    refresh,
  };
}
