/*
 * Runs the command-line tools as separate processes in a temporary folder and judges them by
 * output, exit status and the files they leave. The first test is one chain: the keys it makes
 * sign the package, and a market that trusts the public key then receives it, so its steps can't
 * change places. The second goes through wrong calls and checks that they leave the folder
 * untouched.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startMarket } from '#tests/market/market';
import { hasProgram, tempDir } from '#tests/support';
import { toolIn } from './tools.fixture.ts';

const manifest = { appId: 'pump-a', version: '1.0.0', name: '水泵', entry: 'index.html', requestedCapabilities: [] };

function write(folder: string, files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    fs.writeFileSync(path.join(folder, name), text);
  }
}

test('keys are made, an app packed and signed, and the market takes it', async (t) => {
  const folder = tempDir(t);
  const run = toolIn(folder);
  assert.match((await run('market-keygen', '')).stdout, /^已生成密钥对：.*keys\/dev\n.*<dir>\/public\.pem\n/);
  const first = fs.readFileSync(path.join(folder, 'keys/dev/private.pem'), 'utf8');
  // The mask drops the bits for the file type; 0600 lets only the owner read and write.
  assert.equal(fs.statSync(path.join(folder, 'keys/dev/private.pem')).mode & 0o777, 0o600);
  await run('market-keygen', '--out keys/dev');
  const keys = fs.readdirSync(path.join(folder, 'keys/dev'));
  const old = keys.find((name) => /^private\.pem\.\d+$/.test(name));
  // Two new files and the two old ones under their dated names.
  assert.equal(keys.length, 4);
  assert.equal(fs.readFileSync(path.join(folder, 'keys/dev', old!), 'utf8'), first);

  // Traps for the packer: a second manifest deeper down, a capital letter that tests the order,
  // and two folders that must stay out, one of them nested.
  write(folder, {
    'app/manifest.json': JSON.stringify(manifest),
    'app/index.html': '<h1>水泵</h1>',
    'app/Zebra.js': 'z',
    'app/lib/manifest.json': '{}',
    'app/lib/node_modules/a.js': 'a',
    'app/.git/config': 'c',
  });
  // The key lies inside the app, and the output goes there too; neither may end up in the package.
  fs.copyFileSync(path.join(folder, 'keys/dev/private.pem'), path.join(folder, 'app/key.pem'));
  const pack = () => run('market-pack', '--dir app --out app/dist/pump.vapp --key app/key.pem');
  const packed = await pack();
  // The four are the manifest, `index.html`, `lib/manifest.json` and `Zebra.js`.
  assert.match(packed.stdout, /^已打包 pump-a@1\.0\.0 → .*\n {2}条目 4 个 \/ \d+ B \/ sha256 [\da-f]{64}\n {2}已签名/);
  const file = path.join(folder, 'app/dist/pump.vapp');
  const bytes = fs.readFileSync(file);
  const signature = fs.readFileSync(`${file}.sig`, 'utf8');
  // By now the first package and its signature lie in `app/dist`. The same output, hash included,
  // shows that they were skipped and that equal input gives equal bytes.
  assert.equal((await pack()).stdout, packed.stdout);
  assert.ok(fs.readFileSync(file).equals(bytes));

  const listed = hasProgram('unzip') && spawnSync('unzip', ['-Z1', file], { encoding: 'utf8' }).stdout;
  // Manifest first, then by name without regard to case: by plain character codes `Zebra.js` would
  // come before `index.html`.
  if (listed)
    assert.deepEqual(listed.trim().split('\n'), ['manifest.json', 'index.html', 'lib/manifest.json', 'Zebra.js']);
  // A second opinion from a program that shares no code with the tools, where it is installed. It
  // wants the raw signature, so the base64 is decoded first.
  if (hasProgram('openssl')) {
    write(folder, { raw: '' });
    fs.writeFileSync(path.join(folder, 'raw'), Buffer.from(signature, 'base64'));
    const args = '-verify -pubin -inkey keys/dev/public.pem -rawin -in app/dist/pump.vapp -sigfile raw';
    assert.match(
      spawnSync('openssl', ['pkeyutl', ...args.split(' ')], { cwd: folder, encoding: 'utf8' }).stdout,
      /Success/,
    );
  }

  const market = await startMarket(t, { MARKET_TRUST_PUB: path.join(folder, 'keys/dev/public.pem') });
  // The slash after the address is there to be removed, and the token comes from the environment
  // unless `more` names one.
  const publish = (more = '') =>
    run('market-publish', `--file app/dist/pump.vapp --url ${market.url}/ ${more}`, { MARKET_TOKEN: 'market-token' });
  const sent = await publish();
  const url = `${market.url}/market/api/v1/artifacts/pump-a/1.0.0`;
  assert.equal(sent.stdout.split('\n')[0], `→ PUT ${url}  (${bytes.length} B，已带签名)`);
  assert.match(sent.stdout, /\n201 Created\n\{.*"trusted": true/s);
  const again = await publish();
  // The same version again is refused with 409, which the tool prints before it ends with 2.
  assert.deepEqual([again.code, /409 Conflict\n.*version_not_increasing/s.test(again.stdout)], [2, true]);
  // Here `--sig` gets the signature itself, not a file; base64 has no spaces, so splitting the
  // arguments leaves it whole.
  assert.equal((await publish(`--force --sig ${signature}`)).code, 0);
  // The option wins over the variable, which still holds the right token.
  assert.equal((await publish('--force --token wrong')).code, 2);
});

test('a tool says what it lacks, and writes nothing then', async (t) => {
  const folder = tempDir(t);
  const { name: _, ...nameless } = manifest;
  write(folder, { 'app/manifest.json': JSON.stringify(nameless), 'bad/manifest.json': '{', 'x.vapp': 'x' });
  // The order of checks shows in the last rows: `x.vapp` is no package, but a missing token is
  // reported first.
  for (const [tool, args, message] of [
    ['market-keygen', '--out', /^用法：/],
    ['market-keygen', '-out keys', /^用法：/],
    ['market-pack', '--dir app', /^用法：/],
    ['market-pack', '--dir app --out new.vapp', /^manifest 缺少必填字段：name$/m],
    ['market-pack', '--dir bad --out new.vapp', /^读不到合法 manifest\.json（.*bad\/manifest\.json）：/],
    ['market-publish', '', /^用法：/],
    ['market-publish', '--file x.vapp', /^缺少令牌：--token 或环境变量 MARKET_TOKEN$/m],
    ['market-publish', '--file x.vapp --token t', /^不是合法的 \.vapp：zip_too_small$/m],
  ] as const) {
    // The child gets only PATH, so a `MARKET_TOKEN` in the developer's own shell can't hide the
    // missing one.
    const { code, stdout, stderr } = await toolIn(folder)(tool, args);
    assert.deepEqual([code, stdout], [1, ''], `${tool} ${args}`);
    assert.match(stderr, message);
  }
  const help = await toolIn(folder)('market-keygen', '--help');
  assert.deepEqual([help.code, help.stdout], [0, '用法：market-keygen [--out <目录>]\n']);
  // The same three names as at the start: no keys, no package.
  assert.deepEqual(fs.readdirSync(folder).sort(), ['app', 'bad', 'x.vapp']);
});
