import type { IncomingMessage } from 'node:http';
import { Refusal, sameSecret, textOf } from '#common';
import type { DataGrant, KeyKind } from '#contracts/dataauth';
import { DataKeyError, findKeyById, resolveKey, resolveRecord } from '#dataauth';
import { requestedUrl } from '#server';
import { TOKEN_PREFIX, verifyDataToken } from './data-token.ts';
import { EntranceRefusal } from './entrance.ts';
import type { Settings } from './settings.ts';

/** The app that calls, by its key or by a token that stands for its key. */
export interface DataActor {
  appId: string;
  keyId: string;
  envId: string;
  kind: KeyKind;
  label: string;
  /** What the app may touch, while that is in force. */
  grant: DataGrant | null;
  /** Whether it had a grant that was revoked or has ended. */
  grantEnded: boolean;
  /** The paths and capabilities that the key opens; null opens all of them. */
  apiScopes: string[] | null;
  capabilityScopes: string[] | null;
  via: 'key' | 'token';
  tokenId: string | null;
}

export interface AdminRecord {
  actor: 'admin' | 'market';
  via: 'token' | 'admin' | 'market';
}

type Asked = { req: IncomingMessage };

/** Who may ask for what. Each of the `require…` refuses whoever may not, so a route can name it as its `caller`. */
export interface Gates {
  actorOf(asked: Asked): Promise<DataActor>;
  /** The app that `actorOf` has found for this request. */
  knownActor(req: IncomingMessage): DataActor | undefined;
  adminOf(asked: Asked): AdminRecord | null;
  adminOrMarket(asked: Asked): AdminRecord | null;
  requireAdmin(asked: Asked): AdminRecord;
  requireAdminOrMarket(asked: Asked): AdminRecord;
  /** Another service of this project. */
  requireInternal(asked: Asked): void;
}

const NO_IDENTITY =
  '缺少 X-Data-API-Key 或 Authorization: Bearer <token>（数据资产服务不接受 x-app-id 自证，也不接受回环免令牌）';

export function createGates(settings: Settings): Gates {
  const { environmentId, adminToken, marketToken, internalToken } = settings;
  const known = new WeakMap<IncomingMessage, DataActor>();

  const adminOf: Gates['adminOf'] = ({ req }) =>
    sameSecret(header(req, 'x-data-admin'), adminToken) ? { actor: 'admin', via: 'token' } : null;

  const adminOrMarket: Gates['adminOrMarket'] = ({ req }) => {
    if (adminOf({ req })) return { actor: 'admin', via: 'admin' };
    return sameSecret(header(req, 'x-market-token'), marketToken) ? { actor: 'market', via: 'market' } : null;
  };

  return {
    async actorOf({ req }) {
      const actor = await identify(req, environmentId);
      known.set(req, actor);
      return actor;
    },
    knownActor: (req) => known.get(req),
    adminOf,
    adminOrMarket,
    requireAdmin(asked) {
      if (!adminToken) throw new Refusal('admin_disabled', '本实例未配置 DATA_ADMIN_TOKEN，管理面已关闭');
      const admin = adminOf(asked);
      if (!admin) throw new Refusal('admin_required', '需要管理员令牌（X-Data-Admin）');
      return admin;
    },
    requireAdminOrMarket(asked) {
      const found = adminOrMarket(asked);
      if (found) return found;
      if (!adminToken && !marketToken) {
        const message = '本实例未配置 DATA_ADMIN_TOKEN / DATA_MARKET_TOKEN，管理面已关闭';
        throw new Refusal('admin_disabled', message);
      }
      const message = '需要管理员令牌（X-Data-Admin）或市场服务令牌（X-Market-Token）';
      throw new Refusal('admin_or_market_required', message);
    },
    requireInternal({ req }) {
      if (!internalToken) throw new Refusal('internal_disabled', '未配置 DATA_INTERNAL_TOKEN，服务间接口关闭');
      if (sameSecret(header(req, 'x-data-internal'), internalToken)) return;
      throw new Refusal('internal_token_invalid', '缺少或错误的 X-Data-Internal');
    },
  };
}

/** Whether a key's list allows a path or a capability. `*` in it stands for any run of characters; no list allows all. */
export function apiScopeAllows(patterns: string[] | null, value: string): boolean {
  return !patterns || patterns.some((pattern) => fits(pattern.split('*'), value));
}

/** Whether a text consists of these parts in their order, with anything between them. */
function fits([first = '', ...others]: string[], value: string): boolean {
  const last = others.pop();
  if (last === undefined) return value === first;
  if (!value.startsWith(first)) return false;
  let at = first.length;
  for (const part of others) {
    const found = value.indexOf(part, at);
    if (found < 0) return false;
    at = found + part.length;
  }
  return value.slice(at).endsWith(last);
}

async function identify(req: IncomingMessage, envId: string): Promise<DataActor> {
  const { key, token } = credentialOf(req);
  if (!key && !token) throw new EntranceRefusal('unauthorized_app', NO_IDENTITY);
  const claims = token ? verifyDataToken(token) : null;
  // A token says only that its key was good once, so the key is looked at again.
  const resolved = claims ? resolveRecord(await findKeyById(claims.keyId), { envId }) : resolveKey(key, { envId });
  const { record, ...found } = await resolved.catch(refuseKey);
  const { kind = 'app', label = '', apiScopes = null, capabilityScopes = null } = record;
  const path = requestedUrl(req)?.pathname ?? '/';
  if (!apiScopeAllows(apiScopes, path)) {
    throw new EntranceRefusal('api_scope_denied', `这把 KEY 未授权访问 ${path}`, { path, allowed: apiScopes });
  }
  const shown = claims ? ({ via: 'token', tokenId: claims.jti } as const) : ({ via: 'key', tokenId: null } as const);
  return { ...found, kind, label, apiScopes, capabilityScopes, ...shown };
}

/** A key in its own header wins over whatever `authorization` says. */
function credentialOf(req: IncomingMessage): { key?: string; token?: string } {
  const key = header(req, 'x-data-api-key');
  if (key) return { key };
  const shown = /^(?:DataKey|Bearer)\s+(\S.*)$/i.exec(header(req, 'authorization'))?.[1];
  return shown?.startsWith(`${TOKEN_PREFIX}_`) ? { token: shown } : { key: shown };
}

function refuseKey(error: unknown): never {
  if (!(error instanceof DataKeyError)) throw error;
  throw new EntranceRefusal(error.reason, error.message, error.detail);
}

function header(req: IncomingMessage, name: string): string {
  return textOf(req.headers[name]);
}
