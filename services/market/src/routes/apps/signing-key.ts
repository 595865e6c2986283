/*
 * Tells clients the public key that belongs to the market's signatures, or why it can't sign at
 * present.
 */
import { Refusal } from '#common';
import { answer, type RouteSpec, route } from '#server';
import type { Parts } from '../../parts.ts';

/** The key by which clients know what the market itself has signed. */
export function signingKeyRoutes({ signing }: Parts): RouteSpec[] {
  return [
    route('GET', '/market/api/v1/signing-key', { statuses: { sign_not_configured: 503 } }, () => {
      // Without a key the call fails with 503 instead of answering with empty fields, which a
      // client could take for a key.
      if (!signing.signKey) {
        const why = '未配置 MARKET_SIGN_KEY，或其公钥不在信任根内';
        // An empty signDisabledReason gives way to no_sign_key, so the detail has a reason in
        // either case.
        const detail = { signing: false, reason: signing.signDisabledReason || 'no_sign_key' };
        throw new Refusal('sign_not_configured', `本实例当前不能代签（${why}）；详情见市场启动日志`, detail);
      }
      const data = {
        alg: 'ed25519',
        fingerprint: signing.signPubFingerprint,
        publicPem: signing.signPubPem,
        trustRoots: signing.trustPubKeys.length,
        at: new Date().toISOString(),
      };
      // With no-cache a stored answer has to be checked again before use, so a changed key gets
      // noticed.
      return answer({ headers: { 'cache-control': 'no-cache' }, data });
    }),
  ];
}
