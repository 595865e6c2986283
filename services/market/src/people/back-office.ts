import { Refusal } from '#common';
import type { PublicUser, ServiceKey } from '#contracts/market-people';
import { parseCookies } from '#identity';
import { ENV_PASS_COOKIE, type EnvPass, verifyEnvPass } from '../envpass.ts';
import type { Settings } from '../settings.ts';
import * as users from '../users.ts';
import type { Asked, Identities } from './identities.ts';

/** The services behind the market that have a back office. */
type BackOffice = Exclude<ServiceKey, 'market'>;

/** Somebody who may work in one of the back offices. */
export interface Operator {
  /** `user:<id>`, or what the console calls an administrator. */
  actor: string;
  role: string;
  /** None for a program that shows the administrator's token. */
  user: PublicUser | null;
  /** An administrator of the market, whatever the account's rights. */
  admin: boolean;
  level: 'viewer' | 'admin';
}

type OperatorFault = 'login_required' | `${BackOffice}_forbidden`;

interface DataApprover extends Operator {
  name: string;
  roleLabel: string;
}

interface EnvPassReading {
  present: boolean;
  valid: boolean;
  /** Why it isn't valid. */
  reason: string;
  payload?: EnvPass;
}

export interface BackOfficeIdentities {
  /** Who asks, or why nobody who may. */
  serviceIdentity(asked: Asked, right: BackOffice): Promise<Operator | OperatorFault>;
  /** Refuses whoever may not decide about data; for a route's `caller`. */
  requireDataApprover(asked: Asked): Promise<DataApprover>;
  envPassIdentity(asked: Asked): EnvPassReading;
  isAdminOrEnvPass(asked: Asked): boolean;
  /** What to call the holder of a pass. */
  envPassName(subject: string): Promise<string>;
}

export function createBackOfficeIdentities(settings: Settings, identities: Identities): BackOfficeIdentities {
  const { dataRoot, admin } = settings;

  async function serviceIdentity(asked: Asked, right: BackOffice): Promise<Operator | OperatorFault> {
    if (identities.isAdmin(asked)) {
      const operator = await identities.consoleIdentity(asked);
      const { actor, role, user } = operator ?? { actor: 'admin', role: 'admin', user: null };
      return { actor, role, user, admin: true, level: 'admin' };
    }
    const user = await identities.accountOf(asked);
    if (!user) return 'login_required';
    const level = levelOf(user, right);
    return level ? { actor: `user:${user.id}`, role: user.role, user, admin: false, level } : `${right}_forbidden`;
  }

  function envPassIdentity({ req }: Asked): EnvPassReading {
    const token = parseCookies(req).get(ENV_PASS_COOKIE) ?? '';
    if (!token) return { present: false, valid: false, reason: 'missing' };
    const read = verifyEnvPass(token);
    return read.ok
      ? { present: true, valid: true, reason: '', payload: read.payload }
      : { present: true, valid: false, reason: read.reason };
  }

  return {
    serviceIdentity,
    envPassIdentity,
    async requireDataApprover(asked) {
      const operator = await serviceIdentity(asked, 'data');
      if (operator === 'login_required') throw new Refusal(operator, '请先登录数据资产审批工作台（/data/admin/login）');
      if (typeof operator === 'string') throw new Refusal(operator, '没有数据资产审批权限，请联系管理员分配');
      return { ...operator, name: approverName(operator), roleLabel: approverRoleLabel(operator) };
    },
    isAdminOrEnvPass: (asked) => identities.isAdmin(asked) || envPassIdentity(asked).payload?.env === 'admin',
    async envPassName(subject) {
      const id = subject.trim();
      const user = id ? await users.getById(dataRoot, id).catch(() => null) : null;
      if (user) return nameOf(user);
      return !id || id === 'token' || id === admin.user ? '管理员' : id;
    },
  };
}

/** Operations and administration see environments and data without a right of their own; releases they don't. */
function levelOf({ services, role }: PublicUser, right: BackOffice): Operator['level'] | null {
  if (services[right] !== 'none') return services[right];
  if (role === 'user' || right === 'release') return null;
  return right === 'env' ? 'admin' : 'viewer';
}

const nameOf = ({ name, username, email }: PublicUser) => name || username || email;

function approverName({ user, admin }: Operator): string {
  return user ? nameOf(user) : admin ? '管理员' : '';
}

function approverRoleLabel({ user, admin, role, level }: Operator): string {
  if (role === 'ops') return '运维';
  if (admin || user?.builtin || role === 'admin') return '管理员';
  return level === 'admin' ? '数据管理员' : '数据查看';
}
