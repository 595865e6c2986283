// Runs before the script of every page, and brings what browsers since Chromium 114 and Firefox 128 may lack. In older
// ones a page says which version it needs; without the functions here it would stay white.

URL.parse ??= (address, base) => {
  try {
    return new URL(address, base);
  } catch {
    return null;
  }
};

Map.groupBy ??= (items, keyOf) => {
  const groups = new Map();
  let at = 0;
  for (const item of items) {
    const key = keyOf(item, at++);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
};

AbortSignal.any ??= (signals) => {
  const any = new AbortController();
  for (const signal of signals) {
    if (signal.aborted) any.abort(signal.reason);
    else signal.addEventListener('abort', () => any.abort(signal.reason), { once: true, signal: any.signal });
  }
  return any.signal;
};

// People compare the fingerprint of a key between two machines.
Uint8Array.prototype.toHex ??= function (this: Uint8Array) {
  return Array.from(this, (byte) => byte.toString(16).padStart(2, '0')).join('');
};

if (!('popover' in HTMLElement.prototype)) {
  const text = '这个浏览器太旧，打不开本页。请更新到 Edge / Chrome 114、Firefox 128 或更新的版本。';
  document.head.replaceChildren(); // the layout has no place for it
  document.body.replaceChildren(text);
  throw new Error(text);
}
