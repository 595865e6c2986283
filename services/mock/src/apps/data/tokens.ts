import { textOf } from '#common';
import type { AppManifest } from '#contracts/apps';
import { askService } from '#contracts/ask-service';
import { appDataToken } from '#contracts/data-service';
import { servicesConfig } from '#profile';
import { marketToken } from '../../accounts/market-session.ts';
import { silenceOf } from '../../market/base.ts';
import { findApp, safeName, type WorkspaceApp } from '../folders.ts';
import { identityOf, readManifest } from '../identity.ts';

/** What an app shows to the data service in place of a key: it opens that app's data, and only for minutes. */
export interface AppDataToken {
  ok: true;
  token: string;
  keyId: string;
  appId: string;
  source: KeySource;
  environmentId: string | null;
  /** Milliseconds since 1970. */
  expiresAt: number;
  /** Seconds from its issue. */
  expiresIn: number;
  cached?: true;
}

export interface NoAppToken {
  ok: false;
  /** The HTTP status that tells a page of it. */
  status: number;
  reason: string;
  message: string;
}

/** `app`: the app's own key; `system`: the one that all apps of the project share. */
type KeySource = 'app' | 'system';

const EXCHANGE_LIMIT_MS = 12_000;
const USUAL_LIFETIME_S = 900;
/** A token that ends on its way to the data service is worse than a new one. */
const MARGIN_MS = 30_000;

/** By app, key and market: another project's data service would refuse the token, and has no business with it. */
const tokens = new Map<string, AppDataToken>();
const exchanges = new Map<string, Promise<AppDataToken | NoAppToken>>();

/** `app.json` of the app of that name; null when there is none. */
export function readAppManifest(name: string): AppManifest | null {
  const app = findApp(name);
  return app && readManifest(app);
}

/** Under which key an app reads. Only the key's id is known here, never the key. */
export function appKeyId(
  name: string,
  manifest: AppManifest | null = readAppManifest(name),
): { keyId: string; source: KeySource | null } {
  const own = textOf(manifest?.dataKeyId);
  if (own) return { keyId: own, source: 'app' };
  const keyId = textOf(servicesConfig().systemKeyId);
  return { keyId, source: keyId ? 'system' : null };
}

/** A token for an app: the one in use, else a new one. With `force` the one in use doesn't count. */
export async function mintAppToken(name: string, force = false): Promise<AppDataToken | NoAppToken> {
  const app = findApp(name);
  const manifest = app && readManifest(app);
  if (!app || !manifest) return refused(404, 'app_not_found', `应用不存在：${safeName(name)}`);
  const { keyId, source } = appKeyId(app.name, manifest);
  if (!source) return refused(400, 'app_key_required', NO_KEY);
  const place = [app.name, keyId, servicesConfig().center.base].join('|');
  const known = force ? undefined : usable(place);
  if (known) return { ...known, cached: true };
  let running = exchanges.get(place);
  if (!running) {
    running = exchange(app, keyId, source, place).finally(() => exchanges.delete(place));
    exchanges.set(place, running);
  }
  return running;
}

const NO_KEY =
  '应用没有 dataKeyId，当前工程也没有配置系统 KEY：请在市场后台「应用 KEY」签发，或到「设置 → 工程与服务」填系统 KEY 的 keyId';

/** For an app whose manifest has changed. */
export function invalidateAppTokens(name: string): void {
  for (const place of tokens.keys()) if (place.startsWith(`${safeName(name)}|`)) tokens.delete(place);
}

function usable(place: string): AppDataToken | undefined {
  const token = tokens.get(place);
  const leftMs = token ? token.expiresAt - Date.now() : 0;
  // with more time left than it was given, the clock was put back since, and nobody knows when it ends
  if (token && leftMs > MARGIN_MS && leftMs <= token.expiresIn * 1000) return token;
  tokens.delete(place);
  return undefined;
}

/** The market vouches for the user who is signed in, and for the key that belongs to the app. */
async function exchange(
  app: WorkspaceApp,
  keyId: string,
  source: KeySource,
  place: string,
): Promise<AppDataToken | NoAppToken> {
  const session = marketToken();
  if (!session) {
    return refused(401, 'login_required', '应用运行需要先登录Tarnello 账号（与应用市场同一套），才能换取数据 token');
  }
  const { center, environmentId } = servicesConfig();
  const { appId } = identityOf(app);
  const manner = { headers: { 'x-davudov-token': session }, timeoutMs: EXCHANGE_LIMIT_MS };
  const reply = await askService(center.base, appDataToken, { appId }, { keyId }, manner);
  if (reply.error) return refused(502, 'center_unreachable', `应用中心不可达：${silenceOf(center.base, reply)}`);
  const { status, json, data } = reply;
  const token = textOf(data?.token);
  if (!data || !token) {
    const reason = textOf(json?.error) || textOf(json?.reason) || 'token_failed';
    return refused(
      status < 400 ? 502 : status,
      reason,
      textOf(json?.message) || `换取数据 token 失败（HTTP ${status}）`,
    );
  }
  const expiresIn = Number(data.expiresIn) || USUAL_LIFETIME_S;
  const made: AppDataToken = {
    ok: true,
    token,
    keyId: textOf(data.keyId) || keyId,
    appId,
    source,
    environmentId: textOf(data.environmentId) || environmentId || null,
    expiresAt: Date.now() + expiresIn * 1000,
    expiresIn,
  };
  tokens.set(place, made);
  return made;
}

function refused(status: number, reason: string, message: string): NoAppToken {
  return { ok: false, status, reason, message };
}
