import { unescaped } from '#common/text';

/** What stands after the `#`: `#/apps/pump?tab=keys` has the path `apps`, `pump`. */
export interface Address {
  path: readonly string[];
  query: URLSearchParams;
}

export function readAddress(hash = location.hash): Address {
  const [path = '', query] = hash.replace(/^#/, '').split(/\?(.*)/s);
  const parts = path.split('/').filter(Boolean);
  return { path: parts.map((part) => unescaped(part) ?? part), query: new URLSearchParams(query) };
}

/** Goes to an address within the page. Going where one is opens the view anew. */
export function goTo(hash: string, { replace = false } = {}): void {
  if (hash === location.hash) dispatchEvent(new HashChangeEvent('hashchange'));
  else if (replace) location.replace(hash);
  else location.hash = hash;
}

/** Notes in the address what is open or filtered, so that it can be shared; an empty value is taken out. Opens nothing. */
export function noteInAddress(values: Record<string, string | null | undefined>): void {
  const { path, query } = readAddress();
  for (const [name, value] of Object.entries(values)) {
    if (value) query.set(name, value);
    else query.delete(name);
  }
  const hash = `#/${path.map(encodeURIComponent).join('/')}${query.size ? `?${query}` : ''}`;
  history.replaceState(history.state, '', hash);
}
