/*
 * Loads packed connectors through `loadLconn` and checks the whole way from archive to answered
 * call, with real child processes. Drivers written as source text report their process id and log
 * each service call to a file, so a test can tell whether a process was replaced and whether a
 * call was sent twice. The tests cover crashes, hanging calls, oversized replies, the end of the
 * service, archives from Windows, the environment, and signatures.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import fs from 'node:fs';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import path from 'node:path';
import { test } from 'node:test';
import { buildZip } from '#artifact';
import { isAlive } from '#common';
import { listLconn, loadLconn } from '#connector-sdk';
import { packOnWindows } from '#tests/archives';
import { startProgram, startService } from '#tests/service';
import { setEnv, tempDir, until } from '#tests/support';
import { exampleManifest, guideDriver, packed, SDK, write } from './connector.fixture.ts';

/** The guide's driver, and operations by which a test sees and stops its process. */
const observed = `
import { createDriver as create } from './driver.js';
import fs from 'node:fs';
export const createDriver = (config) => {
  console.log('a connector may print');
  const driver = create(config);
  return {
    ...driver,
    history: () => ({ pid: process.pid }),
    async callService(device, service, params) {
      fs.appendFileSync('calls.log', service + '\\n');
      if (service !== 'wait') return driver.callService(device, service, params);
      while (!fs.existsSync('go-on')) await new Promise((resolve) => setTimeout(resolve, 10));
      return 'late';
    },
  };
};
`;

/** Starting a process takes its time on a busy machine. */
const PATIENCE_MS = 60_000;

/** A driver whose connection would keep its process alive for ever. */
const connected = `
import { connect } from 'node:net';
export const createDriver = ({ port }) => {
  connect(port, '127.0.0.1').on('error', () => {});
  return { health: () => ({ ok: true }) };
};
`;

/**
 * The guide's driver goes in unchanged; `observed` is the entry and wraps it.
 */
const files = { 'driver.js': guideDriver, 'index.js': observed };

test('a connector written by the guide is packed, loaded, killed in the middle of a call, and answers the next', async (t) => {
  const sim = await startService(t, 'sim');
  const protocol = { type: 'http', endpoint: `${sim.url}/qx-hmi-service/v2/engine` };
  const manifest = { 'manifest.json': JSON.stringify({ ...exampleManifest, protocol }) };
  // The test's manifest replaces the example one in the package, so the driver talks to the
  // simulator started above.
  const options = { ...(await packed(t, { ...files, ...manifest })), timeoutMs: PATIENCE_MS };
  const { driver, dir, ...loaded } = loadLconn(options);
  assert.deepEqual([loaded.id, loaded.name, loaded.version], ['bas-rest-demo', 'BAS 示例连接器（REST）', '1.0.0']);

  assert.deepEqual(await driver.health(), { ok: true, status: 200 });
  const { devices, total } = await driver.devices({ limit: '2' });
  assert.deepEqual([(devices as unknown[]).length, total], [2, (await driver.catalog()).count]);
  // The error is thrown in the child and rebuilt here from its JSON reply; message, code, status
  // and detail must all survive that.
  await assert.rejects(driver.callService('PUMP99', 'start', {}), {
    message: 'unknown_device: PUMP99',
    code: 'upstream_refused',
    httpStatus: 502,
    detail: 4404,
  });

  const pidNow = async () => (await driver.history('', '', {})).pid as number;
  const pid = await pidNow();
  // The calls are made at once but sent one by one, and a single process answers all 1000.
  const reads = await Promise.all(Array.from({ length: 1000 }, pidNow));
  assert.deepEqual([...new Set(reads)], [pid]);

  const cut = driver.callService('PUMP01', 'wait', {});
  const refused = assert.rejects(cut, { code: 'connector_exited', httpStatus: 502 });
  // Killing before the child has the call would prove nothing, so the test waits for the log
  // entry. The file exists already, since the refused `start` above was logged too.
  await until('the call has arrived', () => fs.readFileSync(path.join(dir, 'calls.log'), 'utf8').endsWith('wait\n'));
  process.kill(pid, 'SIGKILL');
  await refused;
  // The next call starts a new process; the call that was cut off is not repeated, as it may have
  // been carried out.
  assert.notEqual(await pidNow(), pid);
  assert.equal(fs.readFileSync(path.join(dir, 'calls.log'), 'utf8'), 'start\nwait\n'); // nothing was sent again

  const last = await pidNow();
  const again = loadLconn(options);
  // Loading the same package again ends the idle process of the first load.
  await until('the process of the first load has ended', () => !isAlive(last));
  assert.equal((await again.driver.health()).ok, true);
});

test('a call that hangs holds up the others for twice the limit at most', async (t) => {
  const { driver, dir } = loadLconn({ ...(await packed(t, files)), timeoutMs: PATIENCE_MS });
  // This first call runs on real time and starts the process, so the mocked clock below only has
  // to deal with calls.
  const pidNow = async () => (await driver.history('', '', {})).pid;
  const pid = await pidNow();
  // Only this process's timers are mocked. The driver's loop in `wait` runs in the child and keeps
  // polling in real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const calls = () => fs.readFileSync(path.join(dir, 'calls.log'), 'utf8').split('\n').length - 1;

  const slow = driver.callService('PUMP01', 'wait', {});
  const behind = driver.callService('PUMP01', 'never sent', {});
  const late = [
    assert.rejects(slow, { code: 'connector_timeout', httpStatus: 504 }),
    assert.rejects(behind, { code: 'connector_busy', httpStatus: 504 }),
  ];
  // Both limits pass together: `slow` was already sent and times out, while `behind` is still
  // queued, is taken out and counts as busy.
  t.mock.timers.tick(PATIENCE_MS);
  await Promise.all(late);
  // Queued while the child still works on `slow`. Creating `go-on` lets that call finish; its
  // reply finds the caller gone and merely frees the process for this one.
  const next = pidNow();
  fs.writeFileSync(path.join(dir, 'go-on'), '');
  assert.equal(await next, pid, 'the late reply is dropped, and the next call has its own');
  // Only `wait` is in the log; `never sent` was withdrawn from the queue before it reached the
  // child.
  assert.equal(calls(), 1);

  // Without the file, the next `wait` hangs for good.
  fs.rmSync(path.join(dir, 'go-on'));
  const hanging = assert.rejects(driver.callService('PUMP01', 'wait', {}), { code: 'connector_timeout' });
  // Counted from the sending of the hanging call, the clock now stands at 61 s: its caller gave up
  // at 60 s, but the process is left alone until 120 s.
  t.mock.timers.tick(PATIENCE_MS + 1000);
  await hanging;
  const waiting = pidNow();
  // This brings the clock to 120 s, where the process is killed and a new one takes the waiting
  // call. That call was made at 61 s, so its own limit at 121 s is not reached; without the offset
  // of one second both would fall due together.
  t.mock.timers.tick(PATIENCE_MS - 1000);
  assert.notEqual(await waiting, pid);
});

test('a connector may say any amount in its life, but no endless reply', async (t) => {
  const talkative = `export const createDriver = () => ({
    catalog: () => ({ pid: process.pid }),
    callService: (device, service, { megabytes }) => 'x'.repeat(megabytes << 20),
  });`;
  const { driver } = loadLconn({ ...(await packed(t, { 'index.js': talkative })), timeoutMs: PATIENCE_MS });
  const { pid } = await driver.catalog();
  // Three replies of 30 MiB add up to more than the 64 MiB allowed, but the count starts again
  // with each line, so the process survives.
  for (let n = 0; n < 3; n++) await driver.callService('PUMP01', 'report', { megabytes: 30 });
  assert.equal((await driver.catalog()).pid, pid);
  // The text alone is exactly 64 MiB, and the JSON around it takes the reply over the limit; the
  // process is killed before the line is complete.
  await assert.rejects(driver.callService('PUMP01', 'report', { megabytes: 64 }), { code: 'connector_exited' });
});

// The open connection would keep the connector running, so its closing shows that the process is
// gone. A service that ends normally kills its children in an exit handler; one that is killed may
// not get to that, and then the connector notices that its parent has changed.
test('a connector ends with the service that uses it, however that ends', async (t) => {
  const upstream = createServer().listen(0, '127.0.0.1');
  t.after(() => upstream.close());
  await once(upstream, 'listening');
  const config = { port: (upstream.address() as AddressInfo).port };
  const { file, cacheRoot } = await packed(t, { 'index.js': connected });
  const service = path.join(path.dirname(file), 'service.ts');
  write(path.dirname(file), {
    'service.ts': `
import { loadLconn } from '${SDK}/src/index.ts';
const { driver } = loadLconn(${JSON.stringify({ file, cacheRoot, config, timeoutMs: PATIENCE_MS })});
await driver.health();
console.log('called');
if (process.argv[2] === 'stay') setInterval(() => {}, 1000);`,
  });
  for (const end of ['by itself', 'stay']) {
    // Listening starts before the service does, so the connection can't be missed.
    const connection = once(upstream, 'connection');
    const running = startProgram(service, { PATH: process.env.PATH }, path.dirname(file), [end]);
    t.after(running.kill);
    const [socket] = (await connection) as [Socket];
    // Reading must go on for the socket to reach its close, and a killed peer may cause a reset,
    // which without a handler would fail the test.
    const closed = once(socket.on('error', () => {}).resume(), 'close');
    await running.line(/called/);
    if (end === 'stay') await running.kill();
    await closed;
  }
});

test('a connector that a Chinese Windows packed finds its files', async (t) => {
  const home = tempDir(t);
  // Three things to cope with: a byte order mark before the manifest, a folder name in Chinese,
  // and a backslash as separator. The import in `index.mjs` resolves only if the last two become a
  // real folder of that name.
  const archive = packOnWindows({
    'manifest.json': `\ufeff${JSON.stringify({ ...exampleManifest, entry: 'index.mjs' })}`,
    'index.mjs': "export { createDriver } from './水位/driver.mjs';",
    '水位\\driver.mjs': 'export const createDriver = () => ({ health: () => ({ ok: true }) });',
  });
  fs.writeFileSync(path.join(home, 'a.lconn'), archive);
  const options = { file: path.join(home, 'a.lconn'), cacheRoot: path.join(home, 'cache'), timeoutMs: PATIENCE_MS };
  assert.deepEqual(await loadLconn(options).driver.health(), { ok: true });
});

test('a connector in the older module form gets its own login, and an odd error costs the call alone', async (t) => {
  // The id `bas-rest-demo` gives the prefix `CONNECTOR_BAS_REST_DEMO_`. The second name lacks it,
  // so that variable must not arrive.
  setEnv(t, { CONNECTOR_BAS_REST_DEMO_PASSWORD: 'own', CONNECTOR_BAS_PASSWORD: 'another’s' });
  // Assigned through a variable, `createDriver` isn't detected as a named export, so the host
  // finds it on the default export. The `detail` refers to itself and has no JSON form, hence the
  // null expected below.
  const older = `
    const createDriver = () => ({
      health: () => ({ ok: true, password: process.env.CONNECTOR_BAS_REST_DEMO_PASSWORD }),
      catalog: () => ({ others: process.env.CONNECTOR_BAS_PASSWORD ?? null, pid: process.pid }),
      devices: () => {
        const detail = { status: 401 };
        detail.request = { detail };
        throw Object.assign(new Error('refused with 401'), { detail });
      },
    });
    const exported = { createDriver };
    module.exports = exported;`;
  const { driver } = loadLconn({ ...(await packed(t, { 'index.js': older })), timeoutMs: PATIENCE_MS });
  assert.deepEqual(await driver.health(), { ok: true, password: 'own' });
  const { pid, others } = await driver.catalog();
  assert.equal(others, null);
  await assert.rejects(driver.devices({}), { message: 'refused with 401', code: 'connector_error', detail: null });
  assert.equal((await driver.catalog()).pid, pid);
});

test('only what its signer has packed is loaded, and only into its folder', async (t) => {
  const { file, trustKey, cacheRoot } = await packed(t, { 'index.js': 'export const createDriver = () => ({});' });
  const stranger = await packed(t, files);
  const home = tempDir(t);
  const manifest = { name: 'manifest.json', data: Buffer.from(JSON.stringify(exampleManifest)) };
  const evil = { name: '../../evil.js', data: Buffer.from('') };
  const leading = { ...manifest, data: Buffer.from(JSON.stringify({ ...exampleManifest, entry: '../../evil.js' })) };
  // The archive is written as soon as `load` is called; only the loading is put off, for
  // `assert.throws` to run.
  const load = (bytes: Uint8Array, key?: string) => {
    fs.writeFileSync(path.join(home, 'a.lconn'), bytes);
    return () => loadLconn({ file: path.join(home, 'a.lconn'), cacheRoot: path.join(home, 'cache'), trustKey: key });
  };
  assert.throws(load(fs.readFileSync(file), trustKey), /没有签名/);
  fs.copyFileSync(`${stranger.file}.sig`, path.join(home, 'a.lconn.sig'));
  // Archive and signature belong together here; only the key is another's.
  assert.throws(load(fs.readFileSync(stranger.file), trustKey), /签名无效/);
  assert.throws(load(buildZip([manifest, evil])), /unsafe_target/);
  assert.throws(load(buildZip([leading])), /入口不在连接器包内/);
  // The same entry as above, but the absent manifest is reported first.
  assert.throws(load(buildZip([evil])), /没有 manifest.json/);
  // From a folder inside `cache`, `../../evil.js` would land right here in `home`. The empty cache
  // shows that a refused package leaves nothing behind.
  assert.deepEqual(fs.readdirSync(home).sort(), ['a.lconn', 'a.lconn.sig', 'cache']);
  assert.deepEqual(fs.readdirSync(path.join(home, 'cache')), []);

  const { dir } = loadLconn({ file, cacheRoot, trustKey });
  fs.writeFileSync(path.join(dir, 'index.js'), 'altered since');
  // A file changed in the unpacked folder is put back from the archive by the next load.
  loadLconn({ file, cacheRoot, trustKey });
  assert.match(fs.readFileSync(path.join(dir, 'index.js'), 'utf8'), /createDriver/);
  assert.deepEqual(listLconn(path.dirname(file)), [file]);
  assert.deepEqual(listLconn(path.join(home, 'missing')), []);
});
