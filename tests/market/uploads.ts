import { createPrivateKey } from 'node:crypto';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { deflateRawSync } from 'node:zlib';
import { buildZip, generateKeyPair, signBytes } from '#artifact';
import type { ServiceReply } from '../service.ts';
import { tempDir } from '../support.ts';
import { API, startMarket, type TestMarket } from './market.ts';

/** A package as developers pack it; `manifest` is what differs from a sound one. */
export function packed(
  appId: string,
  version: string,
  manifest: object = {},
  files: Record<string, string> = { 'index.html': `<h1>${version}</h1>` },
): Buffer {
  const sound = { appId, version, name: '水泵', entry: 'index.html', requestedCapabilities: [] };
  const entries = { 'manifest.json': JSON.stringify({ ...sound, ...manifest }), ...files };
  return buildZip(Object.entries(entries).map(([name, text]) => ({ name, data: Buffer.from(text) })));
}

/** A package of a few kilobytes with one file, which unpacks to three megabytes and claims to hold `size` bytes. */
export function inflating(name: string, size: number): Buffer {
  const zip = buildZip([{ name, data: deflateRawSync(Buffer.alloc(3 << 20, ' ')) }]);
  const directoryAt = zip.readUInt32LE(zip.length - 6);
  zip.writeUInt16LE(8, directoryAt + 10); // deflated
  zip.writeUInt32LE(size, directoryAt + 24);
  return zip;
}

export interface SigningMarket extends TestMarket {
  /** As the packers of this environment sign. */
  sign(bytes: Buffer): string;
  /** The file that clients verify with. */
  trust: string;
  /** The file with the market's own key, whether it uses it or not. */
  key: string;
  put(place: string, bytes: Buffer | string, headers?: Record<string, string>): Promise<ServiceReply>;
}

/** The real market with a trust root of two keys; with `coSign` it signs by the older of them. */
export async function startSigningMarket(
  t: TestContext,
  { coSign = false, env = {} }: { coSign?: boolean; env?: Record<string, string> } = {},
): Promise<SigningMarket> {
  const folder = tempDir(t);
  const [old, current] = [generateKeyPair(), generateKeyPair()];
  const trust = path.join(folder, 'trust.pem');
  const key = path.join(folder, 'market.pem');
  fs.writeFileSync(trust, old.publicPem + current.publicPem);
  fs.writeFileSync(key, old.privatePem);
  const market = await startMarket(t, { MARKET_TRUST_PUB: trust, ...(coSign && { MARKET_SIGN_KEY: key }), ...env });
  return {
    ...market,
    trust,
    key,
    sign: (bytes) => signBytes(createPrivateKey(current.privatePem), bytes),
    put: (place, bytes, headers) => market.send('PUT', `${API}/artifacts/${place}`, bytes, headers),
  };
}
