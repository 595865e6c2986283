/*
 * Checks what the service records about its calls and how that is read back, through queries,
 * exports and the verification of the audit chain. The first test works on an access log directly,
 * over a file it has filled itself. The others start a service, make calls as an app and then read
 * the records through the administrator's routes, so the calls have to come first.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import type { AccessLogEntry } from '#contracts/data-service';
import { tempDir } from '#tests/support';
import { createAccessLog } from './access-log.ts';
import { admin, startData } from './data-service.fixture.ts';

const LIST = '/data/v1/capabilities/device.list/invoke';

test('the access log is queried by app, status and path, and only its end is looked at', async (t) => {
  const file = path.join(tempDir(t), 'deep', 'access.jsonl');
  const log = createAccessLog(file);
  // Neither the file nor its folder exists yet, and that reads as an empty log.
  assert.deepEqual(await log.tail(), []);
  const line = (n: number, more = {}) => ({ n, appId: 'a', status: 200, path: '/data/v1/me', ...more });
  fs.mkdirSync(path.dirname(file));
  // Entry 0 has status 404 and lies under 3000 others, so a search for 404 that finds only entry
  // 3001 proves that the start of the file isn't read.
  const old = [line(0, { status: 404 }), ...Array.from({ length: 3000 }, (_, n) => line(n + 1))];
  fs.writeFileSync(file, old.map((entry) => `${JSON.stringify(entry)}\n`).join(''));
  log.append(line(3001, { appId: 'b', status: 404, path: '/x' }) as unknown as AccessLogEntry);
  // Leaves half a line at the end, as a write that was cut off would. The queries must pass over
  // it.
  fs.appendFileSync(file, '{"torn');
  // The limit counts matches and not lines: with `limit` 1 and app `a` the answer is 3000, because
  // the newer 3001 belongs to `b`. The status arrives as text though it is stored as a number, and
  // a path matches on any part of it.
  const cases: [Parameters<typeof log.tail>[0], number[]][] = [
    [{ limit: 2 }, [3000, 3001]],
    [{ status: '404' }, [3001]],
    [{ limit: 1, appId: 'a' }, [3000]],
    [{ limit: 1, path: 'v1/m' }, [3000]],
    [{ appId: 'c' }, []],
  ];
  for (const [query, expected] of cases) {
    const found = (await log.tail(query)) as unknown as { n: number }[];
    assert.deepEqual(
      found.map(({ n }) => n),
      expected,
      JSON.stringify(query),
    );
  }
});

test('a stranger’s long addresses take no more of the access log than others', async (t) => {
  const service = await startData(t);
  const address = `/${'a'.repeat(7000)}?${'b'.repeat(7000)}`;
  assert.equal((await service.get(address)).status, 404);
  const { entries } = (await service.get('/data/v1/access-log', admin)).body.data;
  const { path: noted, query } = entries.at(-1);
  // Path and query are each cut to 500 characters, and the question mark counts as one of them,
  // which leaves 499 of the `b`s.
  assert.deepEqual([noted, query], [address.slice(0, 500), `?${'b'.repeat(499)}`]);
  assert.ok(service.output.every((line) => line.length < 1000));
});

test('exports open in a spreadsheet and run nothing there', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('pump-card');
  // A spreadsheet would run a cell that begins with `=`. The export puts an apostrophe before it,
  // doubles the quotes inside and wraps the cell in quotes because of its comma.
  for (const agent of ['=HYPERLINK("x"), y', 'plain']) {
    await service.get('/data/v1/me?limit=5', { ...app, 'user-agent': agent });
  }
  const download = async (query: string) => {
    const reply = await fetch(`${service.url}/data/v1/${query}`, { headers: admin });
    // Decodes the bytes by hand, because `text()` on the reply would drop the byte order mark that
    // the header check looks for.
    return { headers: reply.headers, text: Buffer.from(await reply.arrayBuffer()).toString('utf8') };
  };
  const table = await download('access-log/export?appId=pump-card&status=200&path=/me&from=2026');
  const [head, first, second, ...more] = table.text.split('\n');
  assert.equal(head, '\uFEFFts,reqId,method,path,status,ms,appId,keyId,ip,ua,reason,outcome');
  assert.match(first!, /,GET,\/data\/v1\/me,200,\d+,pump-card,k_\w+,127.0.0.1,"'=HYPERLINK\(""x""\), y",,success$/);
  assert.match(second!, /,plain,,success$/);
  // No line break follows the last row, so the split leaves no empty piece over.
  assert.equal(more.length, 0);
  assert.equal(table.headers.get('content-type'), 'text/csv; charset=utf-8');
  assert.equal(table.headers.get('content-disposition'), 'attachment; filename="access-log.csv"');

  await service.send('POST', LIST, {}, app);
  const whole = await download('audit/export?format=JSONL');
  // The whole export parses as one JSON value because exactly one audited call has been made so
  // far.
  const { appId, hash, traceId } = JSON.parse(whole.text);
  assert.deepEqual([appId, hash.length, Boolean(traceId)], ['pump-card', 64, true]);
  assert.equal(whole.headers.get('content-disposition'), 'attachment; filename="audit.ndjson"');
  assert.equal((await download('audit/export?format=ndjson&to=2020-01-01')).text, '');
  // Without a format the export is CSV, and with nothing to show it still has its heading line.
  assert.equal((await download('audit/export?outcome=denied')).text.split('\n').length, 1);
});

test('what an address says is read in one way', async (t) => {
  const service = await startData(t);
  const { app } = await service.issue('pump-card');
  for (let calls = 0; calls < 2; calls++) await service.send('POST', LIST, {}, app);
  // Two calls are on record, so a count of 1 shows that the first of the repeated limits is the
  // one used.
  assert.equal((await service.get('/data/v1/audit?limit=1&limit=2', admin)).body.data.count, 1);
  assert.deepEqual((await service.get('/data/v1/capabilities/%ff', app)).status, 500);
  assert.equal((await service.get('/catalog/apps/pump-card/usage', app)).status, 404); // only a gateway alone tells it
});

test('the audit chain holds over restarts, rotation and pruning, and shows what was changed', async (t) => {
  // Files of 700 bytes, with one old file kept, make rotation and pruning happen after a few
  // calls.
  const service = await startData(t, { DATA_LOG_MAX_BYTES: '700', DATA_LOG_KEEP_FILES: '1' });
  const { app } = await service.issue('pump-card');
  const verify = async () => (await service.get('/data/v1/audit/verify', admin)).body.data;
  const call = () => service.send('POST', LIST, {}, app);
  await call();
  await service.restart();
  await call();
  // The second call came after a restart and still has number 2, so the chain goes on from the
  // file and doesn't begin again.
  assert.partialDeepStrictEqual(await verify(), { ok: true, chained: 2, firstSeq: 1, lastSeq: 2 });

  // An end that is no date and a limit of 0 narrow nothing, so both calls are found.
  const { from, to } = { from: new Date(0).toISOString(), to: 'never' };
  const found = (await service.get(`/data/v1/audit?from=${from}&to=${to}&limit=0`, admin)).body.data;
  assert.deepEqual([found.count, found.stats.byApp], [2, { 'pump-card': 2 }]);

  // Files are named by the second, so the oldest goes only after two of them have passed.
  for (let files = 0; files < 3; ) {
    await call();
    // The first number rises above 1 only once the oldest file has been deleted. Until then the
    // counter goes back to 0 and the loop makes another call.
    files = (await verify()).firstSeq > 1 ? 3 : 0;
  }
  const pruned = await verify();
  // The chain still verifies although its beginning is gone, over the current file and the one
  // kept.
  assert.deepEqual([pruned.ok, pruned.files, pruned.headHash.length], [true, 2, 64]);

  const file = path.join(service.folder, 'var/data/audit.jsonl');
  // Changes one letter in the first record of the current file. The line stays valid JSON of the
  // same length, so only its hash can give the change away.
  fs.writeFileSync(file, fs.readFileSync(file, 'utf8').replace('"appId":"pump-card"', '"appId":"pump-carp"'));
  assert.equal((await verify()).brokenAt.reason, 'hash_mismatch');
});
