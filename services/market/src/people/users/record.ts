import { asRecord, cutPoints, textOf } from '#common';
import {
  type MarketRole,
  type PersonStatus,
  type PublicUser,
  ROLES,
  SERVICE_KEYS,
  SERVICE_VALUES,
  type ServiceRights,
} from '#contracts/market-people';

/** An account as it is kept. */
export interface User extends Omit<PublicUser, 'decidedBy' | 'decidedAt' | 'rejectReason'> {
  salt: string;
  hash: string;
  decidedBy?: string;
  decidedAt?: string;
  rejectReason?: string;
  /** Who refused the registration. */
  reviewedBy?: string;
}

export const ALL_RIGHTS: ServiceRights = { market: 'admin', env: 'admin', data: 'admin', release: 'admin' };

/** Brings an older record into today's form; the file has it after the next change. */
export function normalizeUser(stored: Partial<User>): User {
  const role = ROLES.includes(stored.role as MarketRole) ? stored.role! : 'user';
  const builtinName = stored.role === 'ops' ? 'ops' : 'admin';
  const user = {
    ...stored,
    email: textOf(stored.email),
    username: stored.username || (stored.builtin ? builtinName : usernameFrom(stored.email)),
    role,
    builtin: stored.builtin ?? false,
    status: stored.status || 'pending',
    appIds: Array.isArray(stored.appIds) ? stored.appIds : [],
    requestedDeveloper: stored.requestedDeveloper ?? false,
    services: stored.builtin ? { ...ALL_RIGHTS } : rightsFrom(stored.services),
  } as User;
  user.approvals = approvalsOf(stored, user.status);
  const approvedAt = user.approvals.opsAt || user.approvals.adminAt;
  if (user.status === 'pending' && approvedAt) approve(user, approvedAt);
  return user;
}

/** Once both the operators and the administrators had to approve; their two stamps are still shown. */
function approvalsOf({ approvals, approvedAt, createdAt }: Partial<User>, status: PersonStatus): User['approvals'] {
  const stamps = asRecord(approvals);
  const usual = status === 'active' ? approvedAt || createdAt || null : null;
  const stamp = (name: string) => (name in stamps ? textOf(stamps[name]) || null : usual);
  return { opsAt: stamp('opsAt'), adminAt: stamp('adminAt') };
}

/** Opens the account, and fills the stamps that are still empty. */
export function approve(user: User, at: string): void {
  const { opsAt, adminAt } = user.approvals;
  user.approvals = { opsAt: opsAt || at, adminAt: adminAt || at };
  user.status = 'active';
  user.approvedAt ||= at;
}

export function usernameFrom(email: unknown): string {
  return cutPoints(textOf(email).split('@')[0]!.trim().toLowerCase(), 40);
}

/** All four rights; what isn't known is none. */
export function rightsFrom(stored: unknown): ServiceRights {
  const given = asRecord(stored);
  const right = (key: (typeof SERVICE_KEYS)[number]) =>
    (SERVICE_VALUES[key] as readonly unknown[]).includes(given[key]) ? given[key] : 'none';
  return Object.fromEntries(SERVICE_KEYS.map((key) => [key, right(key)])) as ServiceRights;
}

/** The only form in which an account leaves the market. */
export function publicUser(user: User): PublicUser {
  return {
    id: user.id,
    username: user.username,
    email: user.email,
    phone: user.phone || '',
    name: user.name || '',
    status: user.status,
    builtin: user.builtin,
    role: user.role,
    services: user.services,
    approvals: user.approvals,
    decidedBy: user.decidedBy || null,
    decidedAt: user.decidedAt || null,
    rejectReason: user.rejectReason || null,
    requestedDeveloper: user.requestedDeveloper === true,
    appIds: user.appIds,
    createdAt: user.createdAt,
    approvedAt: user.approvedAt || null,
    lastLoginAt: user.lastLoginAt || null,
  };
}
