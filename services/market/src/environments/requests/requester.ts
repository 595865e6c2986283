/*
 * Works out who is asking and what they may do with requests for environments. The identities are
 * tried in a fixed order, administrator, pass, account, developer, and the first that fits
 * decides; null means that none did. The kind and devId found here then settle which stored
 * requests are visible.
 */
import * as devs from '../../devs.ts';
import type { BackOfficeIdentities } from '../../people/back-office.ts';
import { type Asked, devToken, type Identities } from '../../people/identities.ts';
import type { StoredRequest } from './records.ts';

/** Who files requests for environments, or decides about them. */
export interface Requester {
  kind: 'admin' | 'envpass' | 'envuser' | 'dev';
  actor: string;
  name: string;
  /** Of those who see their own requests alone. */
  devId: string | null;
  canWrite: boolean;
  canDecide: boolean;
}

export function requesterOf(dataRoot: string, identities: Identities, backOffice: BackOfficeIdentities) {
  // Operators at the viewer level can neither file nor decide.
  const operator = (kind: Requester['kind'], actor: string, level: 'viewer' | 'admin'): Requester => {
    const mayAct = level === 'admin';
    return { kind, actor, name: actor, devId: null, canWrite: mayAct, canDecide: mayAct };
  };

  return async (asked: Asked): Promise<Requester | null> => {
    if (identities.isAdmin(asked)) {
      const at = await identities.consoleIdentity(asked);
      return operator('admin', at?.actor || 'admin', 'admin');
    }
    // Without a payload the pass counts as none here, and the account is tried next.
    const { payload: pass } = backOffice.envPassIdentity(asked);
    if (pass) return operator('envpass', await backOffice.envPassName(pass.sub), pass.env);
    const account = await backOffice.serviceIdentity(asked, 'env');
    // A string is the reason why no account fits, so the developer's token gets its turn.
    if (typeof account !== 'string') {
      const { user, actor, level } = account;
      return operator('envuser', user?.username || user?.email || actor, level);
    }
    const dev = await devs.authenticate(dataRoot, devToken(asked));
    if (!dev) return null;
    const actor = `dev:${dev.id}`;
    const name = dev.name || dev.email || actor;
    return { kind: 'dev', actor, name, devId: dev.id, canWrite: true, canDecide: false };
  };
}

/** Developers see what they have filed, and what was filed for their apps. */
export function envRequestVisibleTo({ ownerId, requestedBy }: StoredRequest, { kind, devId }: Requester): boolean {
  // Developer 7 sees what has the ownerId 7 or was requested by dev:7; the other kinds see
  // everything, viewers included.
  return kind !== 'dev' || ownerId === devId || requestedBy === `dev:${devId}`;
}
