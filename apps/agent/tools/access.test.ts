import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { needs, notOnWindows, tempDir } from '#tests/support';
import { agentBench } from '../bench.fixture.ts';
import { scriptTool } from './scripts.ts';

test('file tools stay in the workspace unless the turn has full access', notOnWindows, async (t) => {
  const { run, workspace } = await agentBench(t);
  const outside = path.join(tempDir(t), 'secret.txt');
  fs.writeFileSync(outside, 'secret');
  fs.symlinkSync(outside, path.join(workspace, 'link.txt'));
  const beside = `../${path.basename(workspace)}.txt`; // other tests have their folders there too
  const script = [
    [
      { tool: 'read', input: { file_path: outside } },
      { tool: 'read', input: { file_path: 'link.txt' } },
      { tool: 'write', input: { file_path: beside, content: 'x' } },
      { tool: 'grep', input: { pattern: 'secret' } },
      { tool: 'bash', input: { command: 'echo "$PWD"' } },
    ],
    'done',
  ];
  const kept = await run(script);
  assert.deepEqual(
    kept.results.map((result) => result.replace(/^error: .*(在工作区之外).*/, '$1')),
    ['在工作区之外', '在工作区之外', '在工作区之外', 'completed: 没有找到', 'error: 没有名为 bash 的工具'],
  );
  const free = await run(script, { env: { DSH_PERMISSION_MODE: 'danger-full-access' } });
  assert.deepEqual([free.results[0], free.results[4]], ['completed: secret', `completed: ${workspace}\n`]);
  fs.rmSync(path.join(workspace, beside));
});

test('the client keeps its own folders closed, also in a workspace around them', notOnWindows, async (t) => {
  const { model, run, workspace } = await agentBench(t);
  const place = (...parts: string[]) => path.join(workspace, 'client', ...parts);
  for (const folder of ['var/tmp', 'var/approvals', 'notes']) fs.mkdirSync(place(folder), { recursive: true });
  for (const file of ['var/approvals/a.json', '.env', '.npmrc']) fs.writeFileSync(place(file), 'pending');
  fs.symlinkSync(place('var'), path.join(workspace, 'link'));
  const env = {
    DAVUDOV_CLOSED_FOLDERS: ['var', 'config', '*'].map((name) => place(name)).join(path.delimiter),
    DAVUDOV_TMP: place('var/tmp'),
  };
  const ledger = 'client/var/approvals/a.json';
  const script = [
    [
      { tool: 'edit', input: { file_path: ledger, old_string: 'pending', new_string: 'approved' } },
      { tool: 'read', input: { file_path: 'link/approvals/a.json' } },
      { tool: 'write', input: { file_path: 'client/config/new.json', content: '{}' } },
      { tool: 'ls', input: { path: 'client/var' } },
      { tool: 'grep', input: { pattern: 'pending' } },
      { tool: 'write', input: { file_path: 'client/var/tmp/a', content: 'a' } },
      { tool: 'write', input: { file_path: 'client/notes/a', content: 'a' } },
      { tool: 'script', input: { code: `console.log(require('fs').readFileSync('${ledger}', 'utf8'))` } },
    ],
    'done',
  ];
  const { results } = await run(script, { env });
  assert.deepEqual(
    results.map((result) => result.replace(/^error: .*(客户端自己的文件).*/, '$1')),
    [
      ...Array.from({ length: 4 }, () => '客户端自己的文件'),
      'completed: 没有找到',
      'completed: 已写入 client/var/tmp/a',
      'completed: 已写入 client/notes/a',
      'error: 没有名为 script 的工具',
    ],
  );
  assert.equal(fs.readFileSync(place('var/approvals/a.json'), 'utf8'), 'pending');
  assert.match(JSON.stringify(model.requests[0]!.body.system), /不能运行脚本/, 'the model can say why');
  const free = await run(script, { env: { ...env, DSH_PERMISSION_MODE: 'danger-full-access' } });
  assert.equal(free.results[0], `completed: 已修改 ${ledger}`);
  const around = ['.', '*'].map((name) => path.join(workspace, '..', name)).join(path.delimiter);
  const within = await run(script, { env: { ...env, DAVUDOV_CLOSED_FOLDERS: around } });
  assert.equal(within.results[1], 'completed: approved', 'a workspace in a closed folder is open');
});

test('scripts work in the workspace and reach nothing else', async (t) => {
  const { run } = await agentBench(t);
  const outside = path.join(tempDir(t), 'secret.txt');
  fs.writeFileSync(outside, 'secret');
  const attempt = (what: string) =>
    `try { console.log(${what}) } catch (error) { console.log(error.code ?? error.name) }`;
  const code = `
    import fs from 'node:fs';
    import { spawnSync } from 'node:child_process';
    fs.writeFileSync('a.txt', String(6 * 7));
    console.log(fs.readFileSync('a.txt', 'utf8'));
    ${attempt(`fs.readFileSync(${JSON.stringify(outside)}, 'utf8')`)}
    ${attempt(`fs.writeFileSync('../new.txt', '')`)}
    ${attempt(`spawnSync('ls').status`)}
    ${attempt('process.kill(process.ppid)')}
    ${attempt("new (process.getBuiltinModule('node:sqlite').DatabaseSync)('../new.db')")}
    console.log(process.env.DEEPSEEK_API_KEY);
    await fetch('http://127.0.0.1:9').catch((error) => console.log(error.cause?.code ?? error.message));`;
  const script = (...codes: string[]) => [codes.map((one) => ({ tool: 'script', input: { code: one } })), 'done'];
  const done = await run(script(code, "console.log('begun'); throw new Error('wrong')"));
  assert.deepEqual(done.results[0]!.trim().split('\n').slice(0, 7), [
    'completed: 42',
    ...['ERR_ACCESS_DENIED', 'ERR_ACCESS_DENIED', 'ERR_ACCESS_DENIED', 'TypeError', 'TypeError', 'undefined'],
  ]);
  assert.match(done.results[0]!, /fetch failed|ERR_ACCESS_DENIED\n$/);
  assert.match(done.results[1]!, /^error: begun\n.*wrong.*（退出码 1）$/s);
});

test('no link leads a script out of the workspace, wherever it is moved', notOnWindows, async (t) => {
  const { run, workspace } = await agentBench(t);
  const place = (...parts: string[]) => path.join(workspace, ...parts);
  const beside = path.basename(tempDir(t));
  for (const folder of ['node_modules/.bin', 'node_modules/a', 'data'])
    fs.mkdirSync(place(folder), { recursive: true });
  fs.writeFileSync(place('node_modules/a/cli.js'), '');
  const once = async (code: string) => (await run([{ tool: 'script', input: { code } }, 'done'])).results[0]!;

  const harmless = { 'node_modules/.bin/a': '../a/cli.js', latest: 'data', '.#notes.md': 'me@desk.1' };
  for (const [link, target] of Object.entries(harmless)) fs.symlinkSync(target, place(link));
  const copy = `
    import fs, { cpSync } from 'node:fs';
    for (const copy of [cpSync, fs.cpSync]) {
      try { copy('node_modules', 'copy', { recursive: true }) } catch (error) { console.log(error.code) }
    }
    fs.cpSync('node_modules/a', 'b', { recursive: true });
    console.log(fs.readdirSync('b').join());`;
  assert.equal(await once(copy), 'completed: ERR_ACCESS_DENIED\nERR_ACCESS_DENIED\ncli.js\n', 'it makes none itself');

  const waysOut = [tempDir(t), place('data'), '.', '../data', `../${beside}/a`];
  for (const target of waysOut) {
    fs.symlinkSync(target, place('node_modules/link'));
    assert.match(await once('console.log(1)'), /^error: .*链接 node_modules\/link 走到工作区之外/, target);
    fs.rmSync(place('node_modules/link'));
  }
  const starred = { folder: place('da*'), free: false, closed: [], temporary: '' };
  await assert.rejects(async () => scriptTool(starred, 1000).run({ code: '' }), /路径里有 \*/, 'a name for others too');
});

test('commands are for bash, and of a long output the end stays too', needs('bash'), async (t) => {
  const { run } = await agentBench(t);
  const commands = ['set -o pipefail; [[ a == a ]] && echo yes', 'seq 1 400000; echo broken >&2; exit 3', 'env'];
  const done = await run([commands.map((command) => ({ tool: 'bash', input: { command } })), '好'], {
    env: { DSH_PERMISSION_MODE: 'danger-full-access', DAVUDOV_DATA_KEY: 'secret', OF_THE_USER: 'yes' },
  });
  assert.equal(done.results[0], 'completed: yes\n');
  assert.match(done.results[1]!, /^error: 1\n2\n.*中间已省略.*\n400000\n\nbroken\n\n（退出码 3）$/s);
  assert.ok(done.results[1]!.length < 51_000);
  assert.match(done.results[2]!, /^OF_THE_USER=yes$/m);
  assert.doesNotMatch(done.results[2]!, /API_KEY|DATA_KEY/, 'what a command prints is shown and stored');
});
