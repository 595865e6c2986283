/*
 * Starts the launch scripts as child processes, the way a person would, and judges them by what
 * they print, their exit codes and what answers on their ports. `launcher` prepares a folder and
 * an environment for the web client and the lab's set, while the desktop program gets its settings
 * from its own fixture. Ports are asked for anew in each test, so that services already running on
 * the machine don't get in the way.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { startProgram } from '#tests/service';
import { freePort, serve, tempDir } from '#tests/support';
import { desktopOf } from '../apps/desktop/host-tests/desktop.fixture.ts';
import { readVariables } from './web-local.ts';

/**
 * `run` waits for the script to end, `begin` leaves it running. Both read the same `env` object
 * when they are called, so a test can change a variable between two starts.
 */
function launcher(t: TestContext, name: string) {
  const folder = tempDir(t);
  const script = path.join(import.meta.dirname, `${name}.ts`);
  const { PATH, TMPDIR } = process.env;
  // Made from nothing instead of copied from `process.env`, so that ports or keys set on the
  // machine don't decide the result.
  const env: NodeJS.ProcessEnv = { PATH, TMPDIR, HOME: folder, DAVUDOV_INSTALL_DIR: folder };
  return {
    folder,
    env,
    begin: () => startProgram(script, env, codeRoot),
    async run(...args: string[]) {
      const result = await runChild(process.execPath, [script, ...args], { env, cwd: codeRoot, timeoutMs: 600_000 });
      return { code: result.code, said: result.stdout + result.stderr };
    },
  };
}

test('a file of variables is taken line by line, as it stands', () => {
  // Only the first `=` divides, so `a=b` is a value. Comments, even after a byte order mark, and
  // lines without a name or a `=` are dropped. Quotes and the space before them stay, space at the
  // end goes, and the last of two equal names wins.
  const text = '\uFEFF# WEB_PORT=1\n\n  WEB_LLM_MODEL=a=b  \r\n=x\nno value\nKEY= "q" \nKEY2=\nWEB_LLM_MODEL=last=1';
  assert.deepEqual(readVariables(text), { WEB_LLM_MODEL: 'last=1', KEY: ' "q"', KEY2: '' });
});

test('the web client starts with the variables of its file', async (t) => {
  const { folder, env, run, begin } = launcher(t, 'web-local');
  // Has to come first: the example that is read below appears in the fresh folder during this run.
  const missing = await run();
  assert.equal(missing.code, 2);
  assert.match(missing.said, /^找不到 .*web-local\.env；先复制 var\/web-local\.env\.example 并填/);
  const port = await freePort();
  const example = fs.readFileSync(path.join(folder, 'var/web-local.env.example'), 'utf8');
  env.WEB_ENV_FILE = path.join(folder, 'mine.env');
  // Contradicts the port in the file on purpose. The page is then fetched from the file's port,
  // which shows that the file wins over the environment.
  env.WEB_PORT = '1';
  fs.writeFileSync(env.WEB_ENV_FILE, `${example}WEB_PORT=${port}\nWEB_LLM_KEY=secret\nWEB_LLM_MODEL=m`);
  const program = begin();
  t.after(program.kill);
  await program.line(/^\[davudov-web\] .* 监听/);
  assert.equal((await fetch(`http://127.0.0.1:${port}/shell.html`)).status, 200);
  await program.line(/^\[web-local\] 模型 m @ -$/);
  assert.doesNotMatch(program.output.join('\n'), /secret/);
  assert.equal(await program.stop(), 0);
});

test('the lab’s set starts once and stops', async (t) => {
  const ports = [await freePort(), await freePort()].map(String);
  const { run } = launcher(t, 'start-davudov');
  // The two spellings show that the case of an option's name doesn't matter.
  const on = ['-mockport', ports[0]!, '-WebPort', ports[1]!];
  // The services outlive the run that starts them, so stopping them is arranged before the first
  // start, in case a check fails.
  t.after(() => run(...on, '-Stop'));
  const [gateway, pages] = ports.map((port) => `http://127.0.0.1:${port}`);
  const first = await run(...on, '-WithEngine');
  assert.match(
    first.said,
    /启动 mock \.\.\. OK .*\n {2}启动静态页 \.\.\. OK .*\n {2}未找到物联组件目录，跳过 Engine\n/,
  );
  assert.ok((await (await fetch(`${pages}/shell.html`)).text()).includes(gateway!));
  const second = await run(...on);
  assert.match(second.said, /mock 已在运行 \(:\d+\)\n {2}静态页已在运行/);
  const stopped = await run(...on, '-Stop');
  assert.match(stopped.said, /已停止 mock \(:\d+\)\n {2}已停止 web \(:\d+\)\n/);
  await assert.rejects(fetch(gateway!));
  // With nothing left to stop, no line about a stopped service may stand between the heading and
  // the closing remark.
  assert.match((await run(...on, '-Stop')).said, /^== 停止服务 ==\n物联组件如需停止/);
  assert.equal((await run('-Ports')).code, 2);
});

test('the desktop program runs from the working copy, on ports of its own', async (t) => {
  const { settings, page, gateway, pages, folder } = await desktopOf(t);
  const { port: mockPort } = new URL(gateway);
  const { port: webPort } = new URL(pages);
  const script = path.join(import.meta.dirname, 'dev-client.ts');
  // Without this setting the program must choose the folder for user data itself, which is checked
  // below.
  const { DAVUDOV_USERDATA: _, ...env } = settings;
  const program = startProgram(script, env, codeRoot, ['-MockPort', mockPort, '-WebPort', webPort]);
  t.after(program.kill);
  assert.equal((await page()).url(), `${pages}/shell.html`);
  assert.ok(fs.existsSync(path.join(folder, 'install/var/dev-userdata')));
  assert.equal(await program.stop(), 0);

  // The port is held by a server in this test's own process, hence `process.pid` in the expected
  // message.
  const taken = new URL(await serve(t, (_, res) => res.end())).port;
  const refused = startProgram(script, env, codeRoot, ['-WebPort', taken, '-MockPort', mockPort]);
  await refused.line(new RegExp(`^\\[dev\\] 端口 ${taken} 已被占用（PID ${process.pid}）；`));
  assert.equal(await refused.exited, 1);
});
