/** An app's own address, as other pages link it, in the form in which the list of apps opens it. */
export function currentAddress(hash: string): string {
  const [, appId, query] = /^#\/apps\/([^/?]+)\/?(?:\?(.*))?$/.exec(hash) ?? [];
  if (!appId) return hash;
  const wanted = new URLSearchParams(query);
  const tab = wanted.get('tab') || 'overview';
  wanted.delete('tab');
  wanted.set('open', decoded(appId));
  wanted.set('tab', tab);
  return `#/apps?${wanted}`;
}

function decoded(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
