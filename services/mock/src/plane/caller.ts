import type { IncomingMessage } from 'node:http';
import type { CallContext } from '#capability';
import { textOf } from '#common';
import { DataKeyError, resolveKey } from '#dataauth';
import * as variables from '../variables.ts';

/** The app that makes a call, by its key. Its own word counts only where old clients are still let in. */
export async function appContext(
  req: IncomingMessage,
): Promise<Pick<CallContext, 'appId' | 'keyId' | 'auth' | 'dataGrant' | 'dataGrantEnded'>> {
  const key = textOf(req.headers['x-data-api-key']);
  if (key) {
    const { appId, keyId, grant: dataGrant, grantEnded: dataGrantEnded } = await resolveKey(key);
    return { appId, keyId, dataGrant, dataGrantEnded, auth: 'key' };
  }
  const claimed = textOf(req.headers['x-app-id']);
  if (claimed && variables.believesAppIds()) {
    return { appId: claimed, keyId: null, dataGrant: null, auth: 'legacy' };
  }
  const hint = 'x-app-id 自证已废弃（如确需迁移期兼容请设 AUTH_LEGACY_APPID=1）';
  throw new DataKeyError('unauthorized_app', `缺少 X-Data-API-Key；${hint}`);
}

/** How far calls go without an approver. It comes from this process's environment alone, never from a request. */
export function permissionTier(): Pick<CallContext, 'permission' | 'permissionTrusted'> {
  return {
    permission: variables.permission(),
    permissionTrusted: variables.isPermissionTrusted(),
  };
}
