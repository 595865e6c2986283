/*
 * Records an approved data key in an app's folder and leaves the disk alone in all other cases.
 * The status is asked anew for each call; an unknown one is thrown as a refusal, while other
 * obstacles come back as a reason. The write goes through `inTurn`, and the app's stored tokens
 * are dropped after it.
 */
import fs from 'node:fs';
import path from 'node:path';
import { describeError, isRecord, Refusal, recordsIn, replaceJson, sha256 } from '#common';
import type { DataKeyStatus, WriteBack } from '#contracts/app-keys';
import { MarketRefusal } from '../../market/refusal.ts';
import { appNamed, inTurn, type WorkspaceApp } from '../folders.ts';
import { manifestStore } from '../identity.ts';
import { dataKeyStatus } from './key-status.ts';
import { invalidateAppTokens } from './tokens.ts';

/**
 * `k_` and then 8 to 40 lowercase letters or digits: 'k_own00001' passes, 'k_Short' fails for its
 * capital and its five characters.
 */
const KEY_ID_RE = /^k_[a-z0-9]{8,40}$/;

/** Puts an approved key's id into `app.json`, so that the app reads under it from now on. */
export async function writeKeyBack(name: string): Promise<WriteBack> {
  const found = await dataKeyStatus(appNamed(name));
  const { status, key, localKeyId, request, warnings } = found;
  const keyId = key?.keyId || null;
  if (status === 'unknown') {
    const { code = 'status_unknown', message = '无法确认授权状态，未写入' } = warnings[0] ?? {};
    throw new MarketRefusal(503, code, message);
  }
  if (status !== 'approved' || !keyId) return { written: false, reason: status || 'not_approved', status, keyId };
  if (!KEY_ID_RE.test(keyId)) return { written: false, reason: 'bad_key_id', status, keyId };
  // A repeated call ends here, so it makes no further backup.
  if (keyId === localKeyId) return { written: false, reason: 'already', status, keyId, request };
  await inTurn(appNamed(name), () => write(name, keyId, found));
  return { written: true, status, keyId, request };
}

function write(name: string, keyId: string, found: DataKeyStatus): void {
  // Outside the `try`, so that a vanished app keeps its own error and isn't reported as
  // 'write_failed'.
  const app = appNamed(name); // it may have been deleted while the market was thinking
  try {
    writeFiles(app, keyId, found);
  } catch (error) {
    throw new Refusal('write_failed', `写入 app.json 失败：${describeError(error)}`);
  }
  invalidateAppTokens(app.name);
}

/** `app.json` comes last: once it names the key, nobody writes the rest any more. */
function writeFiles(app: WorkspaceApp, keyId: string, { appId, key, grant, request }: DataKeyStatus): void {
  const manifest = path.join(app.folder, 'app.json');
  // The backup is taken before anything is written, under a name with the time in it, so it holds
  // the manifest without the new key. An app without `app.json` has nothing to copy.
  if (fs.existsSync(manifest)) fs.copyFileSync(manifest, `${manifest}.bak-${Date.now()}`);
  const approval = {
    schema: 'data-grant-approved/1',
    appId,
    keyId,
    grantId: grant?.grantId ?? key?.grantId ?? null,
    scopeDigest: scopeDigest(request?.dataScopes ?? key?.dataScopes ?? grant?.dataScopes ?? []),
    approvedBy: request?.decidedBy ?? null,
    approvedAt: request?.decidedAt ?? new Date().toISOString(),
    requestId: request?.id ?? null,
  };
  replaceJson(path.join(app.folder, 'grant.approved.json'), approval, { check: isRecord, hideRemains: true });
  manifestStore(app).changeNow((fields) => {
    fields.dataKeyId = keyId;
  });
}

/** The same for the same scopes, in whatever order they are listed. */
export function scopeDigest(scopes: unknown): string {
  // Defaults are filled in and fields put in a fixed order before hashing: `{ system: 'PSD' }`
  // counts as deviceType '*', access 'read' and no domains. A change to either gives other digests
  // for the same scopes.
  const entries = recordsIn(scopes).map(({ system, deviceType, access, dataDomains }) =>
    JSON.stringify({
      system: system || '*',
      deviceType: deviceType || '*',
      access: access || 'read',
      dataDomains: Array.isArray(dataDomains) ? dataDomains.toSorted() : [],
    }),
  );
  return sha256(`[${entries.sort().join()}]`).slice(0, 32);
}
