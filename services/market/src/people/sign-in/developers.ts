import { Refusal, textOf } from '#common';
import type { PublicUser } from '#contracts/market-people';
import * as devs from '../../devs.ts';
import * as users from '../../users.ts';
import { requireDevLevel } from './dev-level.ts';

/**
 * Opens a developer's session by password: the profile's own, which only older ones have, else that of the account. The
 * account is named when it was the one that counted.
 */
export async function signInDeveloper(
  dataRoot: string,
  { email, identifier, username, password }: users.Credentials,
): Promise<devs.DevSignedIn & { user?: PublicUser }> {
  const name = [email, identifier, username].map(textOf).find(Boolean) ?? '';
  return (await byProfile(dataRoot, name, password)) ?? (await byAccount(dataRoot, name, password));
}

async function byProfile(dataRoot: string, email: string, password: unknown): Promise<devs.DevSignedIn | null> {
  if (!(await devs.findByEmail(dataRoot, email))) return null;
  try {
    return await devs.login(dataRoot, { email, password });
  } catch (error) {
    if (error instanceof Refusal && error.reason === 'bad_credentials') return null;
    throw error;
  }
}

async function byAccount(dataRoot: string, identifier: string, password: unknown) {
  const { user } = await users.authenticatePassword(dataRoot, { identifier, password }).catch(explain);
  requireDevLevel(user);
  const { dev, created } = await devs.ensureForUser(dataRoot, user);
  const signedIn = await devs.signIn(dataRoot, dev.id);
  console.log(`[market] 统一账号登录开发者后台 user=${user.id} dev=${dev.id}${created ? '（新建档案）' : ''}`);
  return { ...signedIn, user };
}

/** The same refusals in the words of the developers' page. */
function explain(error: unknown): never {
  const reason = error instanceof Refusal ? error.reason : null;
  if (reason === 'bad_credentials') throw new Refusal(reason, '邮箱或密码不对');
  if (reason === 'user_disabled') throw new Refusal(reason, '账号已停用，请联系管理员');
  if (reason === 'pending_approval') throw new Refusal('user_pending', '账号还在审批中，等 ops/admin 审批通过后再登录');
  throw error;
}
