/*
 * Starts the workbench with a small script in place of the agent runtime and follows one run:
 * nothing without the switch, then a start, the token file, the arguments and environment the
 * child saw, and the cleanup after `stop`.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { isPrivate, setEnv, tempDir, until } from '#tests/support';
import { createWorkbench } from './workbench.ts';

/**
 * Writes what it was given into its working folder, prints an address with a token as the runtime
 * would, and stays alive through the interval until it is killed.
 */
const RUNTIME = `import fs from 'node:fs';
fs.writeFileSync('start.json', JSON.stringify({ args: process.argv.slice(2), env: process.env }));
console.log('Open http://127.0.0.1:18700/?lang=zh&token=ab_C-1 in a browser');
setInterval(() => {}, 1000);`;

test('the agent runtime’s own pages start only on request, without the operator’s secrets', async (t) => {
  const folder = tempDir(t);
  const [dsh, home, workspace] = ['dsh', 'dsh-home', 'workspace'].map((name) => path.join(folder, name)) as [
    string,
    string,
    string,
  ];
  setEnv(t, { DAVUDOV_INSTALL_DIR: folder, DAVUDOV_WORKSPACE: workspace, DAVUDOV_DSH_UI: undefined });
  setEnv(t, { ENV_TOKEN: 'secret', DEEPSEEK_API_KEY: 'model-key', DAVUDOV_MOCK: undefined });
  for (const place of [path.join(dsh, 'bin'), home]) fs.mkdirSync(place, { recursive: true });
  fs.writeFileSync(path.join(dsh, 'package.json'), '{"type":"module","bin":"bin/start.js"}');
  fs.writeFileSync(path.join(dsh, 'bin/start.js'), RUNTIME);
  const token = path.join(home, 'web-token.txt');
  fs.writeFileSync(token, 'of an earlier run');
  const logged: string[] = [];
  const workbench = createWorkbench('http://127.0.0.1:7', (...words) => logged.push(words.join(' ')));
  t.after(workbench.stop);

  workbench.startDshWeb();
  // Without `DAVUDOV_DSH_UI` nothing starts, yet the token of the earlier run is gone.
  assert.ok(!fs.existsSync(token));
  process.env.DAVUDOV_DSH_UI = '1';
  workbench.startDshWeb();
  // This line is logged after the token file has been written, so the file can be read at once.
  await until('the workbench', () => logged.includes('dsh-web up on 18700'));
  assert.equal(fs.readFileSync(token, 'utf8'), 'ab_C-1');
  assert.ok(isPrivate(token));
  const { args, env } = JSON.parse(fs.readFileSync(path.join(workspace, 'start.json'), 'utf8'));
  // After `--profile web --patch` the patch's path stands at index 3. It is taken out because it
  // can't be known beforehand, and its content is checked by itself.
  const [patch] = args.splice(3, 1);
  const where = ['--port', '18700', '--host', '127.0.0.1', '--no-open', '--public-url', 'http://127.0.0.1:18700'];
  assert.deepEqual(args, ['--profile', 'web', '--patch', ...where]);
  assert.match(fs.readFileSync(patch, 'utf8'), /DAVUDOV_MOCK: "http:\/\/127\.0\.0\.1:7"/);
  assert.deepEqual([env.DSH_HOME, env.DEEPSEEK_API_KEY, env.ENV_TOKEN], [home, 'model-key', undefined]);
  workbench.stop();
  await until('its end', () => logged.some((line) => line.startsWith('dsh-web exited')));
  // The patch is discarded before the exit is logged, so no further wait is needed.
  assert.ok(!fs.existsSync(patch));
});
