/*
 * Plays the agent's part with a scripted model, then looks at the resulting apps in a real
 * browser. An engine double supplies the device values, the gateway passes them on, and the pages
 * show them, so a figure read from a page has come the whole way. The engine has to run before the
 * client, which is told its address. The second test puts the app's own server between page and
 * gateway. Both end with a source of data gone, which the pages must report.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import type { Page } from 'playwright-core';
import { codeRoot } from '#common';
import { read } from '../chat.ts';
import { startEngine } from '../doubles/engine.ts';
import { modelScript } from '../doubles/model.ts';
import type { TestGateway } from '../gateway.ts';
import { startProgram } from '../service.ts';
import { freePort } from '../support.ts';
import { openPage } from './browser.ts';
import { startClient } from './client.ts';

/**
 * The edit in `build` looks for exactly this text, so the templates that are edited must contain
 * it.
 */
const SAMPLE = 'K0902QM-PDR-03-04';
/** One of the few devices that an app without a key may read. */
const PUMP = 'K0801AB-DUV-01-02';

/**
 * The engine knows the same pump that `build` writes into the apps; with another device the pages
 * would have no values to show.
 */
async function startStation(t: TestContext) {
  const engine = await startEngine(t, { device: PUMP });
  const client = await startClient(t, { ENGINE_BASE: engine.url, AUTH_LEGACY_APPID: '1' });
  return { engine, ...client };
}

type Station = Awaited<ReturnType<typeof startStation>>;

/** Makes an app from a template; then the agent puts the station's pump into it and delivers it. */
async function build(station: Station, template: string, name: string, file?: string): Promise<string> {
  const { gateway, model } = station;
  const made = await gateway.send('POST', '/apps/from-template', { template, name });
  assert.equal(made.status, 200, JSON.stringify(made.body));
  // Without `file` this is the app's folder itself, which is then not used: the steps shrink to
  // the delivery.
  const place = path.join(made.body.data.path, file ?? '');
  const edit = { tool: 'edit', input: { file_path: place, old_string: SAMPLE, new_string: PUMP } };
  const deliver = { tool: 'app_deliver', input: { name, summary: '换成本站水泵' } };
  // With a file the model makes three calls, in the order read, edit, deliver; the delivery comes
  // last so that the revision holds the edited text.
  const steps = file ? [{ tool: 'read', input: { file_path: place } }, edit, deliver] : [deliver];
  const turn = read(gateway, '/chat/stream', { message: modelScript(...steps, '好了') });
  assert.deepEqual([(await turn.see('done')).ok, (await turn.see('done')).answer], [true, '好了']);
  // A turn can end well although one of its tools failed. The last request to the model carries
  // the results of the earlier calls, so a failed edit shows up here.
  assert.doesNotMatch(JSON.stringify(model.requests.at(-1)!.body.messages), /"is_error":true/);
  const { revisions } = (await gateway.get(`/apps/${name}/revisions`)).body.data;
  // The whole list is compared: making the app from a template must leave no revision of its own,
  // and the delivery exactly one.
  assert.deepEqual(
    revisions.map(({ summary }: { summary: string }) => summary),
    ['换成本站水泵'],
  );
  return made.body.data.path;
}

const previewOf = (t: TestContext, gateway: TestGateway, name: string): Promise<Page> =>
  openPage(t, `${gateway.url}/apps/${encodeURIComponent(name)}/file?path=index.html`);

test('the agent builds an app from each web template, and its preview shows live data', async (t) => {
  const station = await startStation(t);
  const { gateway, engine } = station;
  await build(station, 'pump-card', 'east-pump', 'index.html');
  const card = await previewOf(t, gateway, 'east-pump');
  // The figures are filled in after the page has loaded, so this wait must precede the reading of
  // the `dd` elements, which does not wait for values.
  await card.locator('#level').getByText('1.42').waitFor();
  assert.deepEqual(
    await card
      .locator('dd')
      .allInnerTexts()
      .then((texts) => texts.slice(0, 3)),
    ['0', '1.42', '0'],
  );
  assert.match(await card.locator('#trace').innerText(), /^traceId \S{8,}/);

  await build(station, 'station-overview', 'overview');
  const overview = await previewOf(t, gateway, 'overview');
  await overview.getByText(PUMP, { exact: true }).waitFor();
  // Joining the texts also pins their number: a fourth figure would make the string longer than
  // '4,1,3'.
  assert.deepEqual((await overview.locator('dd').allInnerTexts()).join(), '4,1,3');

  // What the agent is told of the way to data works in a page of its own making.
  const persona = fs.readFileSync(path.join(codeRoot, 'packages/runtime/persona/base.md'), 'utf8');
  // Takes the first js block of the persona; the lazy match stops at its closing fence. That block
  // has to define `ask`, which the code below calls.
  const [, ask] = /```js\n(.*?)```/s.exec(persona)!;
  // Passed as a string, because the persona's code is text too. It runs in the delivered page, so
  // its requests leave from where an app's requests do, and the property found comes back as plain
  // data.
  const asked = await overview.evaluate(`(async () => {
    ${ask}
    const [{ deviceCode }] = (await ask('device_list')).devices;
    return (await ask('device_get_properties', { deviceCode })).properties.find(({ code }) => code === 'WaterLevel');
  })()`);
  const { name, value, unit } = asked as Record<string, unknown>;
  assert.deepEqual([name, value, unit], ['液位', 1.42, 'm']);

  await build(station, 'alarm-board', 'alarms');
  const board = await previewOf(t, gateway, 'alarms');
  await board.getByText('当前没有报警').waitFor();

  await build(station, 'arkts-pump-card', 'phone-card', 'Index.ets');
  const { manifest } = (await gateway.send('POST', '/apps/phone-card/pack', {})).body.data;
  assert.deepEqual([manifest.type, manifest.entry, manifest.externalBuild], ['harmony', 'Index.ets', true]);

  // A station that is away is neither empty nor quiet.
  engine.failing = 500;
  // The pages hold good values from before, so they are reloaded to ask again. `openPage` does not
  // count a refused data request as a fault, just scripts and style sheets that fail to load.
  for (const page of [card, overview, board]) {
    await page.reload();
    await page.getByText(/^取数失败：/).waitFor();
  }
});

test('the agent builds an app with a back end of its own, whose pages get their data through it', async (t) => {
  const station = await startStation(t);
  const { gateway } = station;
  const folder = await build(station, 'cs-station-panel', 'duty-panel');
  // The app's server presents this key to the gateway; the browser is not given it.
  const { key } = (await gateway.send('POST', '/dataauth/devkey?appId=demo-app')).body.data;
  const port = await freePort();
  const settings = { PORT: String(port), HOST: '127.0.0.1', CAP_API_BASE: `${gateway.url}/`, DATA_API_KEY: key };
  const panel = startProgram(path.join(folder, 'server.mjs'), { PATH: process.env.PATH, ...settings }, folder);
  // Registered before the wait for the start message, so that a server that never reports itself
  // is still ended.
  t.after(panel.kill);
  // The page is opened once the server says that it listens; sooner, the connection could be
  // refused.
  await panel.line(/cs-station-panel@1\.0\.0 on 127\.0\.0\.1:\d+/);
  const page = await openPage(t, `http://127.0.0.1:${port}/`);
  const row = page.locator('tr', { hasText: PUMP }).first();
  await row.getByText('在线').waitFor();
  assert.deepEqual(await page.locator('dd').allInnerTexts(), ['PJ01 STA', '1']);
  await row.getByText('查看').click();
  await page.getByRole('heading', { name: '设备明细' }).waitFor();
  // The heading can stand before the properties have arrived; this row shows that the details are
  // there to be read.
  await page.getByText('WaterLevel').waitFor();
  assert.deepEqual((await page.locator('dd').allInnerTexts()).slice(0, 3), [PUMP, '正常', '0']);
  // The page is already loaded, so it outlives its server, and the refresh has to turn the failed
  // request into a message instead of leaving old figures unexplained.
  await panel.stop();
  await page.getByRole('button', { name: '刷新' }).click();
  await page.getByText(/^取不到数：.+（后端没配 CAP_API_BASE 或能力接口不可达；见 README）$/).waitFor();
});
