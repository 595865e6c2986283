import { asRecord, textOf, transportWords } from '#common';
import type { GateCheck, VersionMeta } from '#contracts/market-apps';

/** Whether an app has a back end of its own; with the other two the client brings the data. */
export const BACKEND_MODES = ['http', 'client-injected', 'none'] as const;

const PROBE_MS = 3000;
const PLACEHOLDER = /REPLACE|TODO|TBD|EXAMPLE|xxx|示例|占位|待填/i;

const PRIVATE_HOSTS = [
  /^(10|192\.168|169\.254|172\.(1[6-9]|2\d|3[01]))\./,
  /^(f[cd][\da-f]{2}|fe80|::ffff):/, // the same in IPv6, the last one being any IPv4 address
  /\.(local|internal)$/,
];

type BackendUrlKind = 'empty' | 'not-http' | 'placeholder' | 'loopback' | 'private' | 'ok';

/** What kind of address it is, by its looks alone. */
export function backendUrlKind(address: unknown): BackendUrlKind {
  const text = textOf(address);
  if (!text) return 'empty';
  const url = URL.parse(text);
  if (!url || !['http:', 'https:'].includes(url.protocol)) return 'not-http';
  if (PLACEHOLDER.test(text)) return 'placeholder';
  const host = url.hostname.toLowerCase().replace(/^\[|\]$|\.$/g, ''); // a dot at the end changes nothing
  if (/^(localhost|.*\.localhost|::1?|0\.0\.0\.0|127\..*)$/.test(host)) return 'loopback';
  return PRIVATE_HOSTS.some((hosts) => hosts.test(host)) ? 'private' : 'ok';
}

const PRIVATE_WORDS =
  '后台地址是现场内网或本机地址，平台在这边连不上属于正常：若该应用本来就没有自己的后台（数据由客户端直接取），请在上架资料里声明「后台方式」；否则由管理员确认后再发布';
const WRONG_WORDS =
  '后台地址不是网页地址，可能填错了：若该应用没有自己的后台，请在上架资料里声明「后台方式」；否则请改对地址，或由管理员确认后再发布';
const KIND_WORDS: Record<Exclude<BackendUrlKind, 'ok'>, string> = {
  placeholder:
    '后台地址还是占位内容，不是真实地址：该应用可能没有自己的后台、数据由客户端直接取。请在上架资料里把「后台方式」声明为无自有后台，或由管理员确认后再发布',
  loopback: PRIVATE_WORDS,
  private: PRIVATE_WORDS,
  'not-http': WRONG_WORDS,
  empty: WRONG_WORDS,
};
const BAD_MODE_WORDS =
  '上架资料里的后台方式填的不是「有自有后台 / 无自有后台」这类可识别值，平台不知道该不该探测；请改对后台方式，或由管理员确认后再发布';

/**
 * Whether an app's own back end answers. It may do so only where the app is going to run, so this never fails: what
 * can't be reached from here is for a person to confirm.
 */
export async function backendCheck(meta: VersionMeta, probe: boolean): Promise<GateCheck> {
  const { type = 'web', backend } = meta.manifest ?? {};
  const check = (ok: boolean | null, detail: string, more: Partial<GateCheck> = {}): GateCheck => {
    return { id: 'backend', name: '后台可达性', ok, detail, ...more };
  };
  if ((meta.kind || 'app') !== 'app' || type !== 'cs') return check(true, '非 CS 应用，不适用');
  const { mode, healthUrl } = asRecord(backend);
  const named = String(mode || 'http').toLowerCase();
  if (named === 'none' || named === 'client-injected')
    return check(true, '无自有后台：数据经客户端同源注入，不适用后台探测');

  const url = textOf(healthUrl);
  const kind = backendUrlKind(url);
  const seen = url ? { url } : {};
  const toConfirm = (detail: string) => check(null, detail, { requiresAck: true, ...seen });
  if (!(BACKEND_MODES as readonly string[]).includes(named)) return toConfirm(BAD_MODE_WORDS);
  if (kind !== 'ok') return toConfirm(`${KIND_WORDS[kind]}（地址：${url}）`);
  if (!probe) return check(null, `本次没有重跑后台探测（地址：${url}）；点「通过并发布」时会再探一次`, seen);
  const { ok, said } = await ask(url);
  if (ok) return check(true, `后台健康地址可达（${said}）`, seen);
  const hint = `（原始提示：${said}）`;
  return toConfirm(`后台暂时连不上：该地址可能只在现场内网可达，需管理员确认后再发布${hint}`);
}

/** The status is enough: what the address sends may have no end. A redirect could lead to what is never asked. */
async function ask(url: string): Promise<{ ok: boolean; said: string }> {
  try {
    const { ok, status, body } = await fetch(url, { redirect: 'manual', signal: AbortSignal.timeout(PROBE_MS) });
    void body?.cancel().catch(() => {});
    return { ok, said: `HTTP ${status}` };
  } catch (error) {
    return { ok: false, said: transportWords(error) };
  }
}
