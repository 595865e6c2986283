import { Refusal } from '#common';
import type { AppGrantSummary, AppKeyRequest, AppKeyState, AppKeySummary, AppKeyWarning } from '#contracts/app-keys';
import { type KeyValidation, validateKey } from '#contracts/data-service';
import type { DataScope } from '#contracts/dataauth';
import { describeScopes, earlierEnd } from '#dataauth';
import { type AppKeyView, hasExpired, listKeys } from '../appkeys.ts';
import type { DataChannel } from './channel.ts';
import { noteRevoked } from './key-issuing.ts';
import { grantSummary } from './request-decisions.ts';

/** How far an app has come to a data key of its own. */
interface KeyStanding {
  status: AppKeyState;
  key: AppKeySummary | null;
  /** Only while the key is approved. */
  grant: AppGrantSummary | null;
  warnings: AppKeyWarning[];
  /** As the data service tells it. */
  revokedAt?: string | null;
}

/** The key that speaks for an app, as the market knows it. */
type Candidate = Pick<AppKeyView, 'keyId' | 'status' | 'expiresAt' | 'dataScopes'>;

/**
 * What the vault, the app's newest request and the data service together say of its key. When the data service can't
 * confirm a key, that is said: it never counts as an approval.
 */
export async function keyStanding(
  dataRoot: string,
  channel: DataChannel,
  appId: string,
  newest: AppKeyRequest | null,
): Promise<KeyStanding> {
  const candidate = candidateFor(dataRoot, appId, newest);
  if (!candidate) return { ...NOTHING, status: askedFor(newest) };
  if (candidate.status === 'revoked') return unconfirmed(candidate, 'revoked');
  if (hasExpired(candidate)) return unconfirmed(candidate, 'expired');
  const standing = await confirmed(channel, appId, candidate, newest?.status === 'approved' ? newest.grant : null);
  const { status, revokedAt } = standing;
  const isOver = status === 'revoked' && (await noteRevoked(dataRoot, candidate.keyId, revokedAt));
  return isOver ? keyStanding(dataRoot, channel, appId, newest) : standing; // an earlier key may speak for the app now
}

const NOTHING = { key: null, grant: null, warnings: [] };

const askedFor = (newest: AppKeyRequest | null) =>
  newest?.status === 'pending' || newest?.status === 'rejected' ? newest.status : 'none';

function candidateFor(dataRoot: string, appId: string, newest: AppKeyRequest | null): Candidate | null {
  const keys = listKeys(dataRoot, { appId, kind: 'app' });
  const kept = keys.find((key) => key.status === 'active' && !hasExpired(key)) ?? keys[0];
  if (kept) return kept;
  if (newest?.status !== 'approved' || !newest.keyId) return null;
  const { keyId, dataScopes, grant } = newest;
  return { keyId, status: 'active', expiresAt: grant?.expiresAt ?? null, dataScopes };
}

/** The warnings for a key that the data service didn't confirm. */
const WARNINGS = {
  data_not_configured: '市场未配置数据服务，无法确认 KEY 状态',
  key_not_found_in_data: '市场 KEY 库与数据服务不一致，暂时无法确认授权状态',
  data_check_failed: '数据服务未确认这把 KEY，暂时无法确认授权状态',
  data_unreachable: '数据服务不可达，暂时无法确认授权状态；这不代表已授权',
};

async function confirmed(
  channel: DataChannel,
  appId: string,
  candidate: Candidate,
  noted: AppGrantSummary | null,
): Promise<KeyStanding> {
  if (!channel.configured) return unconfirmed(candidate, 'unknown', 'data_not_configured');
  try {
    const reply = await channel.ask(validateKey, { keyId: candidate.keyId }, { appId });
    if (reply.ok) return standingOf(reply.data, candidate, noted);
    return unconfirmed(candidate, 'unknown', reply.status === 404 ? 'key_not_found_in_data' : 'data_check_failed');
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return unconfirmed(candidate, 'unknown', 'data_unreachable');
  }
}

function standingOf(found: Partial<KeyValidation>, candidate: Candidate, noted: AppGrantSummary | null): KeyStanding {
  const { checks, key } = found;
  const revoked = checks?.revoked || key?.status === 'revoked';
  const status = revoked ? 'revoked' : checks?.expired ? 'expired' : checks?.active ? 'approved' : 'unknown';
  const end = key?.expiresAt || candidate.expiresAt || null;
  const grant = found.grant ? grantSummary(found.grant, end) : noted;
  const expiresAt = earlierEnd(end, found.grant?.expiresAt ?? null);
  // a later key with a shorter term has ended, and the app's data with it
  if (status === 'approved' && hasExpired({ expiresAt })) return unconfirmed({ ...candidate, expiresAt }, 'expired');
  const shown = status === 'approved' ? 'active' : (key?.status ?? status);
  return {
    status,
    key: { ...summaryOf(candidate, shown, grant), expiresAt },
    grant: status === 'approved' ? grant : null,
    warnings: [],
    revokedAt: key?.revokedAt,
  };
}

function unconfirmed(candidate: Candidate, status: AppKeyState, code?: keyof typeof WARNINGS): KeyStanding {
  const warnings = code ? [{ code, message: WARNINGS[code] }] : [];
  return { status, key: summaryOf(candidate, status, null), grant: null, warnings };
}

function summaryOf(candidate: Candidate, status: string, grant: AppGrantSummary | null): AppKeySummary {
  const dataScopes: DataScope[] = grant?.dataScopes ?? candidate.dataScopes ?? [];
  return {
    keyId: candidate.keyId,
    source: 'app',
    status,
    expiresAt: candidate.expiresAt || null,
    grantId: grant?.grantId ?? null,
    scopeText: grant?.scopeText ?? describeScopes(dataScopes),
    dataScopes,
  };
}
