/*
 * Checks `verifyChain` on audit logs in which every chained line carries a sequence number, its
 * own hash and the hash of the line before. One log is fixed text, the other is written by
 * `createAuditLog`, altered in one way per case and split over two files. The expected result
 * names the first broken line, its file and the reason.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { createAuditLog, verifyChain } from '#audit';
import { tempDir } from '#tests/support';

// Hashed by another program, so that the text that is hashed can never change unnoticed.
const known = String.raw`{"traceId":"t1","outcome":"success","params":{"keys":["code \"a\\b\""],"codes":["水位\u001f\t"]},"seq":1,"prevHash":"0000000000000000000000000000000000000000000000000000000000000000","hash":"4f5826f97a50dd3a70f3d5ed81380c9afba2c991e20936047a9d7ff57785b95f"}
{"traceId":"t2","outcome":"denied","params":{"keys":[],"codes":[],"n":12.5},"seq":2,"prevHash":"4f5826f97a50dd3a70f3d5ed81380c9afba2c991e20936047a9d7ff57785b95f","hash":"a9bf2ab24ac56e8e2f19ba6ba78bf544d4f886f8f2afa0842c6fc2dba9a0ccb7"}`;

test('a chain written elsewhere verifies', async (t) => {
  const file = path.join(tempDir(t), 'audit.jsonl');
  fs.writeFileSync(file, known);
  assert.deepEqual(await verifyChain([file]), {
    ok: true,
    total: 2,
    chained: 2,
    legacy: 0,
    firstSeq: 1,
    lastSeq: 2,
    headHash: 'a9bf2ab24ac56e8e2f19ba6ba78bf544d4f886f8f2afa0842c6fc2dba9a0ccb7',
    brokenAt: null,
  });
});

test('every later change is found at its line, counted over all files', async (t) => {
  const folder = tempDir(t);
  const old = path.join(folder, 'audit.jsonl.2027-01-01T00-00-00');
  const file = path.join(folder, 'audit.jsonl');
  const log = createAuditLog({ file });
  for (const actor of ['ann', 'bob', 'cai', 'dan', 'eva']) log.append({ actor, outcome: 'denied' });
  const lines = fs.readFileSync(file, 'utf8').trim().split('\n');
  const without = (n: number) => lines.toSpliced(n, 1);
  const cases: [string, string[], { line: number; seq?: number; reason: string } | null][] = [
    ['untouched', lines, null],
    ['lines without a chain', ['{"actor":"old"}', ...lines.toSpliced(3, 0, '{"hash":""}')], null],
    ['changed', lines.with(3, lines[3]!.replace('denied', 'success')), { line: 4, seq: 4, reason: 'hash_mismatch' }],
    ['deleted', without(3), { line: 4, seq: 5, reason: 'prev_mismatch' }],
    ['damaged', lines.with(3, 'not json'), { line: 4, reason: 'bad_json' }],
    ['oldest file gone', without(0), { line: 1, seq: 2, reason: 'prev_mismatch' }],
  ];
  for (const [name, changed, expected] of cases) {
    // The first two lines go to the old file, with an empty line behind them that must not count.
    fs.writeFileSync(old, `${changed.slice(0, 2).join('\n')}\n\n`);
    fs.writeFileSync(file, changed.slice(2).join('\n'));
    // A path that doesn't exist must change neither the result nor the line numbers. The older
    // file comes before the current one, as the chain runs on from it.
    const result = await verifyChain([path.join(folder, 'missing'), old, file]);
    const brokenAt = expected && { ...expected, file: expected.line > 2 ? file : old };
    assert.deepEqual({ ok: result.ok, brokenAt: result.brokenAt }, { ok: !expected, brokenAt }, name);
    assert.equal(result.total, changed.length, name);
  }
});
