/*
 * These tests run audit logs against real files in temporary folders and compare three views of
 * the same entries: what `append` gives back, what `query`, `stats` and `size` answer from memory,
 * and what stands in the file. A restart is played by a second `createAuditLog` on the same path,
 * since a log reads its file and head file at its first operation and shares no memory with
 * another. Where the chain matters, `verifyChain` recomputes it over the rotated files and the
 * current one. Tests that depend on rotation names or time filters replace `Date`, because entries
 * take their time from it.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { createAuditLog, listRotated, summarizeParams, verifyChain, ZERO_HASH } from '#audit';
import { readJson, readLines } from '#common';
import type { AuditEntry, AuditQuery } from '#contracts/audit';
import { tempDir } from '#tests/support';

test('a line holds the agreed members in their order, and no parameter value', (t) => {
  const file = path.join(tempDir(t), 'deep', 'audit.jsonl');
  const log = createAuditLog({ file });
  const params = { deviceCode: 'PUMP01', code: 'APumpStartStopControl', value: 'START-4711' };
  // Spreading this object avoids TypeScript's check for unknown members, so `detail` does reach
  // `append`. It is lost there because `entryOf` copies named members only.
  const unknown = { detail: 'more than a log keeps' };
  const entry = log.append({
    ...unknown,
    appId: 'demo-app',
    capabilityId: 'device.set_property',
    outcome: 'odd',
    elapsedMs: Number.NaN,
    params: summarizeParams(params),
  });
  const line = fs.readFileSync(file, 'utf8');
  // The strict comparison tells a missing member from an undefined one, so each absent value has
  // to be stored as null. Parsing also fails if the file holds more than this one line.
  assert.deepEqual(JSON.parse(line), entry);
  // The hash covers JSON text, where order counts. `verifyChain` gets that text back because
  // parsing keeps the order of the line and only `prevHash` and `hash` are taken out, which leaves
  // `seq` last.
  assert.equal(
    Object.keys(JSON.parse(line)).join(' '),
    'traceId ts tsMs appId keyId auth capabilityId actor capabilityTitle access sensitivity deviceCode outcome reason ' +
      'matchedGrantId approvalId elapsedMs errorCode params seq prevHash hash',
  );
  // 'odd' is not among `OUTCOMES` and becomes 'error'; NaN is not finite and becomes null, as does
  // the actor that was not given.
  assert.deepEqual([entry.outcome, entry.elapsedMs, entry.actor], ['error', null, null]);
  assert.deepEqual(entry.params, {
    keys: ['deviceCode', 'code', 'value'],
    codes: ['APumpStartStopControl'],
    deviceCode: 'PUMP01',
  });
  assert.ok(!line.includes('START-4711'));
  assert.match(entry.traceId, /^[0-9a-f]{8}-[0-9a-f]{4}-4/);
  assert.equal(log.append({ traceId: 'mine' }).traceId, 'mine');
});

test('a parameter summary is bounded', () => {
  const many = Object.fromEntries(Array.from({ length: 14 }, (_, n) => [`p${n}`, n]));
  assert.equal(summarizeParams(many).keys.length, 12);
  // The number is dropped, which leaves 14 strings. The first ten are a, b, a and c to i; with
  // `code` in front and repeats removed, nine remain. The list is cut before repeats go, so j does
  // not move up.
  const codes = [1, 'a', 'b', 'a', ...'cdefghijklm'];
  assert.deepEqual(summarizeParams({ code: 'b', codes }).codes, ['b', 'a', 'c', 'd', 'e', 'f', 'g', 'h', 'i']);
  assert.deepEqual(summarizeParams(null), { keys: [], codes: [] });
});

test('entries are found by what they say, newest first', (t) => {
  // The clock stands still except for the ticks below, so the four entries lie at 08:00:00, :01,
  // :02 and :03 UTC.
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2027-03-01T08:00:00Z') });
  const log = createAuditLog({ file: path.join(tempDir(t), 'audit.jsonl') });
  const given = [
    { traceId: '1', appId: 'a', deviceCode: 'A', outcome: 'success', actor: 'li' },
    { traceId: '2', appId: 'a', deviceCode: 'B', outcome: 'denied', capabilityId: 'device.list' },
    { traceId: '3', appId: 'b', deviceCode: 'A', outcome: 'success' },
    { traceId: '4', outcome: 'approval_required' },
  ];
  for (const entry of given) {
    log.append(entry);
    t.mock.timers.tick(1000);
  }
  // An empty `appId` does not filter, so entries 3 and 1 match and the limit keeps 3. Both time
  // bounds are inclusive, and 16:00:02+08:00 is 08:00:02 UTC, hence 3 and 2. 'yesterday' sets no
  // lower bound, while the bare date means midnight UTC, before the first entry.
  const cases: [AuditQuery, string][] = [
    [{}, '4321'],
    [{ limit: 2 }, '43'],
    [{ appId: 'a' }, '21'],
    [{ appId: '', deviceCode: 'A', limit: 1 }, '3'],
    [{ deviceCode: 'C' }, ''],
    [{ outcome: 'denied', capabilityId: 'device.list' }, '2'],
    [{ actor: 'li' }, '1'],
    [{ from: '2027-03-01T08:00:01Z', to: '2027-03-01T16:00:02+08:00' }, '32'],
    [{ from: 'yesterday', to: '2027-03-01' }, ''],
  ];
  for (const [filter, expected] of cases) {
    const found = log.query(filter).map((entry) => entry.traceId);
    assert.equal(found.join(''), expected, JSON.stringify(filter));
  }
  // Outcomes without an entry are still counted, at 0, and an entry without an `appId` goes under
  // 'unknown'.
  assert.deepEqual(log.stats(), {
    total: 4,
    byOutcome: { success: 2, denied: 1, approval_required: 1, error: 0 },
    byApp: { a: 2, b: 1, unknown: 1 },
    dropped: 0,
  });
});

test('the newest entries are in memory, also after a restart, and all are in the file', (t) => {
  const file = path.join(tempDir(t), 'audit.jsonl');
  const log = createAuditLog({ file, memoryLimit: 3 });
  for (const traceId of '12345') log.append({ traceId });
  const restarted = createAuditLog({ file, memoryLimit: 3 });
  for (const each of [log, restarted]) {
    assert.equal(each.size(), 3);
    // The two logs reach 2 by different ways: the first counts what it shifts out of memory, the
    // restarted one subtracts the first `seq` in the file from the oldest it holds, 3 - 1.
    assert.equal(each.stats().dropped, 2);
    assert.deepEqual(
      each.query().map((entry) => entry.traceId),
      ['5', '4', '3'],
    );
  }
  assert.equal(readLines(file).length, 5);
});

test('the chain goes on after a restart, a rotation and every kind of crash', async (t) => {
  const file = path.join(tempDir(t), 'audit.jsonl');
  const head = `${file}.head`;
  const warnings: string[] = [];
  const open = () => createAuditLog({ file, onWarn: (text) => warnings.push(text) });
  const first = open().append({});
  assert.deepEqual([first.seq, first.prevHash], [1, ZERO_HASH]);
  let last: AuditEntry = first;
  // This is the head as of entry 1. It is put back once entry 2 is written, as if the process had
  // died between an entry and its head.
  const oldHead = fs.readFileSync(head);

  // In the first four cases the last entry in the file gives the link, since the head agrees with
  // it, is behind it or cannot be used. After the move there are no entries to read, and only the
  // head file knows where the chain ended.
  const crashes: [string, () => void][] = [
    ['restart', () => {}],
    ['head file older than the log', () => fs.writeFileSync(head, oldHead)],
    ['head file damaged', () => fs.writeFileSync(head, '{"seq":')],
    ['head file gone', () => fs.rmSync(head)],
    ['log moved away', () => fs.renameSync(file, `${file}.2027-01-01T00-00-00`)],
  ];
  for (const [name, crash] of crashes) {
    crash();
    const next = open().append({});
    assert.deepEqual([next.seq, next.prevHash], [last.seq! + 1, last.hash], name);
    assert.deepEqual(readJson(head, {}), { seq: next.seq, hash: next.hash, at: next.ts }, name);
    last = next;
  }
  const { ok, total, headHash } = await verifyChain([...listRotated(file), file]);
  assert.deepEqual({ ok, total, headHash }, { ok: true, total: 6, headHash: last.hash });
  assert.deepEqual(warnings, []);

  // The line breaks off without a line end, as a write cut short would leave it. The next entry
  // must still come out as a line of its own.
  fs.appendFileSync(file, '{"traceId":"torn');
  const log = open();
  assert.equal(log.append({}).prevHash, last.hash);
  assert.equal(log.size(), 2, 'a torn line costs itself alone');
  assert.deepEqual(warnings, ['审计文件存在无法解析的行，已跳过: {"traceId":"torn']);
});

test('a call that a killed process has left noted is recorded once', (t) => {
  const file = path.join(tempDir(t), 'audit.jsonl');
  const log = createAuditLog({ file });
  // What `note` gives back is not called here, so the note stays on disk although the entry
  // follows.
  log.note({ traceId: 'ended' });
  log.append({ traceId: 'ended', outcome: 'success' }); // killed before it could take the note away
  log.note({ traceId: 'open' });
  log.note({ traceId: 'taken back' })();
  // The first run finds 'ended' among the entries and only deletes its note, but records 'open' as
  // interrupted. The second run finds no notes left, so it must give the same list.
  const recorded = () => {
    const next = createAuditLog({ file });
    next.enterNoted();
    return next.query().map(({ traceId, outcome, reason }) => [traceId, outcome, reason]);
  };
  const expected = [
    ['open', 'error', 'interrupted'],
    ['ended', 'success', null],
  ];
  assert.deepEqual([recorded(), recorded()], [expected, expected]);
});

test('a log that has reached its size goes on in a fresh file', async (t) => {
  const file = path.join(tempDir(t), 'audit.jsonl');
  // With a limit of one byte, a file that holds an entry is already full, so the second and third
  // appends each rotate. The names below carry the time of the move, not of the entry inside.
  const log = createAuditLog({ file, rotate: { maxBytes: 1, keepDays: 0 } });
  t.mock.timers.enable({ apis: ['Date'], now: Date.parse('2027-03-01T08:00:00Z') });
  for (let n = 0; n < 3; n++) {
    log.append({});
    t.mock.timers.tick(1000);
  }
  assert.deepEqual(
    listRotated(file).map((name) => path.basename(name)),
    ['audit.jsonl.2027-03-01T08-00-02', 'audit.jsonl.2027-03-01T08-00-01'],
  );
  // `listRotated` gives the newest first, but the chain has to be walked from its oldest file,
  // with the current one last.
  assert.equal((await verifyChain([...listRotated(file).reverse(), file])).ok, true);
  assert.equal(log.size(), 3);
});

test('a log that cannot be written disturbs nobody', (t) => {
  const folder = tempDir(t);
  const warnings: string[] = [];
  // Neither path can be written: the first is a folder, and the second lies below a plain file.
  for (const file of [folder, path.join(folder, 'file', 'audit.jsonl')]) {
    fs.writeFileSync(path.join(folder, 'file'), '');
    const log = createAuditLog({ file, onWarn: (text) => warnings.push(text) });
    assert.ok(log.append({ outcome: 'success' }).traceId);
    assert.equal(log.size(), 1);
  }
  assert.equal(warnings.filter((text) => text.startsWith('审计写入失败（业务未受影响）: ')).length, 2);
  const file = path.join(folder, 'audit.jsonl');
  createAuditLog({ file }).append({});
  // Reading the log now fails while its head file can still be read. That head says `seq` 1, so
  // the next entry gets 2; without it the chain would start again at 1.
  t.mock.method(fs, 'readSync', () => {
    throw new Error('EIO');
  });
  const log = createAuditLog({ file, onWarn: (text) => warnings.push(text) });
  assert.equal(log.append({}).seq, 2, 'the chain goes on by its head file');
  assert.ok(warnings.includes('审计文件读取失败: EIO'));
  assert.throws(() => createAuditLog({ file: '' }), { message: 'createAuditLog: file 必填' });
});

test('a log that lay untouched for long is moved aside whole, and its chain goes on after a power cut', async (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const file = path.join(tempDir(t), 'audit.jsonl');
  const last = createAuditLog({ file }).append({});
  // 40 days is beyond the 30 of `keepDays`, yet the total of 3 below needs this entry, so the
  // rotation that moves the file aside must not delete it as too old.
  const longAgo = new Date(Date.now() - 40 * 86_400_000);
  fs.utimesSync(file, longAgo, longAgo);
  const { fsyncSync } = fs;
  // The real function is passed on as the implementation, so flushes still happen and are merely
  // counted.
  const flushed = t.mock.method(fs, 'fsyncSync', fsyncSync);
  const log = createAuditLog({ file, rotate: { maxBytes: 1, keepDays: 30 } });
  assert.equal(log.append({}).prevHash, last.hash);
  // Only the head written with `alone` asks for a flush. Later heads are written over in place
  // without one, so the count stays at 1 after the second append.
  assert.equal(flushed.mock.callCount(), 1, 'no entry leads while the new file is empty, so the head is on the disk');
  log.append({}); // within the same second: the file stays
  assert.equal(flushed.mock.callCount(), 1);
  assert.deepEqual((await verifyChain([...listRotated(file).reverse(), file])).total, 3);
});
