/*
 * Runs the release script as a real process against local services, and checks that a release
 * reaches the feed, the storage and the website, or that a doomed run stops before it registers
 * anything. Each test of the script builds its own machine in a temporary folder, whose settings
 * go to the script through the environment. The first test builds up state as it goes: its later
 * downloads and verify-only runs need the release published before them. The last test calls the
 * website check directly.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot } from '#common';
import { checkForUpdate, downloadArtifact, verifyArtifact } from '#runtime/update-core';
import { startReleases } from '#tests/releases';
import { startProgram } from '#tests/service';
import { hasProgram, serve, tempDir } from '#tests/support';
import { loadPublicKey } from '../services/release/src/sign.ts';
import { startBucket } from './release/bucket.fixture.ts';
import { verifySite } from './release/verify.ts';

/**
 * The unrelated OTHER line shows that extra entries do no harm. The third test removes one of
 * these lines to see the run refuse.
 */
const SECRETS =
  'OTHER=x\nRELEASE_ADMIN_TOKEN=release-token\nCF_R2_TOKEN=r2\nCF_PAGES_TOKEN=pages\nCF_ACCOUNT_ID=account\n';
/** A folder without git, such as an unpacked archive, can't tell its commit. */
const COMMIT = hasProgram('git') && fs.existsSync(path.join(codeRoot, '.git')) ? [] : ['-Commit', 'a1b2c3d'];
/**
 * The changelog covers an ASCII colon, a full-width colon and an entry without a type.
 */
const WORDS = [...COMMIT, '-Notes', '- 更稳了', '-Changelog', 'feat: 新入口|fix：修复|其他'];

/** A build machine with an installer, a website and stand-ins for what lies outside: storage, hosting, server. */
async function buildMachine(t: TestContext) {
  const folder = tempDir(t);
  const bucket = await startBucket(t, path.join(folder, 'bucket'));
  const releases = await startReleases(t, { RELEASE_PUBLIC_BASE: bucket.url });
  const site = path.join(folder, 'site');
  const deployed = path.join(folder, 'deployed.json');
  const secrets = path.join(folder, 'server.env');
  const bin = path.join(folder, 'bin');
  for (const place of [site, bin]) fs.mkdirSync(place);
  fs.writeFileSync(secrets, SECRETS);
  // The loop leaves the last argument in $last, which is the remote command; it then runs on this
  // machine. No connection is made, whatever host the settings name.
  fs.writeFileSync(path.join(bin, 'ssh'), '#!/bin/sh\nfor last; do :; done\nexec sh -c "$last"\n', { mode: 0o755 });
  // The site's build only copies data to dist, so what gets deployed is the data the release
  // wrote.
  const build = `node -e "fs.cpSync('data', 'dist', { recursive: true })"`;
  fs.writeFileSync(path.join(site, 'package.json'), JSON.stringify({ scripts: { build } }));
  // Reads the file on each request, so the page is empty before a deployment and changes as soon
  // as one is written.
  const page = await serve(t, (_, res) => void res.end(fs.existsSync(deployed) ? fs.readFileSync(deployed) : ''));
  const env = {
    PATH: `${bin}:${process.env.PATH}`,
    HOME: folder,
    DAVUDOV_INSTALL_DIR: folder,
    RELEASE_API: releases.url,
    RELEASE_DOWNLOAD_BASE: bucket.url,
    RELEASE_SITE_DIR: site,
    RELEASE_SITE_PAGE: page,
    RELEASE_SIGN_KEY: releases.keyFile,
    RELEASE_WRANGLER: path.join(codeRoot, 'scripts/release/wrangler.fixture.ts'),
    RELEASE_SECRETS_HOST: 'release@server.example',
    RELEASE_SECRETS_FILE: secrets,
    BUCKET: bucket.folder,
    DEPLOYED: deployed,
  };
  return {
    releases,
    bucket,
    deployed,
    secrets,
    // The name follows the pattern that the script demands for a version; a test that needs a
    // wrong name copies the file.
    installer(version: string, bytes = Buffer.from(`MZ ${version}`)) {
      const file = path.join(folder, `qz-tarnello-${version}-win-x64.exe`);
      fs.writeFileSync(file, bytes);
      return file;
    },
    /** Gives the exit code and what the run said. */
    async run(...args: string[]) {
      const program = startProgram(path.join(codeRoot, 'scripts/release-client.ts'), env, folder, args);
      t.after(program.kill);
      const code = await program.exited;
      // Holds after every run, failed ones too: the fetched credentials must not stay behind in
      // var.
      assert.deepEqual(fs.existsSync(path.join(folder, 'var')) ? fs.readdirSync(path.join(folder, 'var')) : [], []);
      return { code, said: program.output.join('\n') };
    },
  };
}

test('one run brings an installer to the clients and onto the website', async (t) => {
  const machine = await buildMachine(t);
  const { releases, bucket } = machine;
  // 2 + 500,000 bytes make the 500002 expected below, which divided by 1048576 is shown as 0.5 MB.
  const bytes = Buffer.concat([Buffer.from('MZ'), Buffer.alloc(500_000, '安装')]);
  const file = machine.installer('1.2.0', bytes);
  const args = ['-Version', '1.2.0', '-File', file];
  const plan = await machine.run(...args, '-DryRun');
  assert.match(plan.said, /产物 qz-tarnello-1.2.0-win-x64.exe · 500002 B .*\n.*DRY RUN：将登记 1.2.0.* \/ 0.5 MB \/ /);
  // A dry run describes the installer but uploads nothing.
  assert.deepEqual([plan.code, fs.readdirSync(bucket.folder)], [0, []]);

  // A candidate that waits for its review: the run puts other bytes in its place.
  const waiting = {
    sha256: 'ab'.repeat(32),
    size: 5,
    file: path.basename(file),
    signature: releases.sign('ab'.repeat(32)),
  };
  const address = '/release/api/v1/admin/releases';
  const words = { notes: 'x', changelog: ['x'], build: { commit: 'x' } };
  await releases.send('POST', `${address}/1.2.0-dev.7/register`, { ...waiting, ...words });
  await releases.send('POST', `${address}/1.2.0-dev.7/submit`, {});

  const { code, said } = await machine.run(...args, ...WORDS);
  assert.equal(code, 0, said);
  assert.match(said, /1\/4[\s\S]*2\/4[\s\S]*3\/4[\s\S]*4\/4[\s\S]*feed latest = 1.2.0（500002 B）/);
  assert.match(said, /R2 200 · 500002 B[\s\S]*官网已显示 1.2.0[\s\S]*完成：1.2.0 已发布/);
  // The admin token is handed to the tools and must not show up in what they print.
  assert.doesNotMatch(said, /release-token/);
  const website = JSON.parse(fs.readFileSync(machine.deployed, 'utf8'));
  assert.deepEqual([website.version, website.history[0].current, website.size], ['1.2.0', true, '0.5 MB']);
  const { body } = await releases.get('/release/api/v1/latest');
  assert.deepEqual(body.changelog, [
    { type: 'feat', text: '新入口' },
    { type: 'fix', text: '修复' },
    { type: '', text: '其他' },
  ]);

  const check = await checkForUpdate({ current: '1.1.0', feeds: [releases.feed], config: { allowedHosts: [] } });
  assert.ok(check.ok && check.state === 'available');
  const dest = path.join(tempDir(t), 'setup.exe');
  // The first 1000 bytes lie there as if a download had been cut off, so the next one asks for the
  // rest and is answered with 206.
  fs.writeFileSync(`${dest}.part`, bytes.subarray(0, 1000));
  const fetchIt = (base: string) => downloadArtifact({ url: `${base}/${check.latest.downloadKey}`, dest });
  assert.deepEqual(await fetchIt(`${bucket.url}/artifacts`), {
    ok: true,
    resumedFrom: 1000,
    bytes: bytes.length,
    status: 206,
  });
  // The part file is complete by now, so the range starts at its very end. Nothing is left to
  // send, which the storage answers with 416.
  assert.equal((await fetchIt(`${bucket.url}/artifacts`)).status, 416);
  const publicKey = loadPublicKey(path.join(path.dirname(releases.keyFile), 'trust.pem'));
  // The download stays under its .part name, so that is the file to verify.
  assert.ok((await verifyArtifact({ ...check.latest, file: `${dest}.part`, publicKey })).ok);
  // fetch follows the redirect, so url is the address in the storage where it ended.
  assert.equal(
    (await fetch(`${releases.url}/release/dl/1.2.0`)).url,
    `${bucket.url}/artifacts/1.2.0/${path.basename(file)}`,
  );

  // The candidate that was waiting before the run now carries the build that this run registered.
  const overwritten = await releases.get(`${address}/1.2.0-rc.1`, { 'x-release-token': 'release-token' });
  assert.equal(overwritten.body.overwrittenBy, '1.2.0-dev.1');
  // The feed names 1.2.0, so verifying 1.1.0 must fail. With both steps skipped, a run needs no
  // installer and comes down to the final verification.
  const more: [args: string[], code: number][] = [
    [['-VerifyOnly'], 0],
    [['-VerifyOnly', '-Version', '1.1.0'], 1],
    [['-Version', '1.2.0', '-SkipPublish', '-SkipSite'], 0],
  ];
  for (const [args, expected] of more) assert.equal((await machine.run(...args)).code, expected, args.join(' '));
});

test('a run that can’t end well doesn’t begin', async (t) => {
  const machine = await buildMachine(t);
  const file = machine.installer('1.2.0');
  const renamed = path.join(path.dirname(file), 'Tarnello-Setup-1.2.0.exe');
  fs.copyFileSync(file, renamed);
  const all = ['-Version', '1.2.0', '-File', file];
  const large = machine.installer('1.3.0');
  // One byte over the limit of 300 MiB. The message still rounds it to 300.0, and the dry run is
  // refused as well.
  fs.truncateSync(large, (300 << 20) + 1);
  const cases: [args: string[], says: RegExp][] = [
    [[], /必须给 -Version/],
    [['-Version', '1.2.0'], /必须给 -File（安装包路径）/],
    [['-Version', '1.2.0', '-File', `${file}x`], /文件不存在：/],
    [['-Version', '1.2.0', '-File', renamed], /文件名必须是 qz-tarnello-1.2.0-win-x64.exe/],
    [['-Version', '1.3.0', '-File', large, '-DryRun'], /安装包有 300.0 MiB，R2 上传工具最多 300 MiB/],
    [[...all, '-Changelog', 'x'], /必须给 -Notes/],
    [[...all, '-Notes', 'x'], /必须给 -Changelog/],
    [[...all, '-Force'], /不认识的参数 -Force/],
  ];
  // The runs can share one machine at the same time because each fails before it fetches
  // credentials or changes anything.
  await Promise.all(
    cases.map(async ([args, says]) => {
      const { code, said } = await machine.run(...args);
      assert.match(said, says);
      assert.equal(code, 1);
    }),
  );
  // The missing token is noticed only after the fetch, yet still before registration, so the count
  // of dev builds stays 0.
  fs.writeFileSync(machine.secrets, SECRETS.replace('CF_PAGES_TOKEN=pages\n', ''));
  assert.match((await machine.run(...all, ...WORDS)).said, /取不到 CF_PAGES_TOKEN/);
  assert.deepEqual((await machine.releases.get('/release/api/v1/health')).body.counts.dev, 0);
});

test('a website that takes a while to change is asked again', async (t) => {
  let asked = 0;
  // The first four answers name the old version and the fifth the new one, hence 5 requests and a
  // single message.
  const page = await serve(t, (_, res) => void res.end(++asked > 4 ? '<b>1.2.0</b>' : '1.1.0'));
  const said: string[] = [];
  await verifySite(page, '1.2.0', (text) => said.push(text), 1);
  assert.deepEqual([said, asked], [['官网已显示 1.2.0'], 5]);
  await assert.rejects(
    verifySite(page, '1.3.0', () => {}, 1),
    /官网未出现 1.3.0（已重试 40s）/,
  );
});
