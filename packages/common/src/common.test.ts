/*
 * Tests the shared helpers for files, paths, text, child processes and numbers, and the server's
 * routes and downloads. Most work on real files in a temporary folder or on real processes. Faults
 * that are hard to bring about, such as a busy file or a full disk, come from a mocked fs
 * function, and Windows is played by changing process.platform. Tests that need a shell or a
 * certain system are skipped elsewhere.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import {
  appendLine,
  countWithin,
  cutMiddle,
  cutPoints,
  cutUnits,
  eachTextLineBackwards,
  endInOrder,
  isAlive,
  isInside,
  killTree,
  numberOf,
  parseRecord,
  readJson,
  readLines,
  renamePatiently,
  replaceJson,
  resolveInside,
  runChild,
  splitLines,
  withFileLock,
} from '#common';
import { pathMatcher, requestedRange, sendFile } from '#server';
import { isPrivate, needs, notOnWindows, serve, tempDir, until } from '#tests/support';

/**
 * What does not parse becomes an empty array and drops out, so a torn line is missing here just as
 * in readLines.
 */
const readBackwards = (file: string) => [...eachTextLineBackwards(file)].flatMap((line) => parseRecord(line) ?? []);

test('a line torn by a crash costs itself and no other', (t) => {
  const file = path.join(tempDir(t), 'log.jsonl');
  appendLine(file, { n: 1 });
  // The torn line has no line feed. The next append has to start a new line, or record 3 would
  // stick to the torn one and be lost with it.
  fs.appendFileSync(file, '{"n":2,"te');
  appendLine(file, { n: 3, text: '中\u2028文' });
  assert.deepEqual(readLines(file), [{ n: 1 }, { n: 3, text: '中\u2028文' }]);
  assert.deepEqual(readBackwards(file), readLines(file).reverse());
  assert.deepEqual(readLines(path.dirname(file)), [], 'a folder stands where the file should be');
});

test('records are read forwards and backwards across the borders of the pieces read', (t) => {
  const file = path.join(tempDir(t), 'log.jsonl');
  // The three-byte character and the changing lengths put borders in the middle of lines and
  // characters. Record 2500 alone is about 3 MB long.
  const records = Array.from({ length: 5000 }, (_, n) => ({ n, text: '字'.repeat(n === 2500 ? 1e6 : n % 40) }));
  // No line feed follows the last record, which has to be read all the same.
  fs.writeFileSync(file, records.map((record) => JSON.stringify(record)).join('\n'));
  assert.deepEqual(readLines(file), records);
  assert.deepEqual(readBackwards(file), records.reverse());
});

test('a damaged document is kept before it is replaced', (t) => {
  const folder = tempDir(t);
  const file = path.join(folder, 'config.json');
  fs.writeFileSync(file, '{"key": "half');
  assert.deepEqual(readJson(file, {}), {});
  replaceJson(file, { key: 'new' }, { private: true });
  assert.deepEqual(readJson(file, {}), { key: 'new' });
  // This call does not ask for privacy, so the file has to keep the mode it already had.
  replaceJson(file, { key: 'new' });
  assert.ok(isPrivate(file), 'a private file stays private');
  const kept = fs.readdirSync(folder).find((name) => name.startsWith('config.json.damaged-'));
  assert.equal(fs.readFileSync(path.join(folder, kept!), 'utf8'), '{"key": "half');
});

/**
 * Makes code that reads process.platform at the time of a call believe it runs on Windows. The
 * true value comes back after the test.
 */
function passForWindows(t: TestContext): void {
  const { platform } = process;
  t.after(() => Object.defineProperty(process, 'platform', { value: platform }));
  Object.defineProperty(process, 'platform', { value: 'win32' });
}

test('a file that another program has open for a moment on Windows is replaced all the same', (t) => {
  const file = path.join(tempDir(t), 'config.json');
  const rename = fs.renameSync;
  passForWindows(t);
  // The first two renames fail and the third goes through.
  let refusals = 2;
  t.mock.method(fs, 'renameSync', (from: string, to: string) => {
    if (refusals-- > 0) throw Object.assign(new Error('busy'), { code: 'EPERM' });
    rename(from, to);
  });
  replaceJson(file, { n: 1 });
  assert.deepEqual(readJson(file, {}), { n: 1 });
  // Now every rename fails: the error has to reach the caller, and no temporary file may stay in
  // the folder.
  refusals = Number.POSITIVE_INFINITY;
  assert.throws(() => replaceJson(file, { n: 2 }), { code: 'EPERM' });
  assert.deepEqual(fs.readdirSync(path.dirname(file)), ['config.json']);
  // Success after twelve refusals shows that renamePatiently makes at least thirteen attempts.
  refusals = 12;
  renamePatiently(file, `${file}.old`);
  assert.deepEqual(fs.readdirSync(path.dirname(file)), ['config.json.old']);
});

test('a path stays in its folder by its parts and behind its links', notOnWindows, (t) => {
  const folder = tempDir(t);
  fs.mkdirSync(path.join(folder, 'work'));
  fs.symlinkSync('/etc', path.join(folder, 'work', 'out'));
  // The target does not exist yet, but writing through the link would create it outside the work
  // folder, so the link is refused.
  fs.symlinkSync(path.join(folder, 'not-yet'), path.join(folder, 'work', 'dangling'));
  const work = path.join(folder, 'work');
  // '..a' is a plain name despite its dots. '../workshop/a' lies outside although its full path
  // begins with the same letters as the work folder. A path that does not exist yet is accepted.
  const cases: [string, boolean][] = [
    ['a.txt', true],
    ['..a/b', true],
    ['.', true],
    ['../workshop/a', false],
    ['/etc/passwd', false],
    ['out/passwd', false],
    ['dangling', false],
    ['dangling/new', false],
    ['new/deep/file', true],
  ];
  for (const [name, inside] of cases) assert.equal(resolveInside(work, name) !== null, inside, name);
  assert.equal(isInside(work, `${work}shop`), false);
  assert.notEqual(resolveInside(work, 'a:b'), null);
  // Comes last because the cases above follow the rules of the real system, where a colon is an
  // ordinary character.
  passForWindows(t);
  assert.equal(resolveInside(work, 'a.txt::$DATA'), null, 'the same file by another name');
});

test('text is never cut through a character', () => {
  // 𠮷 is one code point but two UTF-16 units. cutPoints counts it once, so a limit of 2 keeps 𠮷
  // and 野.
  assert.equal(cutPoints('𠮷野家', 2, '…'), '𠮷野…');
  // A limit of 2 units would split the pair after a, so the whole character goes; a limit of 3 has
  // room for it.
  assert.equal(cutUnits('a𠮷b', 2), 'a');
  assert.equal(cutUnits('a𠮷b', 3), 'a𠮷');
  assert.equal(cutMiddle('𠮷bc𠮷', 6, '…'), '𠮷bc𠮷');
  // Of 9 units 4 may stay, two at each end. Both cuts would fall inside a pair, so only a and d
  // are left.
  assert.equal(cutMiddle('a𠮷b-c𠮷d', 4, '…'), 'a…d');
});

test('a child with its own children ends at its time limit', needs('sh'), async () => {
  // sleep and cat are children of the shell and hold its output open, so ending the shell alone
  // would not be enough. What was written before the limit is kept.
  const result = await runChild('sh', ['-c', 'echo begun; sleep 60 | cat'], { timeoutMs: 5000 });
  assert.deepEqual(
    { timedOut: result.timedOut, ok: result.ok, stdout: result.stdout },
    { timedOut: true, ok: false, stdout: 'begun\n' },
  );
});

test('a child that cannot be started is reported, never thrown', needs('sh'), async (t) => {
  const file = path.join(tempDir(t), 'file');
  fs.writeFileSync(file, '');
  assert.match((await runChild('no-such-program', [])).error, /ENOENT/);
  assert.match((await runChild('true', [], { cwd: file })).error, /ENOTDIR/);
  // An argument of 1 MiB is more than the system accepts, so the start itself fails.
  assert.match((await runChild('true', ['x'.repeat(1 << 20)])).error, /E2BIG/);
});

const onWindows = { skip: process.platform !== 'win32' && 'only Windows would look there' };
test('a program is never looked for in the folder where it is to run', onWindows, async (t) => {
  const cwd = tempDir(t);
  // A copy of Node that would run if the working folder were searched. ENOENT shows that it was
  // not found.
  fs.copyFileSync(process.execPath, path.join(cwd, 'taskkill-too.exe'));
  assert.match((await runChild('taskkill-too', ['--version'], { cwd })).error, /ENOENT/);
});

test('what a child started is ended with it, even when the child is gone already', needs('sh'), async () => {
  // detached gives the shell a process group of its own. sleep stays in that group after the shell
  // has gone, so it can still be reached.
  const child = spawn('sh', ['-c', 'sleep 60 &'], { detached: true });
  await once(child, 'exit');
  killTree(child);
  child.stdout.resume();
  await once(child, 'close'); // comes when nobody holds the output open any more
});

test('a child has ended with its own process, whatever it left running', needs('sh'), async () => {
  // The sleep left behind holds the output open, yet the result has to come when the shell exits,
  // well before the time limit.
  const result = await runChild('sh', ['-c', 'sleep 60 & echo $!'], { timeoutMs: 20_000 });
  assert.deepEqual([result.ok, result.timedOut], [true, false]);
  // Sending the signal throws if the process is gone, so this both proves that sleep was still
  // running and ends it.
  assert.equal(process.kill(Number(result.stdout)), true);
});

test('a child ends in order when nobody holds the line to it, and who has ended is awaited no more', async () => {
  const start = (code: string) =>
    spawn(process.execPath, ['-e', code], { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  // Its exit event has already passed, so waiting for another one would never end.
  const gone = start('process.exit()');
  await once(gone, 'exit');
  // The word ready tells that the disconnect handler is in place. Exit code 3 can then only come
  // from that handler, not from a kill.
  const child = start("process.on('disconnect', () => process.exit(3)); console.log('ready')");
  await once(child.stdout!, 'data');
  await endInOrder([gone, child]);
  assert.equal(child.exitCode, 3);
});

test('a process that has ended is not alive, also when nobody asked yet how it ended', needs('sh'), async (t) => {
  // exec turns the shell into sleep, which does not collect its ended children. The child
  // therefore keeps its process id, and a mere check that the id exists would call it alive.
  const parent = spawn('/bin/sh', ['-c', 'true & echo $!; exec sleep 60']);
  t.after(() => parent.kill());
  const [pid] = await once(parent.stdout, 'data');
  await until('the child to end', () => !isAlive(Number(pid)));
  assert.equal(isAlive(parent.pid!), true);
});

test('a child that writes without end is stopped at its limit when the caller wants that', needs('sh'), async () => {
  const result = await runChild('yes', [], { maxOutput: 100, stopAtMax: true });
  assert.deepEqual([result.stopped, result.timedOut, result.stdout.length], [true, false, 100]);
});

test('of a long output the beginning and the end stay', needs('sh'), async () => {
  // With a limit of 8, four characters stay at each end and only the 5 is lost. The mark between
  // them does not count towards the limit.
  const cases: [number, string][] = [
    [9, '123456789'],
    [8, '1234\n…\n6789'],
    [4, '12\n…\n89'],
  ];
  // The same output comes once in one piece and once in nine small ones, because the cut must not
  // depend on how it arrives.
  for (const command of ['printf 123456789', 'for n in 1 2 3 4 5 6 7 8 9; do printf $n; sleep 0.01; done']) {
    for (const [maxOutput, expected] of cases) {
      assert.equal((await runChild('sh', ['-c', command], { maxOutput })).stdout, expected);
    }
  }
});

test('lines end at line feeds alone, wherever the stream was cut', () => {
  const lines: string[] = [];
  const split = splitLines((line) => lines.push(line));
  // Single bytes tear every multi-byte character apart, so the splitter has to carry the rest over
  // to the next write. The last line comes only with end.
  for (const byte of Buffer.from('一\u2028二\n\n三')) split.write(Buffer.from([byte]));
  split.end();
  assert.deepEqual(lines, ['一\u2028二', '', '三']);
});

test('processes change a shared file one after another', async (t) => {
  const file = path.join(tempDir(t), 'count');
  fs.writeFileSync(file, '0');
  // Each round reads the number, adds one and writes it back. Without the lock two processes could
  // read the same number and lose a step; three times fifty rounds must give 150.
  const add = `const { withFileLock } = await import('#common'); const fs = await import('node:fs');
    for (let i = 0; i < 50; i++) withFileLock(process.argv[1], () => fs.writeFileSync(process.argv[1], String(Number(fs.readFileSync(process.argv[1], 'utf8')) + 1)));`;
  const runs = [1, 2, 3].map(() => runChild(process.execPath, ['--input-type=module', '-e', add, file]));
  for (const run of await Promise.all(runs)) assert.equal(run.code, 0, run.stderr);
  withFileLock(file, () => assert.equal(fs.readFileSync(file, 'utf8'), '150'));
});

test('only what is or spells a number counts as one', () => {
  for (const value of [5, '5', ' 5 ']) assert.equal(numberOf(value), 5);
  // Number would turn the empty string and null into 0, true into 1 and [5] into 5; numberOf takes
  // none of them.
  for (const value of ['', ' ', '5 min', null, undefined, true, [5]]) assert.equal(numberOf(value), Number.NaN);
  // What is no number, and zero, gives the default 30. 2.9 is rounded down to 2, -3 is raised to
  // 1, and what exceeds 500 becomes 500.
  const named = [undefined, 'x', '0', 2.9, '-3', 1000, Infinity];
  assert.deepEqual(
    named.map((value) => countWithin(value, 30, 500)),
    [30, 30, 30, 2, 1, 500, 500],
  );
});

test('route patterns match whole segments', () => {
  const match = pathMatcher('/cap/:id/invoke');
  assert.deepEqual(match('/cap/pump%20status/invoke'), { id: 'pump status' });
  // A lone percent sign is no valid escape; it has to count as no match and must not throw.
  for (const path of ['/cap//invoke', '/cap/a/b/invoke', '/cap/a/invoke/', '/cap/%/invoke'])
    assert.equal(match(path), null);
});

test('a download that is resumed gets the whole file when it has changed', async (t) => {
  const file = path.join(tempDir(t), 'a.txt');
  fs.writeFileSync(file, 'first');
  const url = await serve(t, (req, res) => void sendFile(req, res, file));
  const etag = (await fetch(url)).headers.get('etag')!;
  const resume = async () => {
    // if-range asks for the rest only while the tag still fits. Byte 2 onwards of first is rst;
    // after the change the whole new text comes with status 200.
    const reply = await fetch(url, { headers: { range: 'bytes=2-', 'if-range': etag } });
    return [reply.status, await reply.text()];
  };
  assert.deepEqual(await resume(), [206, 'rst']);
  fs.writeFileSync(file, 'second');
  assert.deepEqual(await resume(), [200, 'second']);
});

test('byte ranges', () => {
  // The size is 10, so the last byte is 9. '-3' means the last three bytes, 7 to 9; an end of 99
  // is drawn back to 9; a start at 10 lies behind the file. An unknown unit counts as no range.
  const cases: [string | undefined, ReturnType<typeof requestedRange>][] = [
    [undefined, null],
    ['bytes=0-3', { start: 0, end: 3 }],
    ['bytes=4-', { start: 4, end: 9 }],
    ['bytes=-3', { start: 7, end: 9 }],
    ['bytes=5-99', { start: 5, end: 9 }],
    ['bytes=10-', 'unsatisfiable'],
    ['items=1-2', null],
  ];
  for (const [header, expected] of cases) assert.deepEqual(requestedRange(header, 10), expected, header);
});

test('on a full disk a log keeps its whole lines and no half one', (t) => {
  const file = path.join(tempDir(t), 'log.jsonl');
  appendLine(file, { n: 1 });
  const { writeSync } = fs;
  // Plays a disk that takes five bytes of a write and no more. The real function was taken out
  // before, so the mock does not call itself.
  const full = t.mock.method(fs, 'writeSync', (handle: number, data: Uint8Array) =>
    writeSync(handle, data.subarray(0, 5)),
  );
  assert.throws(() => appendLine(file, { n: 2 }), /only 5 of \d+ bytes written/);
  full.mock.restore();
  appendLine(file, { n: 3 });
  // The five bytes are gone without even an empty line, so the failed append has taken back what
  // it had written.
  assert.equal(fs.readFileSync(file, 'utf8'), '{"n":1}\n{"n":3}\n');
});
