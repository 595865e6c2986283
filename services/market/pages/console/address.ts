import { unescaped } from '#common/text';

/** An app's own address, as other pages link it, in the form in which the list of apps opens it. */
export function currentAddress(hash: string): string {
  const [, appId, query] = /^#\/apps\/([^/?]+)\/?(?:\?(.*))?$/.exec(hash) ?? [];
  if (!appId) return hash;
  const wanted = new URLSearchParams(query);
  const tab = wanted.get('tab') || 'overview';
  wanted.delete('tab');
  wanted.set('open', unescaped(appId) ?? appId);
  wanted.set('tab', tab);
  return `#/apps?${wanted}`;
}
