import { serial } from '#common';
import type { DataGrant, DataScope, IssuedKey } from '#contracts/dataauth';
import { findGrant, issueKey } from './store.ts';
import { hasPassed } from './validity.ts';
import { currentEnvId, resolveKey } from './verify.ts';

const DEV_ACTOR = 'chat-devkey';
const ROUTE_ACTOR = 'devkey';
/** Who writes grants without an owner's decision: the chat, and the gateway's route for development keys. */
const DEV_ACTORS = [DEV_ACTOR, ROUTE_ACTOR];

const issued = new Map<string, string>();

/** Whether this installation gives keys for trying things out. */
export function devKeysAllowed(): boolean {
  return process.env.DATA_DISABLE_DEVKEY !== '1';
}

/** A key for trying things out on this machine. */
export async function issueDevKey(appId: string): Promise<IssuedKey> {
  const envId = currentEnvId();
  const dataScopes = await devScopes(appId, envId);
  return issueKey({ appId, envId, dataScopes, ttlDays: 7, createdBy: ROUTE_ACTOR });
}

/**
 * The key with which this machine's own chat reaches the capabilities of an app, or null when such keys are switched
 * off. An app that nobody granted anything may read everything; what an owner decided about an app binds this key too.
 */
export function devKeyFor(app?: string | null, { ttlDays = 7 }: { ttlDays?: number } = {}): Promise<string | null> {
  const appId = app || 'demo-app';
  const envId = currentEnvId();
  const id = `${envId}|${appId}`;
  return serial(`devkey ${id}`, async () => {
    if (!devKeysAllowed()) return null;
    const known = issued.get(id);
    if (known && (await isAccepted(known))) return known;
    const grant = await findGrant(appId, envId);
    const dataScopes = await devScopes(appId, envId);
    if (known && !dataScopes && isOver(grant!)) return known; // a new key would end with the grant as well
    const { key } = await issueKey({ appId, envId, dataScopes, ttlDays, createdBy: DEV_ACTOR });
    issued.set(id, key);
    return key;
  });
}

/** Keys expire, and revoking a grant revokes them all; a grant that is given anew wants a new key. */
function isAccepted(key: string): Promise<boolean> {
  return resolveKey(key).then(
    () => true,
    () => false,
  );
}

/** What a development key is issued with. Null where an owner has decided about the app: that grant binds the key. */
export async function devScopes(appId: string, envId: string): Promise<DataScope[] | null> {
  const grant = await findGrant(appId, envId);
  return grant && !isOwn(grant) ? null : [everything()];
}

export function clearDevKeyCache(): void {
  issued.clear();
}

function everything(): DataScope {
  const access = process.env.DATA_DEVKEY_WRITE === '1' ? 'write' : 'read';
  return { system: '*', deviceType: '*', dataDomains: ['*'], access };
}

/** Revoking the wildcard grant is a decision of the owner, and so is any grant of another author. */
function isOwn(grant: DataGrant): boolean {
  return DEV_ACTORS.includes(grant.createdBy) && grant.status === 'active';
}

function isOver({ expiresAt }: DataGrant): boolean {
  return Boolean(expiresAt) && hasPassed(expiresAt!);
}
