/*
 * Checks the arguments and environment it was started with, then copies one file to the place that
 * BUCKET or DEPLOYED names. A failed assertion ends the process with an error before anything is
 * copied.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';

// Stands for the edge platform's tool: puts an object into the storage, or a website online.
const args = process.argv.slice(2);
const { BUCKET, DEPLOYED, CLOUDFLARE_API_TOKEN, CLOUDFLARE_ACCOUNT_ID, RELEASE_TOKEN } = process.env;
assert.deepEqual([CLOUDFLARE_ACCOUNT_ID, RELEASE_TOKEN], ['account', undefined]);
if (args[0] === 'r2') {
  const [, , , object, , file, ...more] = args as string[];
  assert.deepEqual([...args.slice(0, 3), ...more, CLOUDFLARE_API_TOKEN], ['r2', 'object', 'put', '--remote', 'r2']);
  // The leading name is cut off: davudov-release/a/b.exe lands at a/b.exe below BUCKET.
  const target = path.join(BUCKET!, object!.replace(/^davudov-release\//, ''));
  fs.mkdirSync(path.dirname(target), { recursive: true });
  fs.copyFileSync(file!, target);
} else {
  const [, , dist, ...more] = args as string[];
  assert.deepEqual([...more, CLOUDFLARE_API_TOKEN], ['--project-name', 'davudov-site', '--branch', 'main', 'pages']);
  fs.copyFileSync(path.join(dist!, 'client.json'), DEPLOYED!);
}
