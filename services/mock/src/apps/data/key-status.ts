/*
 * Joins the market's answer about an app's data key with what is known locally, and settles on one
 * status with its warnings. The app's identity goes out with the question, and the local facts are
 * gathered in `known`, which each return carries, so a caller gets them even without a usable
 * answer. A usable answer is brought into a fixed shape field by field and then passes through
 * `completed`, which compares the market's key with the manifest's and the project's.
 */
import { isRecord, textOf } from '#common';
import { type AppKeySummary, appKeyStanding, type DataKeyStatus } from '#contracts/app-keys';
import { servicesConfig } from '#profile';
import { marketBase } from '../../market/base.ts';
import type { WorkspaceApp } from '../folders.ts';
import { identityOf, readManifest } from '../identity.ts';
import { askForKeys, warningOf } from './key-market.ts';

/** How an app stands with its data key. The market is asked anew each time; without its word nothing counts as approved. */
export async function dataKeyStatus(app: WorkspaceApp): Promise<DataKeyStatus> {
  const { appId } = identityOf(app);
  const reply = await askForKeys(appKeyStanding, { appId }, null);
  const { environmentId, systemKeyId } = servicesConfig();
  const localKeyId = textOf(readManifest(app)?.dataKeyId) || null;
  const known = {
    appId,
    envId: environmentId,
    localKeyId,
    centerBase: marketBase(),
    written: false,
    checkedAt: new Date().toISOString(),
  };
  // The HTTP status and the body's own `ok` must both be good. A 200 whose body lacks `ok: true`
  // ends here as 'unknown' too.
  if (reply.status !== 200 || reply.json?.ok !== true) {
    return { ...known, status: 'unknown', key: null, request: null, requests: [], warnings: [warningOf(reply)] };
  }
  const { status, key, grant, request, requests, warnings } = reply.json;
  const told: DataKeyStatus = {
    ...known,
    status: textOf(status) ? status : 'none',
    key: isRecord(key) ? (key as unknown as AppKeySummary) : null,
    grant: grant ?? null,
    request: request ?? null,
    requests: Array.isArray(requests) ? requests : [],
    warnings: Array.isArray(warnings) ? [...warnings] : [],
  };
  return completed(told, systemKeyId);
}

/** Adds what only the client knows: which key `app.json` names, and which one the project has for everybody. */
function completed(told: DataKeyStatus, systemKeyId: string): DataKeyStatus {
  const { status, key, localKeyId, warnings } = told;
  // Only these three statuses, and only without a key, give way to local facts. A 'revoked'
  // without a key stays 'revoked' and is not covered up by the system key.
  if (!key && ['none', 'pending', 'rejected'].includes(status)) {
    // New apps begin with the project's key in their manifest; that makes it no key of their own.
    if (localKeyId && localKeyId !== systemKeyId) {
      warnings.push({
        code: 'local_key_unverified',
        message: '应用中心未确认清单里的 keyId，暂时无法确认授权状态。',
      });
      return { ...told, status: 'unknown', key: { ...UNCONFIRMED, keyId: localKeyId } };
    }
    if (systemKeyId) {
      const hint = '范围可能覆盖整个工程，建议申请独立 KEY。';
      warnings.push({
        code: 'inherited_system_key',
        message: `当前没有独立应用 KEY，运行时回退使用工程系统 KEY；${hint}`,
      });
      return { ...told, status: 'inherited', key: { ...SHARED, keyId: systemKeyId } };
    }
  }
  // Without a key from the market this is false, even if the manifest names one.
  const written = key !== null && key.keyId === localKeyId;
  if (status === 'approved' && key?.keyId && !written) {
    warnings.push({ code: 'not_written', message: 'keyId 已批准，尚未写入 app.json。' });
  }
  return { ...told, written };
}

const UNCONFIRMED: Omit<AppKeySummary, 'keyId'> = {
  source: 'app',
  status: 'unknown',
  expiresAt: null,
  grantId: null,
  scopeText: '',
  dataScopes: [],
};

const SHARED: Omit<AppKeySummary, 'keyId'> = {
  source: 'system',
  status: 'active',
  expiresAt: null,
  grantId: null,
  scopeText: '*/* [*] read',
  dataScopes: [{ system: '*', deviceType: '*', dataDomains: ['*'], access: 'read' }],
};
