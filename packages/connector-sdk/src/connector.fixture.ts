/*
 * Builds signed connector packages for tests. `packed` ties the helpers together: it makes a key
 * pair, has `connectorFolder` write a connector into a temporary folder, and runs the real pack
 * tool in a child process. The paths it returns carry the option names of `loadLconn`, so a test
 * can spread them straight into its call.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { generateKeyPair } from '#artifact';
import { codeRoot, runChild } from '#common';
import { tempDir } from '#tests/support';

export const SDK = path.join(codeRoot, 'packages/connector-sdk');

export const exampleManifest = JSON.parse(
  fs.readFileSync(path.join(SDK, 'examples/rest-connector/manifest.json'), 'utf8'),
);

/** The driver as the guide shows it. */
export const guideDriver = /```js\n(.*?)```/s.exec(fs.readFileSync(path.join(SDK, 'README.md'), 'utf8'))![1]!;

export async function tool(name: 'pack' | 'verify', ...args: string[]) {
  const { code, stdout, stderr } = await runChild(process.execPath, [path.join(SDK, 'bin', `${name}.ts`), ...args]);
  // Empty output still gives one line, `['']`, because splitting an empty string does.
  return { code, out: stdout.trimEnd().split('\n'), error: stderr.trim() };
}

export function write(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    fs.writeFileSync(path.join(folder, name), text);
  }
}

export function connectorFolder(t: TestContext, files: Record<string, string> = {}): string {
  const folder = tempDir(t);
  // Spread last, a test's own `manifest.json` replaces the example one.
  write(folder, { 'manifest.json': JSON.stringify(exampleManifest), ...files });
  return folder;
}

/** Packs and signs a connector as its author does. */
export async function packed(t: TestContext, files: Record<string, string>) {
  const home = tempDir(t);
  const { privatePem, publicPem } = generateKeyPair();
  write(home, { 'private.pem': privatePem, 'public.pem': publicPem });
  const [file, key, trustKey] = ['bas.lconn', 'private.pem', 'public.pem'].map((name) => path.join(home, name)) as [
    string,
    string,
    string,
  ];
  // The connector gets a second temporary folder, so the private key in `home` stays out of the
  // package.
  const { code, error } = await tool('pack', '--dir', connectorFolder(t, files), '--out', file, '--key', key);
  assert.equal(code, 0, error);
  return { file, trustKey, cacheRoot: path.join(home, 'cache') };
}
