import type { Reply } from '#kit';
import { DEVICE_TYPE_NAME, DOMAIN_NAME, SYSTEM_NAME, textOf } from './labels.ts';
import { dayOf } from './texts.ts';

const DAY_MS = 86_400_000;

interface Scope {
  system?: string | null;
  deviceType?: string | null;
  dataDomains?: readonly string[] | null;
  access?: string | null;
}

/** Data scopes in one line: `BAS 环境与设备监控 / 潜污泵 · 运行状态（只读）`. */
export function scopeText(scopes: unknown): string {
  if (!Array.isArray(scopes) || scopes.length === 0) return '—';
  return scopes.map(oneScope).join('；');
}

function oneScope({ system, deviceType, dataDomains, access }: Scope): string {
  const of = system && system !== '*' ? textOf(SYSTEM_NAME, system) : '全部系统';
  const device = deviceType && deviceType !== '*' ? textOf(DEVICE_TYPE_NAME, deviceType) : '全部设备';
  const domains = dataDomains?.length ? dataDomains.map((code) => textOf(DOMAIN_NAME, code)).join('、') : '全部数据域';
  return `${of} / ${device} · ${domains}（${access === 'write' || access === '*' ? '读写' : '只读'}）`;
}

interface Key {
  status?: string | null;
  expiresAt?: string | null;
}

export function keyStateOf(key: Key | null | undefined): 'active' | 'revoked' | 'expired' {
  if (key?.status === 'revoked') return 'revoked';
  return key?.expiresAt && Date.parse(key.expiresAt) <= Date.now() ? 'expired' : 'active';
}

/** Whole days until then, rounded up; negative when past, nothing for what is no time. */
export function daysUntil(time: string | null | undefined): number | null {
  const left = Date.parse(time ?? '') - Date.now();
  return Number.isNaN(left) ? null : Math.ceil(left / DAY_MS);
}

export function expiringSoon(key: Key | null | undefined, days = 30): boolean {
  const left = daysUntil(key?.expiresAt);
  return left !== null && keyStateOf(key) === 'active' && left >= 0 && left <= days;
}

interface Request {
  grant?: { expiresAt?: string | null } | null;
  decidedAt?: string | null;
  days?: number | null;
}

/** Until when what was asked for holds. */
export function requestExpiry(request: Request | null | undefined): string {
  const { grant, decidedAt, days } = request ?? {};
  if (grant?.expiresAt) return dayOf(grant.expiresAt);
  if (!days || days <= 0) return '—';
  const decided = Date.parse(decidedAt ?? '');
  return Number.isNaN(decided) ? `${days} 天（批准后起算）` : dayOf(decided + days * DAY_MS);
}

/** The rows of the data service's list of requests, whichever of its two forms the reply has. */
export function dataRequestRows<Row>({ body }: Reply<unknown>): Row[] {
  const { data, requests } = body ?? {};
  const rows = data && typeof data === 'object' ? data.requests : requests;
  return Array.isArray(rows) ? rows : [];
}

const fingerprints = new Map<string, Promise<string>>();

/** Eight digits by which people tell one key from another at a glance. */
export function keyFingerprint(keyId: string): Promise<string> {
  const id = keyId.trim();
  if (!id) return Promise.resolve('—');
  const known = fingerprints.get(id) ?? digestOf(id);
  fingerprints.set(id, known);
  return known;
}

async function digestOf(id: string): Promise<string> {
  try {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(id));
    return new Uint8Array(digest).slice(0, 4).toHex();
  } catch {
    return plainHash(id); // an address without encryption, as inside a station, has no digests
  }
}

/** FNV-1a. */
function plainHash(text: string): string {
  let hash = 0x811c9dc5;
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  return (hash >>> 0).toString(16).padStart(8, '0');
}
