/*
 * Runs the acceptance check against systems put together from doubles and compares the ids of the
 * items it returns. `startLab` starts an engine double, a scripted model behind a small proxy and
 * the client, then hands their addresses to `acceptDevice`. The first test breaks one thing per
 * case and expects the matching ids beside those in `KNOWN`. The rest cover a gateway that answers
 * 404 to everything, one that is gone, and the reading of heartbeat times.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { startClient } from '#tests/browser/client';
import { type EngineDouble, startEngine } from '#tests/doubles/engine';
import { modelScript, startModel } from '#tests/doubles/model';
import { freePort, serve } from '#tests/support';
import { runScript } from '../lib/run.fixture.ts';
import { ageOf } from './data.ts';
import { DEVICE, type LabOptions } from './lab.ts';
import { acceptDevice } from './run.ts';

/** This project has its documents under other names. */
const KNOWN = ['G-03'];
/** The app that may read at night only is let in then. */
const atNight = () => new Date(Date.now() + 8 * 3_600_000).getUTCHours() < 4;

const SETTINGS = { SIM_ENABLED: '1', DATA_DEVKEY_WRITE: '1', CAP_PERMISSION: 'standard' };
const LOOK = { tool: 'device_get_properties', input: { deviceCode: DEVICE } };

/** The whole system with the engine's double, and a model that looks at the pump before it answers. */
async function startLab(t: TestContext, env: Record<string, string>) {
  const engine = await startEngine(t, { complete: true });
  const model = await askedWithScripts(t, {
    '01-02 的水泵在运行吗？一句话回答': modelScript(LOOK, 'A 泵在运行。'),
    '01-02 现在什么状态？一句话': modelScript(LOOK, '无权限读取这台设备。'),
  });
  // `env` is spread last, so a case can override a setting: `DATA_DEVKEY_WRITE: ''` replaces the
  // '1' from `SETTINGS`.
  const client = await startClient(t, { ENGINE_BASE: engine.url, DEEPSEEK_BASE_URL: model, ...SETTINGS, ...env });
  const options: LabOptions = {
    gateway: client.gateway.url,
    engine: engine.url,
    collector: engine.url,
    pages: client.page(''),
    longRun: { reads: 3, everyMs: 10 },
    patience: 100,
  };
  return { engine, options };
}

/** The scripted model, for questions that can't hold their script. */
async function askedWithScripts(t: TestContext, scripts: Record<string, string>): Promise<string> {
  const { url } = await startModel(t);
  return serve(t, async (req, res) => {
    const chunks = await req.toArray();
    let body = Buffer.concat(chunks).toString();
    for (const [question, script] of Object.entries(scripts)) {
      // The body is JSON text, so the script must be escaped to stand inside a string that is
      // already open. `JSON.stringify` does that, and `slice(1, -1)` drops the quotes it puts
      // around the result.
      body = body.replaceAll(question, `${question} ${JSON.stringify(script).slice(1, -1)}`);
    }
    const { 'x-api-key': key = '', 'anthropic-version': version = '' } = req.headers as Record<string, string>;
    // The request's content-length is not passed on, because the inserted script made the body
    // longer; `fetch` works out the new one.
    const headers = { 'x-api-key': key, 'anthropic-version': version, 'content-type': 'application/json' };
    const reply = await fetch(url + req.url, { method: req.method, headers, body });
    res.writeHead(reply.status, Object.fromEntries(reply.headers));
    // Handed on piece by piece, so that a streamed answer still arrives as a stream.
    for await (const piece of reply.body!) res.write(piece);
    res.end();
  });
}

/** What the engine told an hour ago, for whoever asks through the gateway. */
function remembersOldValues(engine: EngineDouble): void {
  engine.interfere = ({ path, body }) => {
    // Returning nothing leaves a request alone. Requests whose `msgId` starts with `acc-` keep the
    // engine's current values, so the two ways of reading disagree and the comparison has
    // something to find.
    if (!path.endsWith('/engine/properties') || String(body.msgId).startsWith('acc-')) return;
    const properties = [{ code: 'APumpStatus', name: 'A泵运行状态', value: 0, readWriteFlag: 'read' }];
    return { code: 0, errorCode: 0, deviceProperties: [{ properties }] };
  };
}

test('the acceptance run passes for a working system, and names what is broken', async (t) => {
  const printed = t.mock.method(console, 'log', () => {});
  // Each case holds its name, settings for the client, the ids expected beside `KNOWN`, damage to
  // the engine double, and options that replace those of the lab.
  const cases: [string, Record<string, string>, string[], ((engine: EngineDouble) => void)?, LabOptions?][] = [
    ['all works', {}, []],
    ['writes aren’t allowed to developers', { DATA_DEVKEY_WRITE: '' }, ['C-04', 'D-03']],
    ['apps get old values', {}, ['A-04', 'B-01'], remembersOldValues],
    ['no pages', {}, ['E-01', 'E-02', 'E-03', 'E-05', 'E-06', 'I-04'], undefined, { pages: 'http://127.0.0.1:9' }],
    ['no model key', { DEEPSEEK_API_KEY: '' }, ['I-00', 'I-01', 'I-02', 'I-03']],
    ['the collector stands still', {}, ['B-02'], undefined, { collector: 'http://127.0.0.1:9' }],
  ];
  const accept = async ([name, env, broken, damage, other]: (typeof cases)[number]) => {
    const { engine, options } = await startLab(t, env);
    damage?.(engine);
    const items = await acceptDevice({ ...options, ...other });
    // A pending item counts as not passed here. C-06 is excused while `atNight` holds, from
    // midnight to four at UTC+8, when its outcome depends on the clock.
    const failed = items.filter(({ id, state }) => state !== 'pass' && !(id === 'C-06' && atNight()));
    const ids = failed.map(({ id }) => id);
    // Both sides are sorted, so the order in which items were recorded doesn't matter. For 'the
    // collector stands still' the ids must be exactly B-02 and G-03.
    assert.deepEqual(ids.sort(), [...broken, ...KNOWN].sort(), `${name}: ${JSON.stringify(failed, null, 1)}`);
  };
  // one after another: the gateway has limits of its own, and all of them at once would take each other's time
  for (const lab of cases) await accept(lab);
  // The mock gathers the lines of all cases; a call without arguments counts as an empty line.
  const lines = printed.mock.calls.map((call) => String(call.arguments[0] ?? ''));
  assert.ok(lines.includes('  ✅ B-01 与 Engine 值一致  —  比对 8 项，差异 0'));
});

test('capabilities that aren’t built yet stay open, and are no success', async (t) => {
  t.mock.method(console, 'log', () => {});
  // Every path gets a 404 with an empty object, as from a gateway that has none of the
  // capabilities.
  const gateway = await serve(t, (_req, res) => res.writeHead(404).end('{}'));
  const { url: engine } = await startEngine(t);
  const items = await acceptDevice({
    gateway,
    engine,
    pages: gateway,
    longRun: { reads: 3, everyMs: 1 },
    patience: 100,
  });
  const open = items.filter(({ state }) => state === 'pending').map(({ id }) => id);
  // Unsorted on purpose of the comparison: this also fixes the order in which items are recorded,
  // as with F-02 before F-01 below.
  assert.deepEqual(open, ['A-01', 'A-02', 'A-03', 'A-04', 'A-05', 'A-06', 'A-07', 'A-08', 'B-01', 'B-04']);
  const passed = items.filter(({ state }) => state === 'pass').map(({ id }) => id);
  assert.deepEqual(passed, ['F-02', 'F-01', 'G-02']);
});

test('a gateway that is gone ends the run with the reason', async () => {
  const { code, output } = await runScript('acceptance-01-02.ts', [`http://127.0.0.1:${await freePort()}/`]);
  assert.equal(code, 1);
  // The address was given with a slash at its end. The pattern wants a digit right before
  // `/real/health`, so a doubled slash would fail.
  assert.match(output.at(-1)!, /^验收中断：GET http:\S+\d\/real\/health: ECONNREFUSED/);
});

test('the collector’s heartbeat is local time', () => {
  // Month 0 is January, and the parts are read as local time: 08:05:19.042, ten seconds after the
  // heartbeat below. The test therefore holds in any time zone.
  const now = new Date(2026, 0, 31, 8, 5, 19, 42).getTime();
  assert.equal(ageOf('2026-01-31 08:05:09 042', now), 10_000);
  // Text in another form, even a valid ISO time, gets the age 1e9 ms, about eleven and a half
  // days, so it can't look fresh.
  for (const text of ['', '2026-01-31T08:05:09.042Z', '2026-01-31 08:05:09']) assert.equal(ageOf(text, now), 1e9, text);
});
