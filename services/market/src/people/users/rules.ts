import { isRecord, Refusal, textOf } from '#common';
import { SERVICE_KEYS, SERVICE_VALUES, type ServiceKey, type ServiceRights } from '#contracts/market-people';
import { passwordOf } from '#identity';

const MIN_PASSWORD = 8;
/** No mail system carries a longer address; and anybody may send one, which is kept and takes long to look through. */
const MAX_EMAIL = 254;

export function isValidEmail(value: unknown): boolean {
  const email = textOf(value);
  return email.length <= MAX_EMAIL && /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/.test(email);
}

export const isValidPhone = (value: unknown) => /^1[3-9]\d{9}$/.test(textOf(value));
export const isValidPassword = (value: unknown) => passwordOf(value).length >= MIN_PASSWORD;

/** The rights that somebody wants to give; those not named stay as they are. */
export function validateServices(wanted: unknown): Partial<ServiceRights> {
  const refuse = (message: string) => new Refusal('bad_services', message);
  if (!isRecord(wanted)) throw refuse('services 必须是对象');
  const given = Object.entries(wanted);
  for (const [key, value] of given) {
    if (!SERVICE_KEYS.includes(key as ServiceKey)) throw refuse(`未知服务：${key}`);
    const allowed: readonly unknown[] = SERVICE_VALUES[key as ServiceKey];
    if (!allowed.includes(value)) throw refuse(`${key} 只能是 ${allowed.join(' / ')}`);
  }
  if (given.length === 0) throw refuse('services 不能为空');
  return wanted;
}
