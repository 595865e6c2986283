/*
 * Uses the installed client as a person would, on Windows machines that the lab provides. A shared
 * helper gives each test its own folder, ports and machine, and functions to start programs and
 * wait for what they say. One test has a scripted model write a file through the chat; the other
 * steers the desktop program by files in a shared folder and follows it in a log. Without an
 * opened lab both are skipped.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isPortFree } from '#common';
import { read } from '#tests/chat';
import { modelScript, startModel } from '#tests/doubles/model';
import type { TestGateway } from '#tests/gateway';
import { freePort, tempDir, until } from '#tests/support';
import { onWindows, openedLab } from './lab.ts';

const lab = openedLab();
/**
 * With a lab this is `false` and the tests run; otherwise the text is the reason shown for
 * skipping.
 */
const options = { skip: !lab && 'scripts/ci/windows.ts starts it' };

/** A new user's client on a machine of its own, and what it says. */
async function installedClient(t: TestContext, name: string) {
  const folder = tempDir(t);
  const machine = lab!.machine(name);
  t.after(machine.end);
  const ports = { gateway: await freePort(), pages: await freePort() };
  // The client gets paths in the form Windows uses, while the test reads the same files through
  // `folder`.
  const at = (...parts: string[]) => onWindows(path.join(folder, ...parts));
  // The folder names hold a space and Chinese characters on purpose, so that quoting and encoding
  // are tried as well.
  const env = {
    DAVUDOV_USERDATA: at('张 三'),
    DAVUDOV_WORKSPACE: at('工作 区'),
    MOCK_PORT: String(ports.gateway),
    WEB_PORT: String(ports.pages),
    DAVUDOV_MOCK_PORT: String(ports.gateway),
    DAVUDOV_WEB_PORT: String(ports.pages),
  };
  const output = path.join(folder, 'output');
  // The promise gives the exit code once the program ends, so a caller may wait for it or go on
  // while the program runs. Values in `more` win over the common ones.
  const start = (args: string[], more: Record<string, string> = {}) =>
    new Promise<number | null>((resolve) => {
      machine.start(args, { env: { ...env, ...more }, output }).on('exit', resolve);
    });
  // When the wait fails, the whole output goes into the message, since the machine's folder is
  // temporary.
  const says = (pattern: RegExp) =>
    until(String(pattern), () => pattern.test(fs.readFileSync(output, 'utf8')), LONGEST_MS).catch((fault) =>
      assert.fail(`${fault}\n${fs.readFileSync(output, 'utf8')}`),
    );
  const areFree = async () => (await isPortFree(ports.gateway)) && (await isPortFree(ports.pages));
  return { folder, at, env, ports, start, says, areFree };
}

const LONGEST_MS = 5 * 60_000;

test('the client starts and answers, in folders with Chinese names', options, async (t) => {
  const model = await startModel(t);
  const { folder, ports, start, says } = await installedClient(t, 'start');
  // The promise is left alone because the client keeps running; the machine's end after the test
  // stops it.
  void start(['scripts/run.mjs', 'scripts/start.ts'], { DEEPSEEK_BASE_URL: model.url, DEEPSEEK_API_KEY: 'key' });
  await says(/Tarnello runs/);
  const gateway = { url: `http://127.0.0.1:${ports.gateway}` } as TestGateway;
  const write = { tool: 'write', input: { file_path: '报告/水位.txt', content: '1.42' } };
  // The message itself carries the script for the model double: first the call of the write tool,
  // then the closing answer.
  const turn = read(gateway, '/chat/stream', { message: modelScript(write, '写好了') });
  assert.equal((await turn.see('done')).answer, '写好了');
  // Reading the file from this side shows that the tool really wrote into the workspace, beyond
  // what the answer claims.
  assert.equal(fs.readFileSync(path.join(folder, '工作 区/报告/水位.txt'), 'utf8'), '1.42');
  assert.equal((await fetch(`http://127.0.0.1:${ports.pages}/shell.html`)).status, 200);
});

test('the desktop program keeps to one window, and goes on beside the clock when that closes', options, async (t) => {
  const { folder, at, start, areFree } = await installedClient(t, 'desktop');
  const events = () => fs.readFileSync(path.join(folder, 'log'), 'utf8');
  // The log may not exist yet when the first wait begins, so that is asked before reading. Each
  // wait searches the whole log from its start, so a pattern for a repeated event must include
  // what came before it.
  const happens = (pattern: RegExp) =>
    until(String(pattern), () => fs.existsSync(path.join(folder, 'log')) && pattern.test(events()), LONGEST_MS);
  const does = (what: string, text = '') => fs.writeFileSync(path.join(folder, what), text);
  const programs = path.dirname(lab!.edge);
  const env = { DESK: at(), DAVUDOV_BROWSER: onWindows(lab!.edge), WINEPATH: onWindows(programs) };
  // The promise is kept for the end, where it shows that the first program closed with code 0.
  const ended = start(['apps/desktop/main.ts'], env);
  await happens(/^window\r?\n(.*\n)*shows http.*shell\.html/m);
  await happens(/icon .*"label"/);
  // The menu is read from the log so that the entry for quitting can be chosen by its label, not
  // by a fixed position.
  const menu = JSON.parse(/icon (\{"menu".*)/.exec(events())![1]!).menu as { label?: string }[];

  // The second start must end by itself with 0 while the first goes on and brings its window to
  // the front.
  assert.equal(await start(['apps/desktop/main.ts'], { ...env, SECOND: '1' }), 0, 'a second start');
  await happens(/to the front/);
  does('close');
  await happens(/page out of sight/);
  does('click', '{"click":true}');
  // A window was already logged at the start, so the pattern asks for one after the page went out
  // of sight.
  await happens(/page out of sight(.*\n)*window/);
  does('click', JSON.stringify({ item: menu.findIndex(({ label }) => label === '退出') }));
  assert.equal(await ended, 0);
  // Free ports show that the gateway and the page server ended together with the program.
  assert.ok(await areFree());
});
