import { type Brand as FullBrand, readBrand } from '#contracts/settings';
import { store } from '#kit';
import { askAt, type DavudovEnv } from '../env.ts';

/** The owner's name and colours, as the gateway gives them. Empty fields leave the page as it is. */
export type Brand = Partial<FullBrand>;

const KEY = 'davudov.brand';
/** As the pages' titles call it. */
const PRODUCT = 'Tarnello';
const BRAND_LIMIT_MS = 3000;

/** Shows the brand of the last visit at once, then the one that the gateway names now. */
export async function startBrand(env: DavudovEnv): Promise<void> {
  applyBrand(store.getJson<Brand>(KEY));
  window.addEventListener('davudov:theme', () => applyBrand(window.davudovBrand));
  const { base } = await env.detect();
  const reply = await askAt(base, readBrand, BRAND_LIMIT_MS);
  applyBrand(reply.data);
}

export function applyBrand(brand: Brand | null | undefined): void {
  if (!brand) return;
  store.setJson(KEY, brand);
  applyColors(brand);
  writeAll('[data-brand-name]', brand.name);
  writeAll('[data-brand-short]', brand.shortName || brand.name);
  writeAll('[data-brand-tagline]', brand.tagline);
  writeAll('[data-brand-footer]', brand.footer);
  writeAll('[data-brand-logo]', brand.logoText || [...(brand.name ?? '')][0] || 'V');
  for (const image of document.querySelectorAll<HTMLImageElement>('img[data-brand-logo-url]')) {
    if (brand.logoUrl) image.src = brand.logoUrl;
  }
  if (brand.name) document.title = brandTitle(document.title, brand.name);
  window.davudovBrand = brand;
  window.dispatchEvent(new CustomEvent('davudov:brand', { detail: { brand } }));
}

/** A page's own part of the title stays: it stands behind the last `·`, or before it where the product's name follows. */
export function brandTitle(title: string, name: string): string {
  const cut = title.lastIndexOf('·');
  if (cut < 0) return name;
  const [before, behind] = [title.slice(0, cut).trim(), title.slice(cut + 1).trim()];
  return `${name} · ${behind === PRODUCT ? before : behind}`;
}

function applyColors({ primary, primaryDark }: Brand): void {
  const { style } = document.documentElement;
  if (primary) style.setProperty('--brand', primary);
  if (primaryDark) style.setProperty('--brand-dark', primaryDark);
  style.removeProperty('--accent');
  style.removeProperty('--accent-strong');
  if (!primary) return;
  style.setProperty('--accent', primary);
  style.setProperty('--accent-strong', primaryDark || primary);
}

function writeAll(selector: string, text: string | undefined): void {
  if (!text) return;
  for (const element of document.querySelectorAll(selector)) element.textContent = text;
}
