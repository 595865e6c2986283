import { createPrivateKey } from 'node:crypto';
import { buildZip, generateKeyPair, sha256Hex, signBytes, type ZipEntry } from '#artifact';
import type { CatalogueEntry, PluginIndex } from '#contracts/plugins';
import type { Upstream } from './upstream.ts';

/** Publishes plugins as a deployment does, with a key that lives as long as the test. */
export interface Publisher {
  /** For `PLUGIN_TRUST_PUB`. */
  trustKey: string;
  sign(bytes: Uint8Array): string;
  /** A plugin package; `files` come beside the manifest or in place of it. */
  pack(id: string, version: string, files?: Record<string, string | Uint8Array>): Buffer;
  /** Puts a package on the download server and gives its line for the catalogue. */
  offer(server: Upstream, id: string, version: string): CatalogueEntry;
  /** Puts the signed catalogue on the download server. */
  publish(server: Upstream, plugins: CatalogueEntry[]): void;
}

export function createPublisher(): Publisher {
  const { publicPem, privatePem } = generateKeyPair();
  const key = createPrivateKey(privatePem);
  const sign = (bytes: Uint8Array) => signBytes(key, bytes);
  const pack: Publisher['pack'] = (id, version, files = {}) => {
    const manifest = JSON.stringify({ id, version, kind: 'persona', title: `插件 ${id}` });
    const entries = Object.entries({ 'manifest.json': manifest, ...files });
    return buildZip(entries.map(([name, data]): ZipEntry => ({ name, data: Buffer.from(data as string) })));
  };
  const put = (server: Upstream, name: string, bytes: Buffer) => {
    server.replies[`GET /${name}`] = { body: bytes };
    server.replies[`GET /${name}.sig`] = { body: `${sign(bytes)}\n` };
  };
  return {
    trustKey: publicPem,
    sign,
    pack,
    offer(server, id, version) {
      const bytes = pack(id, version);
      const name = `${id}-${version}.vplugin`;
      put(server, name, bytes);
      return { id, version, url: `${server.url}/${name}`, sha256: sha256Hex(bytes).toUpperCase(), size: bytes.length };
    },
    publish(server, plugins) {
      const index: PluginIndex = { updatedAt: '2027-03-01', plugins };
      put(server, 'index.json', Buffer.from(JSON.stringify(index)));
    },
  };
}
