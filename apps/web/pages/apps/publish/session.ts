import { publishSession } from '../../data/apps/publishing.ts';
import { accountStatus } from '../../data/client/accounts.ts';
import { marketRoot } from '../../data/client/services.ts';
import { refreshStatuses } from '../list.ts';
import { changed } from '../state.ts';

/** The account with which the client is signed in. */
export interface ClientAccount {
  /** Empty when nobody is signed in. */
  currentUser: string;
  email: string;
  /** The gateway has said so. */
  known: boolean;
}

/** The developer's session at the market, which the gateway makes from the account by itself. */
interface PublishSession {
  loggedIn: boolean;
  known: boolean;
  auto: boolean;
  /** Why there is none. */
  reason: string;
  message: string;
  marketBase: string;
}

const NOBODY: ClientAccount = { currentUser: '', email: '', known: false };
const NO_SESSION: PublishSession = {
  loggedIn: false,
  known: false,
  auto: false,
  reason: '',
  message: '',
  marketBase: '',
};

export const publisher = { account: NOBODY, session: NO_SESSION, loaded: false };

/** Nobody has set up a market: whatever only the market could tell is not there, and no fault. */
export function marketMissing(): boolean {
  const { known, marketBase } = publisher.session;
  return known && !marketRoot(marketBase);
}

export async function loadAccount(): Promise<void> {
  const { ok, data } = await accountStatus();
  publisher.account =
    ok && data ? { currentUser: data.currentUser ?? '', email: data.email ?? '', known: true } : NOBODY;
}

export async function loadSession(): Promise<void> {
  const { ok, data } = await publishSession();
  const known = ok && typeof data?.loggedIn === 'boolean';
  publisher.session = known ? { ...NO_SESSION, ...data, known } : NO_SESSION;
  changed();
}

/** Both at once, and told together. */
export async function loadPublisher(): Promise<void> {
  await Promise.all([loadAccount(), loadSession()]);
  publisher.loaded = true;
  changed();
}

/** Tries again to become the developer that the account belongs to. */
export async function resyncSession(): Promise<void> {
  await loadAccount();
  await loadSession();
  await refreshStatuses();
}

/** Who publishes, in a line, and whether trying again may help. */
export function accountLine(): { text: string; tone: 'ok' | 'warn' | ''; retry?: string } {
  const { account, session, loaded } = publisher;
  if (!loaded) return { text: '账号：…', tone: '' };
  if (!account.currentUser) return { text: '账号：未登录', tone: '' };
  const who = `账号：${account.currentUser}`;
  if (!session.known || session.reason === 'market_unreachable') {
    return { text: `${who} · 市场不可达`, tone: 'warn', retry: '重试' };
  }
  if (!session.loggedIn) return { text: `${who} · 发布未同步`, tone: 'warn', retry: '重新同步' };
  return { text: `${who} · 开发者${session.auto ? ' · 已同步' : ''}`, tone: 'ok' };
}
