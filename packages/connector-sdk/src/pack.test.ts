/*
 * Runs the pack and verify commands on connector folders made for the purpose and judges them by
 * exit code, printed lines and the files left behind. The first test packs one folder twice, with
 * a key and without, so that equal digests show that nothing the first run wrote got into the
 * second package. The second test changes the signature file step by step, so its checks depend on
 * their order. The last one feeds in what must be refused.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { generateKeyPair, openZip } from '#artifact';
import { runChild } from '#common';
import { hasProgram, tempDir } from '#tests/support';
import { connectorFolder, exampleManifest as example, tool, write } from './connector.fixture.ts';

test('a connector is packed in one order, signed for anybody to check, and without what must stay behind', async (t) => {
  const keys = generateKeyPair();
  const folder = connectorFolder(t, {
    'lib/b.js': '',
    'lib/a.js': '',
    'z.js': '',
    'B.js': '',
    'a.js': '',
    '.env': 'SECRET=1',
    '.git/config': '',
    'node_modules/x/index.js': '',
    'keys/private.pem': keys.privatePem,
    'public.pem': keys.publicPem,
    'bas-0.9.0.lconn': 'an older package',
  });
  const file = path.join(folder, 'out/bas.bin');
  const key = path.join(folder, 'keys/private.pem');
  // The manifest leads although `a.js` sorts before it, and upper case doesn't set names apart:
  // `a.js`, `B.js`, then `lib`. A public key is packed like any other file.
  const names = ['manifest.json', 'a.js', 'B.js', 'lib/a.js', 'lib/b.js', 'public.pem', 'z.js'];
  const first = await tool('pack', '--dir', folder, '--out', file, '--key', key);
  assert.equal(first.code, 0, first.error);
  assert.deepEqual(openZip(fs.readFileSync(file)).names, names);
  const digest = /sha256 (\w+)/.exec(first.out[1]!)![1];
  assert.deepEqual(first.out.slice(2), [
    `  已签名（Ed25519）→ ${file}.sig`,
    '  上架：X-Market-Kind: connector + X-Market-Signature: <该文件内容>',
  ]);

  // Another program confirms the signature: the `.sig` file is base64 text while openssl takes the
  // raw bytes, hence the decoded copy.
  if (hasProgram('openssl')) {
    const raw = path.join(folder, 'signature');
    fs.writeFileSync(raw, Buffer.from(fs.readFileSync(`${file}.sig`, 'utf8'), 'base64'));
    const pub = path.join(folder, 'public.pem');
    const checked = ['-verify', '-pubin', '-inkey', pub, '-rawin', '-in', file, '-sigfile', raw];
    assert.equal((await runChild('openssl', ['pkeyutl', ...checked])).stdout, 'Signature Verified Successfully\n');
    // Left there, the decoded copy would be packed by the next run and change the digest.
    fs.rmSync(raw);
  }

  // No `--key` names the private key this time, so its content alone keeps it out; `bas.bin` has
  // no package's ending and stays out as the `--out` path.
  const unsigned = await tool('pack', '--dir', folder, '--out', file);
  assert.match(unsigned.out[1]!, new RegExp(`${digest}$`)); // neither key, package nor signature went in
  assert.equal(fs.existsSync(`${file}.sig`), false);
});

test('a package tells who it is and whose it is', async (t) => {
  const [mine, other] = [generateKeyPair(), generateKeyPair()];
  const folder = connectorFolder(t);
  const keys = tempDir(t);
  write(keys, { private: mine.privatePem, mine: mine.publicPem, other: other.publicPem });
  // The foreign key comes first here, and the check below fails although the right one follows.
  write(keys, { both: other.publicPem + mine.publicPem });
  const file = path.join(keys, 'bas.lconn');
  await tool('pack', '--dir', folder, '--out', file, '--key', path.join(keys, 'private'));
  const { out } = await tool('verify', '--file', file);
  // The two lines skipped give size and digest.
  assert.deepEqual(
    [...out.slice(0, 1), ...out.slice(3)],
    [
      `文件      ${file}`,
      '连接器    bas-rest-demo@1.0.0',
      '系统      BAS',
      '协议      http (http://127.0.0.1:18080/qx-hmi-service/v2/engine)',
      '数据域    runStatus, level, fault',
      '设备类型  pump',
      '签名      未指定 --pub，跳过验签',
    ],
  );
  const [good, bad] = ['通过（用该公钥可验）', '失败（不是这个公钥签的，或包已被改动）'];
  const check = async (key: string) => {
    const { code, out } = await tool('verify', '--file', file, '--pub', path.join(keys, key));
    return [code, out.at(-1)];
  };
  // A line break after the signature must not matter.
  fs.appendFileSync(`${file}.sig`, '\n');
  assert.deepEqual(await check('mine'), [0, `签名      ${good}`]);
  assert.deepEqual(await check('both'), [3, `签名      ${bad}`]);
  fs.rmSync(`${file}.sig`);
  assert.deepEqual(await check('mine'), [3, `签名      找不到 ${file}.sig`]);
});

test('what cannot be packed or read is told', async (t) => {
  const valve = { id: 'valve', access: 'write' };
  // A string is written as it stands, to get a manifest that isn't JSON; the objects are the
  // example with one thing wrong.
  const cases: [object | string, string][] = [
    ['no json', '读不到 manifest.json：'],
    [{ ...example, version: '1.0' }, 'manifest 不合法：version 需形如 1.0.0'],
    [{ ...example, dataDomains: [valve] }, 'manifest 不合法：写域必须写理由（reason）：valve'],
    [{ ...example, dataDomains: [{ ...valve, access: 'all' }] }, 'dataDomain.access 只能是 read|write：valve'],
    [{ ...example, devices: [{}] }, 'devices[].deviceType 不合法：'],
  ];
  for (const [manifest, message] of cases) {
    const text = typeof manifest === 'string' ? manifest : JSON.stringify(manifest);
    const folder = connectorFolder(t, { 'manifest.json': text });
    const { code, error } = await tool('pack', '--dir', folder, '--out', path.join(folder, 'x.lconn'));
    assert.equal(code, 1);
    assert.ok(error.includes(message), `${error} for ${message}`);
    assert.equal(fs.existsSync(path.join(folder, 'x.lconn')), false);
  }
  assert.equal((await tool('pack')).error, '用法：pack --dir <连接器目录> --out <x.lconn> [--key <private.pem>]');
  const noZip = path.join(connectorFolder(t), 'manifest.json');
  assert.deepEqual(await tool('verify', '--file', noZip), { code: 1, out: [''], error: 'zip_no_eocd' });
});
