/*
 * Fetches the state of an app's data key and brings the answers of two sources into one shape for
 * the tabs. The gateway is asked first, then the market, and either answer is completed with
 * defaults and a short fingerprint of the key's id. The result lands in the shared `detail.key`; a
 * text in its place is the reason for a failure.
 */
import { asRecord, deepFreeze, isRecord, recordsIn, textOf } from '#common/text';
import { statusTag } from '#kit';
import { dataKeyAtMarket, dataKeyStatus } from '../../data/apps/app-keys.ts';
import { read, reasonOf } from './load.ts';
import type { Detail, KeyData, Named } from './records.ts';

export const KEY_STATUS_TEXT: Named = deepFreeze({
  none: { text: '未取得', tone: 'plain' },
  pending: { text: '待审批', tone: 'warn' },
  approved: { text: '生效', tone: 'ok' },
  active: { text: '生效', tone: 'ok' },
  inherited: { text: '继承工程 KEY', tone: 'ok' },
  revoked: { text: '已吊销', tone: 'bad' },
  expired: { text: '已过期', tone: 'bad' },
  rejected: { text: '已驳回', tone: 'bad' },
  unknown: { text: '状态未知', tone: 'plain' },
});

export function keyStatusTag(status: string): unknown {
  // Asks for an own entry, so a status such as `constructor` isn't mistaken for one found on the
  // prototype.
  const { text, tone } = Object.hasOwn(KEY_STATUS_TEXT, status)
    ? KEY_STATUS_TEXT[status]!
    : { text: status, tone: 'plain' as const };
  return statusTag(tone, text);
}

export function loadKey(detail: Detail): Promise<void> {
  return read(detail.key, () => keyDataOf(detail), detail.redraw);
}

/** The gateway knows which key the app names itself; in a browser there may be only the market. */
async function keyDataOf({ app, appId }: Detail): Promise<KeyData | string> {
  const own = await dataKeyStatus(app.name);
  if (own.ok && own.data) return complete(own.data);
  const market = await dataKeyAtMarket(appId);
  // The market's reply has to be ok twice, as a response and by the `ok` in its body.
  return market.ok && market.body?.ok === true ? complete(market.body) : reasonOf(market);
}

async function complete(told: object): Promise<KeyData> {
  const { status, keyId, source, grant, request, warnings, ...rest } = asRecord(told);
  // Stands in when only a key id was told: `{ keyId: 'k1' }` becomes a key with source `app`, no
  // end and no scopes. A nested `key` record goes before it.
  const named = keyId ? { keyId, source: source || 'app', expiresAt: null, dataScopes: [] } : null;
  const key = (isRecord(rest.key) ? rest.key : named) as KeyData['key'];
  return {
    status: textOf(status) || 'none',
    key,
    grant: (isRecord(grant) ? grant : null) as KeyData['grant'],
    request: (isRecord(request) ? request : null) as KeyData['request'],
    warnings: recordsIn(warnings) as unknown as KeyData['warnings'],
    fingerprint: await keyFingerprint(key?.keyId),
  };
}

/** Eight digits by which people tell keys apart. They come from the key's id and say nothing of the key. */
export async function keyFingerprint(keyId: unknown): Promise<string> {
  const id = textOf(keyId);
  if (!id) return '';
  try {
    const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(id));
    // The digest has 32 bytes, or 64 hex digits, of which the first 8 are kept. An engine without
    // `toHex` throws here and also ends up in the fallback.
    return new Uint8Array(digest).toHex().slice(0, 8);
  } catch {
    return fnv1a(id); // a page that didn't come over a safe connection has no digests
  }
}

function fnv1a(text: string): string {
  let hash = 0x811c9dc5;
  // `Math.imul` keeps the low 32 bits exact, which a plain product could lose to rounding.
  for (let at = 0; at < text.length; at++) hash = Math.imul(hash ^ text.charCodeAt(at), 0x01000193);
  // The hash may be negative as a signed number; `>>> 0` makes it unsigned, and the padding keeps
  // eight digits when it starts with zeros.
  return (hash >>> 0).toString(16).padStart(8, '0');
}
