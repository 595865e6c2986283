import { newId, Refusal } from '#common';
import type { PublicUser } from '#contracts/market-people';

/** What a code is exchanged for: the very session that asked for it. */
interface CodeHolder {
  token: string;
  user: PublicUser;
}

/** Codes that carry a browser's sign-in over to the desktop client. Each is good once, and for a short time. */
export interface SignInCodes {
  issue(holder: CodeHolder): { code: string; expiresIn: number };
  redeem(code: string): CodeHolder;
}

const LIFE_SECONDS = 120;

export function signInCodes(now = Date.now): SignInCodes {
  const codes = new Map<string, CodeHolder & { expiresAt: number }>();
  return {
    issue(holder) {
      for (const [old, { expiresAt }] of codes) if (expiresAt < now()) codes.delete(old);
      const code = newId('', 18);
      codes.set(code, { ...holder, expiresAt: now() + LIFE_SECONDS * 1000 });
      return { code, expiresIn: LIFE_SECONDS };
    },
    redeem(code) {
      const found = codes.get(code);
      codes.delete(code);
      if (!found) throw new Refusal('invalid_code', '登录码无效或已使用');
      const { expiresAt, ...holder } = found;
      if (expiresAt < now()) throw new Refusal('expired_code', '登录码已过期，请重新登录');
      return holder;
    },
  };
}
