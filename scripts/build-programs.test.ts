/*
 * Checks when the agent and the tool server run from their bundles and when from their sources. A
 * copy of the project is built, and the bundles are then altered so that their messages give away
 * which of the two ran. After that a shared source is changed in time and in size, without
 * building again.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { codeRoot, runChild } from '#common';
import { tempDir } from '#tests/support';

test('the programs of a turn run as they were built, until one of their sources changes', async (t) => {
  // The space in the name puts the handling of paths to the test as well.
  const project = path.join(tempDir(t), 'my project');
  const place = (name: string) => path.join(project, name);
  const copied = ['packages', 'apps/agent', 'plugins', 'scripts/lib', 'scripts/build-programs.ts'];
  for (const name of [...copied, 'package.json', 'package-lock.json']) {
    // Leaving out each `dist` folder makes the copy start without bundles.
    const filter = (source: string) => path.basename(source) !== 'dist';
    fs.cpSync(path.join(codeRoot, name), place(name), { recursive: true, filter });
  }
  fs.symlinkSync(path.join(codeRoot, 'node_modules'), place('node_modules'), 'junction');
  fs.mkdirSync(place('config'));
  fs.writeFileSync(place('config/services.json'), '{"data":{"base":"http://data.example","apiKey":"k"}}');
  const { PATH } = process.env;
  // No `DEEPSEEK_API_KEY` is given, so the agent stops with a message that can be compared.
  const env = { PATH, HOME: project, DAVUDOV_USERDATA: place('user') };
  const run = (...args: string[]) => runChild(process.execPath, args, { cwd: project, env });
  const said = async () => {
    const [server, agent] = [await run('plugins/ask-user/mcp/server'), await run('apps/agent/main.mjs', 'hi')];
    return [server.stderr.trim(), agent.stderr.trim()];
  };
  const ready = '[davudov-mcp] ready  capability=http://data.example (data) app=demo-app';
  const noKey = 'MISSING_CREDENTIAL: no API key, DEEPSEEK_API_KEY is empty';
  assert.deepEqual(await said(), [ready, noKey], 'nothing is built');

  const built = await run('scripts/build-programs.ts');
  assert.deepEqual([built.code, built.stderr], [0, '']);
  for (const file of fs.globSync('apps/agent/dist/**/*.mjs', { cwd: project })) {
    const text = fs.readFileSync(place(file), 'utf8');
    // Only the bundles say 'bundled'; the sources keep their wording.
    fs.writeFileSync(place(file), text.replace('] ready', '] bundled').replace(': no API', ': bundled API'));
  }
  const bundled = [ready.replace('ready', 'bundled'), noKey.replace('no API', 'bundled API')];
  assert.deepEqual(await said(), bundled);

  const shared = place('packages/common/src/text.ts');
  const text = fs.readFileSync(shared, 'utf8');
  // The same text again: the size stays, but the file is now newer than the build.
  fs.writeFileSync(shared, text);
  assert.deepEqual(await said(), [ready, noKey], 'a source is newer');
  fs.writeFileSync(shared, `${text}\n`);
  // With its time set to 1970 the file looks older than the build, so only the size, one character
  // more than recorded, tells of the change.
  fs.utimesSync(shared, 0, 0);
  assert.deepEqual(await said(), [ready, noKey], 'an older version of a source was put back');
  fs.writeFileSync(shared, text);
  fs.utimesSync(shared, 0, 0);
  // Size and time both fit the record again, so the old bundles are used without a new build.
  assert.deepEqual(await said(), bundled);
});
