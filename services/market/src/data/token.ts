import { Refusal, textOf } from '#common';
import { type DataToken, exchangeKey } from '#contracts/data-service';
import { RelayedRefusal } from '#server';
import { activeKeyForApp } from '../appkeys.ts';
import type { DataKeyChecks } from '../apps/review/data-keys.ts';
import { getApp, readMeta } from '../store.ts';
import { type DataChannel, refusedByData } from './channel.ts';

/** A short-lived token in place of an app's key, which neither the app nor its user ever sees. */
export async function dataTokenFor(
  dataRoot: string,
  { dataChannel, keyChecks }: { dataChannel: DataChannel; keyChecks: DataKeyChecks },
  appId: string,
  { keyId: named, ttlSec }: { keyId?: unknown; ttlSec?: unknown },
): Promise<DataToken> {
  const keyId = textOf(named) || (await declaredKey(dataRoot, appId)) || activeKeyForApp(dataRoot, appId)?.keyId;
  if (!keyId) {
    const advice = '（先在市场后台「应用 KEY」签发，并在清单里写 dataKeyId）';
    throw new Refusal('app_key_not_found', `应用 ${appId} 还没有应用 KEY${advice}`);
  }
  const { ok, reason, message } = await keyChecks.validateDataKey(appId, keyId);
  if (!ok) throw new RelayedRefusal(403, reason || 'key_invalid', message || '应用 KEY 不可用');
  const wanted = { keyId, ...(ttlSec ? { ttlSec: ttlSec as number } : {}) }; // the data service checks it
  const reply = await dataChannel.ask(exchangeKey, {}, wanted);
  if (!reply.ok) throw refusedByData(reply, 'token_failed', '数据服务未签发 token');
  return Object.assign({ appId }, reply.data);
}

/** The key that the app's published version names, or its latest one. */
async function declaredKey(dataRoot: string, appId: string): Promise<string> {
  const app = await getApp(dataRoot, appId);
  const version = app?.publishedVersion ?? app?.latestVersion;
  const meta = version ? await readMeta(dataRoot, appId, version) : null;
  return textOf(meta?.dataKeyId) || textOf(meta?.manifest?.dataKeyId);
}
