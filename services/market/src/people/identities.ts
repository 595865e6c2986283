import { Refusal, sameSecret } from '#common';
import type { PublicDev, PublicUser } from '#contracts/market-people';
import { type AdminSession, sentToken } from '#identity';
import * as devs from '../devs.ts';
import type { Settings } from '../settings.ts';
import * as users from '../users.ts';
import { consoleSession } from './console-session.ts';
import { type Asked, devToken, requestUserToken } from './cookies.ts';

export * from './cookies.ts';

/** Who works at the console. */
export interface ConsoleIdentity {
  /** The account's user name; `token` for a program that shows the administrator's token. */
  actor: string;
  role: string;
  accountId: string;
  user: PublicUser | null;
  token: boolean;
}

export interface ReviewerIdentity extends ConsoleIdentity {
  role: 'admin' | 'reviewer';
  canReview: true;
}

/** Who publishes. */
export type Publisher = { actor: 'admin' } | { actor: 'dev'; dev: PublicDev };

/** Who may write to one app; `ownerId` is recorded with what is written. */
export type WriteIdentity = { actor: 'admin'; ownerId: null } | { actor: 'dev'; dev: PublicDev; ownerId: string };

/** Who asks. Nobody is null; each of the `require…` refuses whoever may not, so a route can name it as its `caller`. */
export interface Identities {
  /** An administrator: by the token for programs or signed in at the console. */
  isAdmin(asked: Asked): boolean;
  /** The signed-in account, whatever its rights. */
  accountOf(asked: Asked): Promise<PublicUser | null>;
  consoleIdentity(asked: Asked): Promise<ConsoleIdentity | null>;
  /** Who may see and make reviews: that makes nobody an administrator. */
  reviewerIdentity(asked: Asked): Promise<ReviewerIdentity | null>;
  /** An account alone is none: it has to open a developer session first. */
  whoami(asked: Asked): Promise<Publisher | null>;
  /** Whoever is signed in, refused as `unauthorized` in the route's own words. */
  requireAccount(words: string): (asked: Asked) => Promise<PublicUser>;
  /** The same for whoever publishes. */
  requirePublisher(words: string): (asked: Asked) => Promise<Publisher>;
  /** An administrator; for what programs do. */
  requireToken(asked: Asked): void;
  /** An administrator; for what the console does. */
  adminRequired(asked: Asked): void;
  /**
   * Whoever may write to an app: an administrator, its owner, and any developer while it has none. `conflict` is the
   * reason that somebody else's app is refused with; an upload says that the name is taken.
   */
  requireWrite(
    asked: Asked,
    appId: string,
    options?: { conflict?: 'not_owner' | 'app_id_taken' },
  ): Promise<WriteIdentity>;
  /** The console's sign-in: its cookie holds the account's id. */
  console: AdminSession;
}

/** Whose an app is, is for the apps to say: `ownerOf` gives its developer's id, or null while it has none. */
export function createIdentities(
  settings: Settings,
  ownerOf: (dataRoot: string, appId: string) => Promise<string | null>,
): Identities {
  const { dataRoot, token, admin } = settings;
  const operators = consoleSession(settings);
  const byToken = ({ req }: Asked) => sameSecret(sentToken(req, 'x-market-token'), token);
  const isAdmin = (asked: Asked) => byToken(asked) || operators.who(asked.req) !== null;
  const accountOf = (asked: Asked) => users.authenticate(dataRoot, requestUserToken(asked));

  async function consoleIdentity(asked: Asked): Promise<ConsoleIdentity | null> {
    if (byToken(asked)) return { actor: 'token', role: 'token', accountId: '', user: null, token: true };
    const session = operators.who(asked.req);
    if (!session) return null;
    const user = session.subject
      ? await users.getById(dataRoot, session.subject)
      : ((await users.listUsers(dataRoot)).find(({ username }) => username === admin.user) ?? null);
    return {
      actor: user?.username || admin.user,
      role: user?.role ?? 'admin',
      accountId: user?.id ?? session.subject,
      user,
      token: false,
    };
  }

  async function reviewerIdentity(asked: Asked): Promise<ReviewerIdentity | null> {
    const operator = await consoleIdentity(asked);
    if (operator) return { ...operator, role: 'admin', canReview: true };
    const user = await accountOf(asked);
    if (!user || !['reviewer', 'admin'].includes(user.services.market)) return null;
    const actor = user.username || user.email || user.id;
    return { actor, role: 'reviewer', accountId: user.id, user, token: false, canReview: true };
  }

  async function whoami(asked: Asked): Promise<Publisher | null> {
    if (isAdmin(asked)) return { actor: 'admin' };
    const dev = await devs.authenticate(dataRoot, devToken(asked));
    return dev && { actor: 'dev', dev };
  }

  /** Refuses nobody in the words of whoever asks. */
  const required =
    <Who>(find: (asked: Asked) => Promise<Who | null>) =>
    (words: string) =>
    async (asked: Asked): Promise<Who> => {
      const who = await find(asked);
      if (who) return who;
      throw new Refusal('unauthorized', words);
    };
  const requirePublisher = required(whoami);

  return {
    isAdmin,
    accountOf,
    consoleIdentity,
    reviewerIdentity,
    whoami,
    console: operators,
    requireAccount: required(accountOf),
    requirePublisher,
    requireToken(asked) {
      if (isAdmin(asked)) return;
      if (!token && !admin.pass)
        throw new Refusal('writes_disabled', '本实例未配置 MARKET_TOKEN / 管理员密码，写操作一律拒绝');
      throw new Refusal('unauthorized', '需要管理员令牌（X-Market-Token）或先登录控制台');
    },
    adminRequired(asked) {
      if (!isAdmin(asked)) throw new Refusal('admin_required', '需要管理员身份（控制台登录或 X-Market-Token）');
    },
    async requireWrite(asked, appId, { conflict = 'not_owner' } = {}) {
      const publisher = await requirePublisher(TO_WRITE)(asked);
      if (publisher.actor === 'admin') return { actor: 'admin', ownerId: null };
      if (!settings.devUpload)
        throw new Refusal('dev_upload_disabled', '本实例关闭了开发者自助上传（MARKET_DEV_UPLOAD=0）');
      const { dev } = publisher;
      const owner = await ownerOf(dataRoot, appId);
      if (owner && owner !== dev.id) throw notYours(appId, conflict);
      return { actor: 'dev', dev, ownerId: dev.id };
    },
  };
}

/** What whoever wants to change an app reads first. */
export const TO_WRITE = '需要管理员令牌（X-Market-Token）或开发者登录（/market/dev/）';

function notYours(appId: string, conflict: 'not_owner' | 'app_id_taken'): Refusal {
  if (conflict === 'not_owner') return new Refusal(conflict, `应用 ${appId} 属于其他开发者，不能覆盖`);
  const hint = `请换一个（建议加站点/用途后缀，如 ${appId}-east2）`;
  return new Refusal(conflict, `应用 ID ${appId} 已被其他开发者占用，${hint}`);
}
