import type { IncomingMessage } from 'node:http';
import { newId, Refusal, serial } from '#common';

export interface GuardPolicy {
  /** From this many failures in a row on, each further one locks the address; it is never locked when not given. */
  failures?: number;
  lockMs?: number;
  /** Addresses of the proxies whose word about a client counts. */
  trustedProxies?: string[];
}

/** Makes guessing passwords slow, by the address that guesses. */
export interface SignInGuard {
  /** The address that a request comes from, as far as it can be trusted. */
  addressOf(req: IncomingMessage): string;
  /**
   * Gives what `check` finds out; null, false or nothing counts as a failure. While the address is locked it is not
   * asked at all, and the attempt refused as `too_many_attempts`.
   */
  attempt<T>(req: IncomingMessage, check: () => Promise<T> | T): Promise<T>;
}

/** Many more than guess at one time; whoever has been quiet for longest is forgotten first. */
const MOST_ADDRESSES = 10_000;

export function signInGuard(policy: GuardPolicy = {}): SignInGuard {
  const { failures: most = Number.POSITIVE_INFINITY, lockMs = 60_000, trustedProxies = [] } = policy;
  const id = newId('sign-in-');
  const known = new Map<string, { failures: number; lockedUntil: number }>();
  const addressOf = (req: IncomingMessage) => clientAddress(req, trustedProxies);

  function countFailure(address: string): void {
    const failures = (known.get(address)?.failures ?? 0) + 1;
    known.delete(address); // so that the map stays in the order of the last failure
    known.set(address, { failures, lockedUntil: failures >= most ? Date.now() + lockMs : 0 });
    if (known.size > MOST_ADDRESSES) known.delete(known.keys().next().value!);
  }

  async function guarded<T>(address: string, check: () => Promise<T> | T): Promise<T> {
    if ((known.get(address)?.lockedUntil ?? 0) > Date.now()) {
      throw new Refusal('too_many_attempts', `失败次数过多，请 ${Math.ceil(lockMs / 60_000)} 分钟后再试`);
    }
    const found = await check();
    if (found) known.delete(address);
    else countFailure(address);
    return found;
  }

  return {
    addressOf,
    async attempt(req, check) {
      if (!Number.isFinite(most)) return check();
      const address = addressOf(req);
      // one after another: a hundred guesses at once would all pass before the first one has failed
      return serial(`${id} ${address}`, () => guarded(address, check));
    },
  };
}

/**
 * The peer, or what a trusted proxy says of it: the last address of `X-Forwarded-For` that is no such proxy itself.
 * Anybody can send that header, so that of other peers counts for nothing.
 */
export function clientAddress(req: Pick<IncomingMessage, 'headers' | 'socket'>, trustedProxies: string[]): string {
  const trusted = new Set(trustedProxies.map(plainAddress));
  const peer = plainAddress(req.socket.remoteAddress ?? '');
  const forwarded = String(req.headers['x-forwarded-for'] ?? '')
    .split(',')
    .map(plainAddress)
    .filter(Boolean);
  if (!trusted.has(peer) || forwarded.length === 0) return peer || 'unknown';
  return forwarded.findLast((address) => !trusted.has(address)) ?? forwarded[0]!;
}

/** A server that listens on IPv6 as well sees an IPv4 peer as `::ffff:10.0.0.1`. */
function plainAddress(address: string): string {
  return address.trim().replace(/^::ffff:(?=\d+\.)/i, '');
}
