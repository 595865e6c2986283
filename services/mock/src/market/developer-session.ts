import fs from 'node:fs';
import path from 'node:path';
import { isRecord, readJson, replaceFile, textOf, withoutSlash } from '#common';
import * as variables from '../variables.ts';
import { marketBase } from './base.ts';

/**
 * The user's session as a developer at the market. It holds neither a password nor the user's own token, and no page
 * ever sees its cookie.
 */
export interface DevSession {
  /** As one `name=value` text, with the value exactly as the market set it. */
  cookie: string;
  /** The developer's public profile, as the market told it. */
  dev: Record<string, unknown> | null;
  expiresAt: string;
  /** The market that gave it, and the only one that gets it. */
  marketBase: string;
  /** It came with the client's sign-in, without a password, and goes with it. */
  auto?: true;
  at: string;
}

const LIFETIME_MS = 7 * 86_400_000;

const sessionFile = variables.developerSessionFile;

/** Serves where the file can't be written. */
let inMemory: DevSession | null = null;

/** The session that is held, as long as it is good for the market in use. */
export function readDevSession(now = Date.now()): DevSession | null {
  const session = readJson<Partial<DevSession> | null>(sessionFile(), inMemory, isRecord);
  if (!session || !textOf(session.cookie)) return null;
  const { expiresAt = '', marketBase: from = '' } = session;
  const configured = marketBase();
  const foreign = configured && from && withoutSlash(from) !== configured;
  return foreign || Date.parse(expiresAt) <= now ? null : (session as DevSession);
}

/** Keeps what the market answered to a sign-in. `expiresAt` is as it told it. */
export function storeDevSession(
  session: Pick<DevSession, 'cookie' | 'marketBase' | 'auto'> & MarketAnswer,
): DevSession {
  const { cookie, dev, auto } = session;
  const now = Date.now();
  const stored: DevSession = {
    cookie,
    dev: isRecord(dev) ? dev : null,
    expiresAt: normalizeExpiresAt(session.expiresAt) ?? new Date(now + LIFETIME_MS).toISOString(),
    marketBase: session.marketBase,
    ...(auto && { auto }),
    at: new Date(now).toISOString(),
  };
  inMemory = stored;
  try {
    const file = sessionFile();
    fs.mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 });
    replaceFile(file, `${JSON.stringify(stored, null, 2)}\n`, { private: true });
  } catch {
    // It serves this process all the same.
  }
  return stored;
}

interface MarketAnswer {
  dev?: unknown;
  expiresAt?: unknown;
}

/** Forgets the session. With `empty` the file stays and holds nothing. */
export function clearDevSession(how: 'remove' | 'empty' = 'remove'): void {
  inMemory = null;
  try {
    if (how === 'remove') fs.rmSync(sessionFile(), { force: true });
    else if (fs.existsSync(sessionFile())) fs.truncateSync(sessionFile());
  } catch {
    // Whatever it still holds, the market will refuse it.
  }
}

/** Ends a session that came with the client's sign-in, because that one ended. One with a password of its own stays. */
export function dropAutoSession(): void {
  const session = readJson<Partial<DevSession> | null>(sessionFile(), inMemory, isRecord);
  if (session?.auto) clearDevSession();
}

/** The market names the end of a session in milliseconds or as a date; null when it names none. */
export function normalizeExpiresAt(value: unknown): string | null {
  const text = textOf(value);
  const time = /^\d+$/.test(text) ? Number(text) : Date.parse(text);
  return time > 0 && time <= 8.64e15 ? new Date(time).toISOString() : null;
}

/** The developer cookie in a reply, without what else the market says of it. */
export function devCookieOf(headers: Headers): string | null {
  for (const line of headers.getSetCookie()) {
    const found = /qz_dev=[^;]+/.exec(line);
    if (found) return found[0];
  }
  return null;
}
