/*
 * Tests the simulator over HTTP, as its callers use it. The main checks run twice, against the
 * service alone and against the gateway with the simulator switched on, and must give the same
 * results in both. The other tests start a service of their own, so that what they write does not
 * reach each other. Helpers split the work: one sends a call and insists on success, the other
 * fetches raw bytes from the addresses that the calls return.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { startGateway } from '#tests/gateway';
import { startService, type TestService } from '#tests/service';

type Sim = Pick<TestService, 'url' | 'get' | 'send'>;

const PREFIX = '/qx-hmi-service/v2/';
/**
 * Wide enough for every event, so the counts do not depend on the time of day.
 */
const EVER = 'startTime=0&endTime=9999999999999';

/**
 * A path with a leading slash is used as it is; any other gets the platform's prefix.
 */
async function ask(sim: Sim, method: string, path: string, body?: unknown, headers?: Record<string, string>) {
  const reply = await sim.send(method, path.startsWith('/') ? path : PREFIX + path, body, headers);
  assert.equal(reply.body.code, 0, JSON.stringify(reply));
  // Code 0 alone proves nothing, because a refusal such as a suppressed control also answers with
  // code 0 and differs by its `errorCode`.
  assert.ok(!('errorCode' in reply.body), `refused: ${JSON.stringify(reply.body)}`);
  return reply.body.data;
}

async function bytesAt(url: string) {
  const reply = await fetch(url);
  return { status: reply.status, headers: reply.headers, bytes: Buffer.from(await reply.arrayBuffer()) };
}

// Each entry starts a server and returns the same small interface, so the checks need not know
// which one they talk to.
for (const [place, start] of Object.entries({
  'on its own': (t: TestContext) => startService(t, 'sim'),
  'inside the gateway': (t: TestContext) => startGateway(t, { SIM_ENABLED: '1' }),
})) {
  test(`the business systems answer ${place}`, async (t) => {
    const sim = await start(t);
    assert.equal((await sim.get('/health')).body.data.status, 'up');
    // The three groups share one world and are awaited in turn. This one counts audits, so it
    // comes first, and it resets the world when it is done.
    await t.test('devices are found, read, written and held', () => controlsDevices(sim));
    await t.test('events, plans and models are there', () => hasRecords(sim));
    await t.test('cameras show pictures', () => showsPictures(sim));
  });
}

async function controlsDevices(sim: Sim) {
  const { projects } = await ask(sim, 'POST', 'engine/catalog', {});
  // Lines come in the order in which their first device stands in the seed.
  assert.deepEqual(
    projects.map((line: { code: string; locations: { code: string }[] }) => [line.code, line.locations[0]!.code]),
    [
      ['PJ01', 'STA'],
      ['KQ09', 'QMN'],
      ['AB01', 'LHU'],
    ],
  );
  const station = (await ask(sim, 'POST', 'engine/catalog', { projectCode: 'PJ01', locationCode: 'STA' })).projects[0]
    .locations[0];
  const codes = station.systems[0].subSystems[0].devices.map((device: { code: string }) => device.code);
  assert.deepEqual(codes, ['PUMP01', 'PUMP02']);

  // Asks again on each call, so that it sees the effect of the write before it.
  const reading = async () =>
    (await ask(sim, 'POST', 'engine/properties', { deviceCode: 'PUMP01' })).properties[0].props.APumpStatus;
  // PUMP01 runs in the seed, so writing 0 is a visible change.
  assert.equal(await reading(), 1);
  await ask(sim, 'POST', 'engine/properties/set', { deviceCode: 'PUMP01', properties: { APumpStatus: 0 } });
  assert.equal(await reading(), 0);

  // PUMP02 is held, refused a start, released and then started. The same start request is sent
  // both times, so only the suppression can make the difference.
  const pump = { deviceCode: 'PUMP02', operator: 'it-test' };
  const start = { ...pump, serviceCode: 'start' };
  await ask(sim, 'POST', 'engine/device/control-suppression/set', pump);
  const refused = await sim.send('POST', `${PREFIX}engine/service/call`, start);
  // A suppressed control is refused with status 200; the error code is what tells it from a
  // success.
  assert.deepEqual([refused.status, refused.body.errorCode], [200, 1007]);
  await ask(sim, 'POST', 'engine/device/control-suppression/cancel', pump);
  assert.ok((await ask(sim, 'POST', 'engine/service/call', start)).commandId);
  // Four calls went through so far: the property write, the suppression, its cancelling and the
  // start. The refused start must not raise the number.
  assert.equal((await ask(sim, 'GET', '/__state')).audits.length, 4);

  await ask(sim, 'POST', '/sim/reset');
  // The reading was 0 before the reset, so 1 shows that the seed's value is back.
  assert.equal(await reading(), 1);
}

async function hasRecords(sim: Sim) {
  // All five daily alarms fall into this window, so a page size of 3 is filled and cuts the list.
  const lastDay = `startTime=${Date.now() - 86_400_000}&endTime=${Date.now()}`;
  assert.equal((await ask(sim, 'GET', `event/query?${lastDay}&pageSize=3`)).items.length, 3);
  assert.equal((await ask(sim, 'GET', `event/statistics?${EVER}`)).bySeverity.critical, 1);
  // The two are the overload of PUMP02 and the lost communication of FAN02.
  assert.equal((await ask(sim, 'GET', `event/query?${EVER}&severityCode=major`)).total, 2);
  const { plans } = await ask(sim, 'POST', 'plan/list', { page: 1, pageSize: 10 });
  // The first plan in the seed is enabled; the last one would be refused.
  const { instanceId } = await ask(sim, 'POST', 'plan/start', { planId: plans[0].planId });
  assert.equal((await ask(sim, 'POST', 'plan/instance/detail', { instanceId })).planId, plans[0].planCode);
  const { items } = await ask(sim, 'GET', '/meta/v2/thing-models?systemCode=BAS&page=1&pageSize=10');
  // The first BAS model is the pump, which is why `APumpStatus` is expected below.
  const model = await ask(sim, 'GET', `/meta/v2/thing-models/detail?systemCode=BAS&code=${items[0].code}`);
  assert.ok(model.properties.APumpStatus);
}

async function showsPictures(sim: Sim) {
  const camera = { cameraId: 'CAM-STA-001' };
  const { streamUrl } = await ask(sim, 'POST', 'video/stream/realtime', camera);
  const playlist = (await bytesAt(streamUrl)).bytes.toString();
  // The first line that is neither empty nor a tag names the segment. It is relative, so the next
  // line resolves it against the playlist's address, as a player does.
  const segment = playlist.split('\n').find((line) => line && !line.startsWith('#'))!;
  const { bytes } = await bytesAt(new URL(segment, streamUrl).href);
  // Without prepared video the segment is the constant one of 3008 bytes, which starts with 0x47.
  assert.ok(playlist.startsWith('#EXTM3U') && bytes.length > 1000 && bytes[0] === 0x47);

  const { imageUrl } = await ask(sim, 'POST', 'video/snapshot', camera);
  // A JPEG begins with the bytes ff d8.
  assert.equal((await bytesAt(imageUrl)).bytes.subarray(0, 2).toString('hex'), 'ffd8');
  // Puts another camera's id into an address issued for this one; the ticket must no longer hold.
  const altered = imageUrl.replace('CAM-STA-001', 'CAM-QMN-001');
  assert.equal((await bytesAt(altered)).status, 403);

  const live = await ask(sim, 'GET', '/stream/sign?cameraId=CAM-STA-001&kind=live.mjpeg');
  const reply = await fetch(live.streamUrl);
  assert.match(reply.headers.get('content-type')!, /^multipart\//);
  // The stream never ends by itself, so one chunk is read instead of the whole body. Head and
  // picture are written as one buffer, so the start of the picture is expected in it.
  const { value } = await reply.body!.getReader().read();
  // As latin1 each byte becomes one character, so the pattern can match ff d8 directly; UTF-8
  // would replace them.
  assert.match(Buffer.from(value!).toString('latin1'), /\r\n\r\n\xff\xd8/);
  assert.match((await sim.get('/stream/play?cameraId=CAM-STA-001')).body, /<img src="http/);

  // The camera is a valid one, so the refusal comes from the header alone.
  const scenario = { 'x-mock-scenario': 'camera_not_allowed' };
  const refused = await sim.send('POST', `${PREFIX}video/stream/realtime`, camera, scenario);
  assert.deepEqual([refused.status, refused.body.errorMessage], [403, 'camera_not_allowed']);
}

// Each row is a call with one thing wrong. Missing or malformed arguments give 400, unknown codes
// 403, and a disabled plan 200, where only the error fields show the refusal.
test('what a caller got wrong is refused as the real platform does', async (t) => {
  const sim = await startService(t, 'sim');
  for (const [method, target, body, status, errorMessage] of [
    ['POST', 'engine/properties/set', { deviceCode: 'PUMP99', properties: {} }, 403, 'unknown_device: PUMP99'],
    ['POST', 'engine/properties/set', { deviceCode: 'PUMP01' }, 400, 'missing_argument: properties'],
    ['POST', 'engine/properties/set', { deviceCode: 'PUMP01', properties: { X: 1 } }, 403, 'unknown_property: X'],
    ['POST', 'engine/service/call', null, 400, 'missing_argument: deviceCode'],
    ['POST', 'video/ptz/control', { cameraId: 'CAM-STA-001', command: 'jump' }, 400, 'unknown_command: jump'],
    ['GET', 'video/ptz/status', undefined, 400, 'missing_argument: commandId'],
    ['POST', 'plan/start', { planId: 'PLAN-NIGHT' }, 200, 'plan_disabled'],
  ] as const) {
    const reply = await sim.send(method, PREFIX + target, body);
    assert.deepEqual([reply.status, reply.body.errorMessage], [status, errorMessage]);
  }
  // This refusal has no platform error code, so the reply carries the status in `code` and has no
  // `errorCode`. The whole body is compared to make sure of that.
  assert.deepEqual(await sim.get(`${PREFIX}video/catalog`, { authorization: 'AppTokenabc' }), {
    status: 401,
    body: { code: 401, message: 'unauthorized: malformed authorization' },
  });
  assert.equal((await sim.get(`${PREFIX}no/such`)).status, 404);
});

test('a status reader gets the devices at once and every change after that', async (t) => {
  const sim = await startService(t, 'sim');
  const reply = await fetch(`${sim.url}${PREFIX}engine/status/subscribe`);
  assert.match(reply.headers.get('content-type')!, /^text\/event-stream/);
  const reader = reply.body!.getReader();
  // Takes each read for one whole event, cuts off the `data: ` prefix and parses the rest; the
  // line breaks at the end do not disturb the parser.
  const next = async () =>
    JSON.parse(
      Buffer.from((await reader.read()).value!)
        .toString()
        .slice('data: '.length),
    );
  // The first message holds all five devices of the seed. It has to be read before the write
  // below, or the next read would return it in place of the change.
  assert.equal((await next()).devices.length, 5);
  await ask(sim, 'POST', 'engine/properties/set', { deviceCode: 'PUMP01', properties: { WaterLevel: 2 } });
  const change = await next();
  // A change brings only the device concerned, with its new value.
  assert.deepEqual([change.devices.length, change.devices[0].props.WaterLevel], [1, 2]);
  // The stream stays open until the reader lets go of it.
  await reader.cancel();
});

test('prepared video is served in place of the empty one', async (t) => {
  const sim = await startService(t, 'sim', { MOCK_FRAME_SOURCE: 'disk' });
  // The service looks for prepared files below its own folder, so the test can add them while it
  // runs.
  const frames = path.join(sim.folder, 'var/sim/frames');
  const { streamUrl } = await ask(sim, 'POST', 'video/stream/realtime', { cameraId: 'CAM-STA-001' });
  // Nothing is prepared yet, so the empty playlist answers. The same address is fetched again
  // below, which shows that files are looked up on each request and need no restart.
  assert.equal((await bytesAt(streamUrl)).headers.get('x-mock-hls'), 'fallback');
  // Playlists lie under `hls`, the frames of the live stream directly under the camera's id. The
  // contents are plain text, because they are passed on without being decoded.
  for (const [folder, name] of [
    ['hls/CAM-STA-001', 'index.m3u8'],
    ['CAM-STA-001', 'frame-00.jpg'],
  ] as const) {
    fs.mkdirSync(path.join(frames, folder), { recursive: true });
    fs.writeFileSync(path.join(frames, folder, name), `prepared ${name}`);
  }
  const playlist = await bytesAt(streamUrl);
  assert.deepEqual([playlist.headers.get('x-mock-hls'), `${playlist.bytes}`], ['slices', 'prepared index.m3u8']);
  const live = await ask(sim, 'GET', '/stream/sign?cameraId=CAM-STA-001&kind=live.mjpeg');
  // Opened only after the frame was written, since the stream lists its files once at the start.
  const reader = (await fetch(live.streamUrl)).body!.getReader();
  assert.match(Buffer.from((await reader.read()).value!).toString(), /prepared frame-00\.jpg/);
  await reader.cancel();
});

// Started without the switch that the first test sets, the gateway must not know the simulator's
// paths at all.
test('the gateway has no business systems unless a developer asks for them', async (t) => {
  const gateway = await startGateway(t);
  assert.equal((await gateway.get('/sim/devices')).status, 404);
});
