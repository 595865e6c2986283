/** The kinds of data that can be granted for a type of device. P1 is the most sensitive. */
export const DATA_DOMAINS = [
  { id: 'runStatus', title: '运行状态', access: 'read', sensitivity: 'P2' },
  { id: 'level', title: '水位/液位', access: 'read', sensitivity: 'P2' },
  { id: 'current', title: '电流/负载', access: 'read', sensitivity: 'P2' },
  { id: 'fault', title: '故障与告警', access: 'read', sensitivity: 'P1' },
  { id: 'operation', title: '运维状态', access: 'read', sensitivity: 'P3' },
  { id: 'attributes', title: '设备特性', access: 'read', sensitivity: 'P3' },
  { id: 'control', title: '控制下发', access: 'write', sensitivity: 'P1' },
] as const;

/** What apps call data in their manifests, and which of the domains above that takes. The device list takes none. */
export const DOMAIN_ALIASES: Readonly<Record<string, readonly string[]>> = Object.freeze({
  deviceCatalog: [],
  realtimeProperties: ['runStatus', 'level', 'current', 'fault'],
  operationStatus: ['operation'],
  controlCommand: ['control'],
});

/** The same domains by the catalogue's names, whichever of the two vocabularies they come in. */
export function catalogDomains(domains: readonly string[]): string[] {
  return domains.flatMap((name) => (Object.hasOwn(DOMAIN_ALIASES, name) ? DOMAIN_ALIASES[name]! : [name]));
}

/** The kinds of data in a user's request. Pages send what their users read: `潜污泵·运行状态、潜污泵·水位/液位`. */
export function domainsIn(category: string): string[] {
  const named = category.split('、').map((part) => part.slice(part.lastIndexOf('·') + 1).trim());
  const ids = named.map((name) => DATA_DOMAINS.find(({ title }) => title === name)?.id ?? name);
  return [...new Set(ids.filter(Boolean))];
}

/** Words that stand for no kind of data: whoever is granted them can read nothing by it. */
export function unknownDomains(domains: readonly string[]): string[] {
  const known: readonly string[] = ['*', ...DATA_DOMAINS.map(({ id }) => id)];
  return catalogDomains(domains).filter((domain) => !known.includes(domain));
}
