import fs from 'node:fs';
import path from 'node:path';
import { describeError, installPath, isAbsent, isRecord, parseJsonFile, replaceFile, setAsideDamaged } from '#common';
import type { Brand } from '#contracts/settings';

export const DEFAULT_BRAND: Readonly<Brand> = Object.freeze({
  name: 'Tarnello',
  shortName: 'Tarnello',
  tagline: '让数据说话，让设备安心',
  logoText: 'T',
  logoUrl: '',
  primary: '#00B3A4',
  primaryDark: '#007D73',
  accent: '#F26B4A',
  footer: '',
  icp: '',
  marketTitle: '',
  source: 'default',
});

const COLOURS = ['primary', 'primaryDark', 'accent'] as const;
const TEXTS = ['name', 'shortName', 'tagline', 'logoText', 'logoUrl', 'footer', 'icp', 'marketTitle'] as const;
const MAX_TEXT = 200;

export function brandFile(): string {
  const named = process.env.DAVUDOV_BRAND_FILE;
  return named ? path.resolve(named) : installPath('config', 'brand.json');
}

/** What is wrong with a brand, for the person who set it; nothing when it can be used. */
export function validateBrand(input: unknown): string[] {
  if (!isRecord(input)) return ['brand 必须是对象'];
  const given = (names: readonly string[]) =>
    names.filter((name) => !isAbsent(input[name])).map((name) => [name, String(input[name])] as const);
  return [
    ...given(COLOURS)
      .filter(([, value]) => !/^#[0-9a-f]{6}$/i.test(value))
      .map(([name, value]) => `${name} 必须是 #RRGGBB：${value}`),
    ...given(TEXTS)
      .filter(([, value]) => value.length > MAX_TEXT)
      .map(([name]) => `${name} 太长（>${MAX_TEXT}）`),
    ...given(['name'])
      .filter(([, value]) => !value.trim())
      .map(([name]) => `${name} 不能为空`),
  ];
}

/** A valid input over the defaults. Pages rely on texts, and a file written by hand may hold a number. */
function completeBrand(input: Record<string, unknown>): Brand {
  const brand: Brand = { ...DEFAULT_BRAND, ...input };
  for (const name of [...COLOURS, ...TEXTS]) {
    brand[name] = isAbsent(input[name]) ? DEFAULT_BRAND[name] : String(input[name]);
  }
  return brand;
}

/** The brand in force. A file that can't be used shows as the client's own brand, with the reason. */
export function readBrand(): Brand {
  const file = brandFile();
  if (!fs.existsSync(file)) return { ...DEFAULT_BRAND };
  let stored: unknown;
  try {
    stored = parseJsonFile(file);
  } catch (error) {
    return { ...DEFAULT_BRAND, source: `unreadable:${file}`, errors: [describeError(error)] };
  }
  const errors = validateBrand(stored);
  if (errors.length) return { ...DEFAULT_BRAND, source: `invalid:${file}`, errors };
  const brand = completeBrand(stored as Record<string, unknown>);
  return { ...brand, marketTitle: brand.marketTitle || brand.name, source: file };
}

export type BrandSaved = { ok: true; file: string; brand: Brand } | { ok: false; errors: string[] };

/** Replaces the whole brand: what the input leaves out goes back to its default. */
export function saveBrand(input: unknown): BrandSaved {
  const errors = validateBrand(input);
  if (errors.length) return { ok: false, errors };
  const { source: _source, errors: _errors, ...brand } = completeBrand(input as Record<string, unknown>);
  const file = brandFile();
  setAsideDamaged(file);
  replaceFile(file, JSON.stringify(brand, null, 2));
  return { ok: true, file, brand: readBrand() };
}

/** The brand's colours as variables of the pages' style sheet. */
export function brandCssVars({ primary, primaryDark, accent }: Brand): Record<string, string> {
  return { '--brand': primary, '--brand-dark': primaryDark, '--accent': accent };
}
