import { ENV_PASS_TTL_SEC, type EnvPassLevel } from '../envpass.ts';
import type { BackOfficeIdentities } from '../people/back-office.ts';
import type { Asked } from '../people/identities.ts';

/** Whom the page greets, and what it offers. */
interface EnvAuth {
  mode: 'sso';
  env: EnvPassLevel;
  /** The account's id; empty when there is none. */
  sub: string;
  name: string;
  /** How long the access lasts. */
  minutes: number;
}

export type EnvAuthFault = 'pass_invalid' | 'login_required' | 'env_forbidden';

/** Who opens the environment back office. A pass decides before any account. */
export async function envAuthOf(backOffice: BackOfficeIdentities, asked: Asked): Promise<EnvAuth | EnvAuthFault> {
  const { present, payload: pass } = backOffice.envPassIdentity(asked);
  if (pass) {
    const minutes = Math.max(1, Math.ceil((pass.exp * 1000 - Date.now()) / 60_000));
    return { mode: 'sso', env: pass.env, sub: pass.sub, name: await backOffice.envPassName(pass.sub), minutes };
  }
  if (present) return 'pass_invalid';
  const operator = await backOffice.serviceIdentity(asked, 'env');
  if (typeof operator === 'string') return operator === 'login_required' ? operator : 'env_forbidden';
  const { user, actor, level } = operator;
  const name = user?.name || user?.username || user?.email || actor || '管理员';
  return { mode: 'sso', env: level, sub: user?.id ?? '', name, minutes: ENV_PASS_TTL_SEC / 60 };
}

const PAGE_SCRIPT = /<script\b[^>]*\ssrc="\/env\/admin\/assets\/env-admin\.js"[^>]*><\/script>/;

/** Tells the page who has opened it, before its own script runs. */
export function injectEnvAdminAuth(page: string, auth: EnvAuth): string {
  const readonly = auth.env === 'viewer' ? 'window.ENV_RO=true;' : '';
  const told = JSON.stringify(auth).replaceAll('<', '\\u003c'); // a name can't end the element
  const script = `<script>window.ENV_AUTH=${told};${readonly}</script>\n`;
  const own = page.search(PAGE_SCRIPT);
  const at = own < 0 ? page.search(/<\/body\s*>/i) : own;
  return at < 0 ? page + script : page.slice(0, at) + script + page.slice(at);
}
