/*
 * Tests `doctor` and `prepare` through `dev`, by the exit code, the words printed and the files
 * left behind. Each test builds its own working copy with `machine` and changes it step by step,
 * so later calls in a test rest on what the earlier ones left. The installed client is a few small
 * files under `local/`, there only once `installClient` has run.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { hasProgram, needs } from '#tests/support';
import { testSlots } from '../slots.fixture.ts';

const EXECUTABLE = process.platform === 'win32' ? 'node.exe' : 'node';

/** A working copy, under git where there is one, and a machine on which programs may be installed. */
async function machine(t: TestContext) {
  const slots = await testSlots(t);
  const { folder } = slots;
  const at = (...parts: string[]) => path.join(folder, ...parts);
  const write = (name: string, text: string) => {
    fs.mkdirSync(path.dirname(at(name)), { recursive: true });
    fs.writeFileSync(at(name), text);
  };
  // Without git the `prepare` tests still find their exclude list, because `ensureGitExclude`
  // falls back to `.git/info/exclude`.
  if (hasProgram('git')) execFileSync('git', ['init', '-q', '-b', 'main', folder]);
  write('version.json', '{"version": "0.8.10"}');
  write('package.json', '{"version": "0.8.10"}');
  const client = 'local/DavudovTarnello/resources/app';
  return {
    ...slots,
    at,
    write,
    client,
    // One version behind the source, so that installing it turns the version check into a `warn`.
    // Plain words will do as contents: the runtime files are looked for and copied, not run.
    installClient() {
      write(`${client}/version.json`, '{"version": "0.8.9"}');
      write(`${client}/dsh/bin/dsh.js`, 'runtime');
      write(`${client}/runtime/${EXECUTABLE}`, 'executable');
    },
  };
}

test('the doctor says what is missing and what blocks', needs('git'), async (t) => {
  const { dev, write, installClient } = await machine(t);
  write('config/model.json', '{"apiKey": "<your key>"}');
  // Sorted as text, 0.8.9 would come after 0.8.10; the expected `dist 0.8.10` proves a comparison
  // by numbers. The `.part` file below must not count as 0.9.0.
  for (const version of ['0.8.9', '0.8.10']) write(`dist/qz-tarnello-${version}-win-x64.exe`, '');
  write('dist/qz-tarnello-0.9.0-win-x64.exe.part', '');
  const bare = await dev('doctor');
  assert.equal(bare.code, 0, bare.said);
  assert.match(bare.said, /版本一致：源码 0\.8\.10 · package 0\.8\.10 · dist 0\.8\.10 · 已安装 —/);
  // The repository has no commit yet, so `git log` fails and `?` stands in for the head.
  assert.match(bare.said, /\[ok\] {3}Git 工作区：main @ \?，\d+ 个未提交改动/);
  assert.match(bare.said, /\[warn\] 模型密钥：没有可用 API Key\n {11}→ /);
  assert.match(bare.said, /\[dev doctor\] 11 项：0 阻断 \/ \d 提醒/);

  installClient();
  write('config/model.json', '{"apiKey": "secret-key"}');
  const installed = await dev('doctor');
  assert.match(installed.said, /\[warn\] 版本一致：.* 已安装 0\.8\.9\n {11}→ 源码与已安装客户端不同版本/);
  assert.match(installed.said, /\[ok\] {3}DSH 运行时：已安装客户端 → /);
  assert.match(installed.said, /模型密钥：已配置（仓库 config\/model\.json）/);
  assert.doesNotMatch(installed.said, /secret-key/);
  // Now `package.json` and `version.json` differ, which blocks, whereas the client's other version
  // only warned.
  write('package.json', '{"version": "0.8.9"}');
  assert.equal((await dev('doctor')).code, 1);
});

test('the agent runtime comes from the installed client, once', async (t) => {
  const { dev, at, installClient } = await machine(t);
  const nothing = await dev('prepare');
  assert.equal(nothing.code, 1);
  assert.match(nothing.said, /\[dev\] 找不到可用的 DSH 运行时。\n.*已安装客户端.*\n.*DSH 安装.*\n.*DAVUDOV_DSH_BIN/);

  installClient();
  const first = await dev('prepare');
  assert.match(first.said, /已写入 \.git\/info\/exclude：dsh\/ runtime\/ dsh-home\/\n/);
  assert.match(first.said, new RegExp(`完成：dsh 复制 ✓ · ${EXECUTABLE} ✓ · dsh-home ✓`));
  // A marker that no source holds: it outlives a plain `prepare` and goes when `--force` replaces
  // the folder.
  fs.writeFileSync(at('dsh/own.txt'), '');
  const exclude = fs.readFileSync(at('.git/info/exclude'), 'utf8');
  assert.match((await dev('prepare')).said, /^\[dev prepare\] dsh 已存在：/);
  // The second run finds its lines in the list and adds nothing.
  assert.equal(fs.readFileSync(at('.git/info/exclude'), 'utf8'), exclude);
  assert.ok(fs.existsSync(at('dsh/own.txt')));

  await dev('prepare', '--force');
  assert.equal(fs.existsSync(at('dsh/own.txt')), false);
});

test('a link to the installed client is removed without what it leads to', async (t) => {
  const { dev, at, client, installClient } = await machine(t);
  installClient();
  assert.match((await dev('prepare', '--link')).said, /完成：dsh 联接 ✓/);
  assert.equal(fs.realpathSync(at('dsh')), at(client, 'dsh'));
  assert.match((await dev('prepare', '--force')).said, /完成：dsh 复制 ✓/);
  // Replacing the link must not have emptied the client's folder.
  assert.ok(fs.existsSync(at(client, 'dsh/bin/dsh.js')));

  await dev('prepare', '--force', '--link');
  // The link in the working copy now leads nowhere, but its name is still taken. A plain `prepare`
  // therefore keeps it and fails at the final check, although the DSH installation offers a
  // source; `--force` then replaces it with a copy.
  fs.rmSync(at(client), { recursive: true });
  fs.mkdirSync(at('local/Programs/DSH/resources/app.asar.unpacked/dsh/bin'), { recursive: true });
  fs.writeFileSync(at('local/Programs/DSH/resources/app.asar.unpacked/dsh/bin/dsh.js'), '');
  assert.match((await dev('prepare')).said, /\[dev\] prepare 后校验失败：.*dsh\.js 不存在/);
  await dev('prepare', '--force');
  // With both installations gone, the copy in the working copy is the last source, and the refusal
  // must leave it in place.
  fs.rmSync(at('local'), { recursive: true });
  const only = await dev('prepare', '--force');
  assert.equal(only.code, 1);
  assert.match(only.said, /仓库随包 dsh 是唯一可用来源，无法自我重建/);
  assert.ok(fs.existsSync(at('dsh/bin/dsh.js')));
});
