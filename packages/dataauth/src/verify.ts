import { Refusal } from '#common';
import type { DataKeyReason, DataKeyRecord, ResolvedKey } from '#contracts/dataauth';
import { hashKey, parseKey } from './key.ts';
import { findGrant, findKeyByHash } from './store.ts';
import { grantInForce, hasPassed } from './validity.ts';

/** The HTTP status with which each reason is answered, whoever serves. */
export const KEY_STATUS: Readonly<Record<DataKeyReason, number>> = Object.freeze({
  unauthorized_app: 401,
  invalid_key: 400,
  key_revoked: 403,
  key_grace_expired: 403,
  key_expired: 403,
  env_mismatch: 403,
});

/** Why a key was refused: the status to answer with, and a text that may be shown. */
export class DataKeyError extends Refusal<DataKeyReason> {
  override readonly name = 'DataKeyError';
  readonly status: number;

  constructor(reason: DataKeyReason, message: string, detail?: Record<string, unknown>) {
    super(reason, message, detail);
    this.status = KEY_STATUS[reason];
  }
}

/** The environment that this process serves. */
export function currentEnvId(): string {
  return process.env.DATA_ENV_ID || 'dev-cloud-gz';
}

interface Circumstances {
  envId?: string;
  now?: number;
}

/** Turns a presented key into the app it stands for and that app's grant, or refuses it with a `DataKeyError`. */
export async function resolveKey(
  raw: string | null | undefined,
  { envId = currentEnvId(), now = Date.now() }: Circumstances = {},
): Promise<ResolvedKey> {
  if (!raw) throw new DataKeyError('unauthorized_app', '缺少 X-Data-API-Key（fail-closed）');
  const parts = parseKey(raw);
  if (!parts) throw new DataKeyError('invalid_key', 'KEY 形态不合法：应为 qzkey_<envId>_<appId>_<32hex>');
  const resolved = await resolveRecord(await findKeyByHash(hashKey(raw)), { envId, now });
  // Once more by the key itself: an edited ledger line must not move a key into another environment.
  if (parts.envId !== envId) {
    const detail = { keyEnvId: parts.envId, currentEnvId: envId };
    throw new DataKeyError('env_mismatch', 'KEY 明文环境段与当前环境不一致', detail);
  }
  return resolved;
}

/** The same for a key that is known by its record alone, as one is that a token stands for. */
export async function resolveRecord(
  record: DataKeyRecord | null,
  { envId = currentEnvId(), now = Date.now() }: Circumstances = {},
): Promise<ResolvedKey> {
  if (!record) throw new DataKeyError('unauthorized_app', 'KEY 不存在或已被替换');
  const { keyId, status, expiresAt, rotateGraceUntil = null, revokedAt = null } = record;
  const refuse = (reason: DataKeyReason, message: string, detail: Record<string, unknown>) => {
    throw new DataKeyError(reason, message, detail);
  };
  if (status === 'revoked') refuse('key_revoked', 'KEY 已被吊销', { keyId, revokedAt });
  if (status === 'rotating' && hasPassed(rotateGraceUntil ?? '', now)) {
    refuse('key_grace_expired', 'KEY 已轮换且双活窗口已过，请使用新 KEY', { keyId, rotateGraceUntil });
  }
  if (status !== 'active' && status !== 'rotating') refuse('key_revoked', `KEY 状态不可用：${status}`, { keyId });
  if (expiresAt && hasPassed(expiresAt, now)) {
    refuse('key_expired', `KEY 已过期（${expiresAt}）`, { keyId, expiresAt });
  }
  if (record.envId !== envId) {
    const detail = { keyId, keyEnvId: record.envId, currentEnvId: envId };
    refuse('env_mismatch', `KEY 属于环境 ${record.envId}，当前环境 ${envId}`, detail);
  }
  const given = await findGrant(record.appId, record.envId);
  const grant = grantInForce(given, now);
  return { keyId, appId: record.appId, envId: record.envId, grant, grantEnded: given !== grant, record };
}
