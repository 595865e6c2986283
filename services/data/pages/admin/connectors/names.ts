/*
 * Turns connector rows and catalogue kinds into the short texts that the table and the dialogs
 * show. The functions keep no state, so a row whose probe has changed reads differently at the
 * next drawing.
 */
import type { CatalogEntry } from '#contracts/data-service';
import { dayAndTime, type Tone } from '#kit';
import type { ConnectorRow } from './data.ts';

const ENTRY_KINDS: Record<string, string> = { device: '设备', point: '实时点', capability: '物模', dataset: '数据集' };

/**
 * An unknown kind is shown as it came, and an empty one as '—'.
 */
export function entryKind({ kind }: Pick<CatalogEntry, 'kind'>): string {
  return ENTRY_KINDS[kind] ?? (kind || '—');
}

/**
 * `configured` is tested first: loading probes configured rows only, so the others would otherwise
 * read '同步中' for good.
 */
export function connectorState({ configured, probe }: ConnectorRow): [Tone, string] {
  if (!configured) return ['plain', '未配置'];
  if (!probe) return ['warn', '同步中'];
  return probe.ok ? ['ok', '已接入'] : ['bad', '失败'];
}

const DATABASES = ['mysql', 'postgres', 'jdbc', 'mongodb', 'redis', 'oracle', 'sqlite', '数据库'];

/** How a connector reaches its upstream, as its address tells. */
export function connectorKind({ upstream }: ConnectorRow): string {
  // The first match wins: 'file:/x.sqlite' counts as a database, not as a local file. A missing
  // address ends at '驱动接入'.
  const address = (upstream ?? '').toLowerCase();
  if (/^https?:\/\//.test(address)) return 'HTTP';
  if (/^(mqtts?|wss?):\/\//.test(address)) return 'MQTT / WebSocket';
  if (address.includes('lconn')) return '子进程（.lconn）';
  if (DATABASES.some((name) => address.includes(name))) return '数据库';
  return address.startsWith('file:') || address.includes('本地') ? '本地文件' : '驱动接入';
}

/** What the last probe said, in one line. */
export function probeLine({ configured, reason, probe }: ConnectorRow): string {
  if (!configured) return reason || '未配置';
  if (!probe) return '待探测';
  // A probe that threw while loading has no `elapsedMs`, which gives 'probe_failed · — ms · ' and
  // the message.
  const { ok, status, code, error, elapsedMs = '—' } = probe;
  const result = ok ? `HTTP ${status ?? 200}` : code || '探测失败';
  return [result, `${elapsedMs} ms`, error].filter(Boolean).join(' · ');
}

export function heartbeat({ registry }: ConnectorRow): string {
  if (!registry?.lastSeenAt) return '未上报心跳';
  const { lastSeenAt, ageSec } = registry;
  // An age of 0 is a real value and is shown, hence no plain truth test.
  return dayAndTime(lastSeenAt) + (ageSec === null || ageSec === undefined ? '' : ` · ${ageSec}s 前`);
}
