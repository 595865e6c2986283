import { isAbsent, Refusal } from '#common';
import { ENV_TYPES, type EnvType } from '#contracts/environments';

/** The type that a person names; null for none. It is never worked out from anything else. */
export function parseEnvType(raw: unknown): EnvType | null {
  const name = isAbsent(raw) ? '' : String(raw).trim().toLowerCase();
  if (!name) return null;
  const type = ENV_TYPES.find((known) => known === name);
  if (!type) throw new Refusal('bad_env_type', `envType 只能是 ${ENV_TYPES.join('/')}，收到：${raw}`);
  return type;
}

/** People rely on production environments, so nobody makes one by accident. */
export function confirmProd(type: EnvType | null, confirmed: unknown, act: '创建生产环境' | '标记为生产环境'): void {
  if (type === 'prod' && confirmed !== true) {
    throw new Refusal('prod_confirm_required', `${act}必须二次确认（confirmProd: true）`);
  }
}
