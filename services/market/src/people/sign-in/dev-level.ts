/*
 * Judges from an account's public form whether it may publish, and turns a no into a dev_forbidden
 * refusal.
 */
import { Refusal } from '#common';
import type { PublicUser } from '#contracts/market-people';

/** Whether an account may publish apps. */
export function isDevAllowed({ builtin, role, services }: PublicUser): boolean {
  // Any role but user passes, even when services.market is none.
  return builtin || role !== 'user' || ['developer', 'admin'].includes(services.market);
}

export function requireDevLevel(user: PublicUser): void {
  if (isDevAllowed(user)) return;
  const where = '请联系管理员在应用市场控制台「使用者与授权」里分配开发者权限（应用市场 → 开发者）';
  throw new Refusal('dev_forbidden', `账号已通过，但还没有开发者权限，${where}`);
}
