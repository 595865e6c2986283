import type { EnvScopeRole, MyEnvsView } from '#contracts/market-environments';
import * as devs from '../../devs.ts';
import type { BackOfficeIdentities } from '../../people/back-office.ts';
import { type Asked, devToken, type Identities } from '../../people/identities.ts';

/** Who asks about environments, and what of them is theirs. */
export interface EnvScopeIdentity extends Pick<MyEnvsView, 'role' | 'scope' | 'canWrite' | 'prodAllowed' | 'actor'> {
  /** Of those who see their own alone. */
  devId: string | null;
}

const RIGHTS: Record<EnvScopeRole, Pick<EnvScopeIdentity, 'scope' | 'canWrite' | 'prodAllowed'>> = {
  admin: { scope: 'all', canWrite: true, prodAllowed: true },
  envadmin: { scope: 'all', canWrite: true, prodAllowed: true },
  envviewer: { scope: 'all', canWrite: false, prodAllowed: false },
  dev: { scope: 'own', canWrite: true, prodAllowed: false },
};

/** `wantsAll`: somebody who is a developer too asks as the one who looks after all environments. */
export type FindEnvScopeIdentity = (asked: Asked, wantsAll: boolean) => Promise<EnvScopeIdentity | null>;

export function envScopeIdentities(
  dataRoot: string,
  identities: Identities,
  backOffice: BackOfficeIdentities,
): FindEnvScopeIdentity {
  const as = (role: EnvScopeRole, actor: string, devId: string | null = null): EnvScopeIdentity => ({
    role,
    ...RIGHTS[role],
    actor,
    devId,
  });

  async function developer(asked: Asked) {
    const dev = await devs.authenticate(dataRoot, devToken(asked));
    return dev && as('dev', `dev:${dev.id}`, dev.id);
  }

  /** The right alone counts, not the account's role. */
  async function account(asked: Asked) {
    const user = await identities.accountOf(asked);
    if (!user || user.services.env === 'none') return null;
    return as(user.services.env === 'admin' ? 'envadmin' : 'envviewer', `user:${user.id}`);
  }

  return async (asked, wantsAll) => {
    if (backOffice.isAdminOrEnvPass(asked)) {
      const operator = await identities.consoleIdentity(asked);
      return as('admin', operator?.actor || 'admin');
    }
    const [first, second] = wantsAll ? [account, developer] : [developer, account];
    return (await first(asked)) ?? (await second(asked));
  };
}
