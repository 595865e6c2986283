import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { sha256 } from '#common';
import { API, admin } from '#tests/market/market';
import { inflating, packed, startSigningMarket } from '#tests/market/uploads';
import { newVersion } from '#tests/market/versions';
import { serve, tempDir } from '#tests/support';
import { putArtifact, readMeta } from '../../store.ts';
import { scanVersion } from './scan.ts';

const runner = { 'x-pipeline-token': 'runner' };

test('a new package is checked by the CI server, whose runner fetches it and reports', async (t) => {
  const asked: string[] = [];
  // The server reads this at each request, so changing it later decides how the next upload's
  // dispatch is answered.
  let status = 204;
  const ci = await serve(t, async (req, res) => {
    const body = (await req.toArray()).join('');
    asked.push(`${req.method} ${req.url} ${req.headers.authorization} ${body}`);
    // A 204 reply has no body, so text is sent only with other statuses.
    res.writeHead(status).end(status === 204 ? undefined : 'no such workflow');
  });
  // The base ends in a slash, yet the address asked for below must begin with a single one.
  const env = { MARKET_PIPELINE_BASE: `${ci}/`, MARKET_GITEA_TOKEN: 'gitea', MARKET_PIPELINE_TOKEN: 'runner' };
  const market = await startSigningMarket(t, { coSign: true, env });
  const state = async () => (await readMeta(market.dataRoot, 'pump-a', '1.0.0'))?.pipeline;
  const bytes = packed('pump-a', '1.0.0');
  await market.put('pump-a/1.0.0', bytes, admin);
  const place = '/api/v1/repos/root/pipeline/actions/workflows/davudov-pipeline.yml/dispatches';
  const inputs = { appId: 'pump-a', version: '1.0.0' };
  assert.deepEqual(asked, [`POST ${place} token gitea ${JSON.stringify({ ref: 'main', inputs })}`]);
  assert.equal((await state())?.state, 'queued');

  status = 404;
  // The first upload's record says queued, and `notePipeline` leaves an existing record alone.
  // That trigger_failed appears shows that the replaced version starts without one.
  await market.put('pump-a/1.0.0', bytes, { ...admin, 'x-market-force': '1' });
  assert.partialDeepStrictEqual(await state(), { state: 'trigger_failed', detail: '404 no such workflow' });

  const fetched = await fetch(`${market.url}${API}/pipeline/artifacts/pump-a/1.0.0`, { headers: runner });
  assert.ok(Buffer.from(await fetched.arrayBuffer()).equals(bytes));
  assert.equal(fetched.headers.get('x-artifact-sha256'), sha256(bytes));

  const report = (body: unknown) => market.send('POST', `${API}/pipeline/pump-a/1.0.0/result`, body, runner);
  const pending = async () => (await market.get(`${API}/pipeline/pending`, admin)).body.count;
  // 10,000 characters whose last 4,000 are all b, so the stored log shows that the end is kept and
  // not the beginning.
  const log = `${'a'.repeat(6000)}${'b'.repeat(4000)}`;
  // Only the boolean true passes, so the string 'true' counts as failed. A scan that is no record
  // becomes null, and 70 characters of sha256 are cut to 64.
  const failed = (await report({ ok: 'true', log, scan: 'none', sha256: 'c'.repeat(70) })).body.pipeline;
  assert.deepEqual([failed.state, failed.logTail, failed.scan], ['failed', 'b'.repeat(4000), null]);
  assert.deepEqual([failed.sha256.length, await pending()], [64, 1]);
  // A body that is no record has no `ok`, which makes it a failure and not a refused request.
  assert.equal((await report('no json')).body.pipeline.state, 'failed');
  const passed = (await report({ ok: true, scan: { high: 0 }, digest: 'd' })).body;
  assert.deepEqual([passed.ok, passed.pipeline.state, passed.pipeline.scan], [true, 'passed', { high: 0 }]);
  // The passing report carries no `pipelineError`, so the one from the failed reports stays. It
  // has the fallback text because none of them gave an error.
  assert.equal((await readMeta(market.dataRoot, 'pump-a', '1.0.0'))?.pipelineError, 'pipeline_failed');
  assert.equal(await pending(), 0);
});

test('nobody but the runner and administrators learns of checks', async (t) => {
  const market = await startSigningMarket(t, { env: { MARKET_PIPELINE_TOKEN: 'runner' } });
  const ask = async (method: string, place: string, headers: Record<string, string>) =>
    (await market.send(method, `${API}/pipeline/${place}`, undefined, headers)).status;
  for (const [method, place] of [
    ['GET', 'artifacts/pump-a/1.0.0'],
    ['POST', 'scan/pump-a/1.0.0'],
    ['POST', 'pump-a/1.0.0/result'],
  ] as const) {
    // The 404 shows that the runner got past the token check, for no such version was uploaded; an
    // administrator without the token stops at 401.
    assert.deepEqual([await ask(method, place, admin), await ask(method, place, runner)], [401, 404], place);
  }
  // Here it is the other way round: the runner's token doesn't open the list that administrators
  // read.
  assert.equal(await ask('GET', 'pending', runner), 401);
  const closed = await market.restart({ MARKET_PIPELINE_TOKEN: '' });
  // With no token set, an empty header equals the setting and must still be refused.
  assert.equal((await closed.get(`${API}/pipeline/artifacts/pump-a/1.0.0`, { 'x-pipeline-token': '' })).status, 401);
});

test('only a scan that ran to its end and can be read is a clean one', async (t) => {
  const root = tempDir(t);
  // The first three names lead out of the folder and are passed over. The last has a backslash,
  // which is read as a separator, so it lands in lib/key.pem.
  const evil = { '../evil.txt': 'x', 'a/../../evil.txt': 'x', '/etc/evil.txt': 'x', 'lib\\key.pem': 'secret' };
  const bytes = packed('pump-a', '1.0.0', {}, { 'index.html': '<p>', 'img/': '', ...evil });
  const store = async (package_: Buffer, meta = {}, name = '1.0.0.vapp') =>
    putArtifact(root, newVersion({ sha256: 'digest', ...meta }), package_, '', name);
  /** A scanner that lists what it is given and then says `answer`. */
  const scanner = (answer: string) => {
    const file = path.join(root, 'scanner');
    // The loop leaves the last argument in `last`, which is the folder to scan. `answer` comes
    // last, so its exit status is the script's.
    const script = `#!/bin/sh\nfor last; do :; done\ncd "$last" && find . -type f | sort > ${root}/seen\n${answer}\n`;
    fs.writeFileSync(file, script, { mode: 0o755 });
    return file;
  };
  const scan = async (meta: Parameters<typeof scanVersion>[1], answer: string) => {
    // The elapsed time differs from run to run and is taken out; the 0 stands in for reports that
    // have none.
    const { elapsedMs: _, ...report } = { elapsedMs: 0, ...(await scanVersion(root, meta, scanner(answer))) };
    return report;
  };
  // The LOW entry is counted nowhere, and null in place of a list counts as no vulnerabilities:
  // one high, one critical and two secrets remain.
  const results = [
    { Vulnerabilities: [{ Severity: 'HIGH' }, { Severity: 'LOW' }, { Severity: 'CRITICAL' }], Secrets: [{}, {}] },
    { Vulnerabilities: null },
  ];
  const whole = await store(bytes);
  const about = { appId: 'pump-a', version: '1.0.0' };
  assert.deepEqual(await scan(whole, `echo '${JSON.stringify({ Results: results })}'`), {
    ok: true,
    ...about,
    sha256: 'digest',
    high: 1,
    critical: 1,
    secrets: 2,
    files: 3,
    scanners: ['vuln', 'secret'],
    vuln: 'enabled',
    tool: 'trivy',
  });
  // The directory entry img/ makes no file, which leaves the three that the report counts.
  assert.equal(fs.readFileSync(path.join(root, 'seen'), 'utf8'), './index.html\n./lib/key.pem\n./manifest.json\n');

  const failure = { ok: false, ...about, tool: 'trivy' };
  assert.deepEqual(await scan(whole, 'echo broken >&2; exit 1'), { ...failure, error: 'broken' });
  assert.partialDeepStrictEqual(await scan(whole, 'echo no json'), failure);
  // A scanner that can't be started gives a failed report too; the call doesn't reject.
  assert.partialDeepStrictEqual(await scanVersion(root, whole, path.join(root, 'none')), failure);
  // A package cut off at its end, an entry of 2 GiB against the limit of 1 GiB, and one that the
  // archive reader rejects: each must end as a failure although the scanner would answer with an
  // empty report.
  for (const [package_, error] of [
    [bytes.subarray(0, -40), 'zip_no_eocd'],
    [inflating('big.bin', 2 ** 31), 'zip_entry_too_large:big.bin'],
    [inflating('big.bin', 5), 'zip_bad_entry'],
  ] as const) {
    assert.deepEqual(await scan(await store(package_), 'echo {}'), { ...failure, error });
  }
  // The scanner would exit with 1, so an ok report shows that it was never started for an .exe.
  const installer = await store(Buffer.from('MZ'), { artifactFormat: 'raw' }, '1.0.0.exe');
  assert.partialDeepStrictEqual(await scan(installer, 'exit 1'), { ok: true, skipped: true, reason: 'raw_artifact' });
});
