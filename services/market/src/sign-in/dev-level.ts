/*
 * Decides who may work as a developer: both checks go through `devLevelOf`, where a built-in
 * account or any role but `user` counts as admin, whatever its market right says.
 */
import { Refusal } from '#common';
import type { PublicUser, ServiceRights } from '#contracts/market-people';

/** How far an account may go in the developers' back office. */
export function devLevelOf(user: PublicUser | null): ServiceRights['market'] {
  if (!user) return 'none';
  return user.builtin || user.role !== 'user' ? 'admin' : user.services.market;
}

/**
 * Nobody signed in has level `none`, so null gives false.
 */
export function isDevAllowed(user: PublicUser | null): boolean {
  return ['developer', 'admin'].includes(devLevelOf(user));
}

export function requireDevLevel(user: PublicUser): void {
  if (isDevAllowed(user)) return;
  const where = '请联系管理员在应用市场控制台「使用者与授权」里分配开发者权限（应用市场 → 开发者）';
  throw new Refusal('dev_forbidden', `账号已通过，但还没有开发者权限，${where}`);
}
