/*
 * Damages settings files on disk beneath a running gateway and follows the `damage` text that the
 * matching pages return. The first test goes through whole files that are cut off, from the
 * warning to the save that ends it; the second takes sound JSON with an impossible value and a
 * folder that has vanished.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { test } from 'node:test';
import { startGateway } from '#tests/gateway';

const TASK = { name: '巡检', prompt: '看看水泵', expression: '每天 9:00' };

test('settings that can’t be read are told of until new ones are saved, and what is left of them stays', async (t) => {
  const gateway = await startGateway(t);
  const { install, userData, workspace } = gateway;
  fs.mkdirSync(workspace, { recursive: true });
  // Two of these files are shown by `/config/runtime`, so each round has to end without damage, or
  // the next one would fail at its first check.
  const cases: [file: string, shown: string, save: [method: string, route: string, body: object]][] = [
    [`${install}/var/builtin-plugins.json`, '/builtin-plugins', ['PUT', '/builtin-plugins', {}]],
    [`${install}/config/plugins.json`, '/plugins', ['PUT', '/plugins/ask-user', { enabled: false }]],
    [`${install}/var/schedules.json`, '/schedules', ['POST', '/schedules', TASK]],
    [`${install}/config/model.json`, '/config/runtime', ['POST', '/config/runtime', { model: 'x' }]],
    [`${install}/config/runtime.json`, '/config/runtime', ['POST', '/config/runtime', { retries: 2 }]],
    [`${install}/config/workspace.json`, '/workspace', ['POST', '/workspace', { path: workspace }]],
    [`${userData}/config/services.json`, '/config/services', ['POST', '/config/services', { name: 'site-a' }]],
  ];
  for (const [file, shown, [method, route, body]] of cases) {
    const damage = async () => (await gateway.get(shown)).body.data.damage;
    assert.equal(await damage(), undefined, file);
    fs.mkdirSync(path.dirname(file), { recursive: true });
    fs.writeFileSync(file, '["cut off');
    // The path from the grandparent folder is what the user is shown: `var/schedules.json` for
    // `${install}/var/schedules.json`.
    const name = path.relative(path.dirname(path.dirname(file)), file);
    assert.ok((await damage())?.startsWith(`设置文件 ${name} 已损坏，`), file);
    assert.equal((await gateway.send(method, route, body)).status, 200, file);
    assert.equal(await damage(), undefined, file);
    // The save moves the broken file aside under a longer name in the same folder, with its bytes
    // unchanged, so that a person can still recover something from it.
    const kept = fs.readdirSync(path.dirname(file)).find((one) => one.startsWith(`${path.basename(file)}.damaged-`));
    assert.equal(fs.readFileSync(path.join(path.dirname(file), kept!), 'utf8'), '["cut off');
  }
});

test('single values that can’t hold, and a workspace that is gone, are told of too', async (t) => {
  const gateway = await startGateway(t);
  const damage = async (shown: string) => (await gateway.get(shown)).body.data.damage;
  fs.mkdirSync(`${gateway.install}/var`, { recursive: true });
  // This parses well and is a record, so only the check of the range 1–5 can object to the 9.
  fs.writeFileSync(`${gateway.install}/var/builtin-plugins.json`, '{"subagent":{"maxDepth":9}}');
  assert.match(await damage('/builtin-plugins'), /最大层级需在 1–5 之间$/);
  const folder = `${gateway.install}/var/drive`;
  fs.mkdirSync(folder);
  await gateway.send('POST', '/workspace', { path: folder });
  assert.equal(await damage('/workspace'), undefined);
  // The folder has to exist while it is chosen; only its removal afterwards brings the warning.
  fs.rmdirSync(folder);
  assert.equal(await damage('/workspace'), `选定的目录 ${folder} 打不开，现在用下面这个目录。`);
});
