/*
 * Runs the slot commands as real processes against real services and checks what they say, what
 * they exit with and what they leave in the state file. Each test gets its own folder and ports
 * from `testSlots`, whose cleanup stops slots 1 and 2 at the end. Pids are read from the state
 * before the step that should end or replace them, because a stop clears the state, and are then
 * compared with the processes themselves.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import fs from 'node:fs';
import { createServer } from 'node:http';
import path from 'node:path';
import { type TestContext, test } from 'node:test';
import { isAlive } from '#common';
import { asking } from '#tests/service';
import { until } from '#tests/support';
import { testSlots } from './slots.fixture.ts';

const TOKENS = { DATA_ADMIN_TOKEN: 'd', ENV_TOKEN: 'e', RELEASE_ADMIN_TOKEN: 'r', MARKET_TOKEN: 'm' };
/**
 * The order of `SERVICES`, which `all` must keep.
 */
const ALL = 'data, market, envsvc, release, relay, sim, mock, bff, web';

const at = (port: number) => asking(`http://127.0.0.1:${port}`);

test('all services come up wired to each other, and a second slot beside them', async (t) => {
  const { folder, ports, state, dev } = await testSlots(t, TOKENS);
  fs.mkdirSync(path.join(folder, 'var'));
  // A key left over from elsewhere must not keep the start from succeeding.
  fs.writeFileSync(path.join(folder, 'var/data-key.json'), '{"key": "of another ledger"}');
  const started = await dev('start', '--only', 'all');
  assert.equal(started.code, 0, started.said);
  assert.match(started.said, new RegExp(`slot 1 · ${ALL}\n`));
  assert.equal(started.said.match(/ 就绪 /g)?.length, 9);

  const { market, bff, web, mock } = ports[1]!;
  const doors = ['/data/v1/keys', '/env/vms', '/release/api/v1/auth/me', '/market/api/v1/users'];
  // Only the market's token is sent, so four successes mean that a caller needs no other one at
  // this door.
  const throughMarket = doors.map((door) => at(market).get(door, { 'x-market-token': TOKENS.MARKET_TOKEN }));
  assert.deepEqual(
    (await Promise.all(throughMarket)).map(({ status }) => status),
    [200, 200, 200, 200],
  );
  const clients = [bff, web, mock].map((port) => at(port).get('/data/v1/connectors/health'));
  assert.deepEqual(
    (await Promise.all(clients)).map(({ status }) => status),
    [200, 200, 200],
  );
  for (const port of [bff, web]) assert.equal((await at(port).get('/env/overview')).status, 200);

  // Both run already, so the start must report them instead of beginning them twice.
  const again = await dev('start', '--only', 'data,mock');
  assert.match(again.said, /- data 已在运行（PID \d+，:\d+）\n {2}- mock 已在运行/);
  const beside = await dev('start', '--slot', '2');
  assert.equal(beside.code, 0, beside.said);
  // The gateway of slot 2 must not take the one in slot 1 for a rival.
  assert.equal(fs.readFileSync(path.join(folder, 'var/dev/slot-2/mock.log'), 'utf8').includes('已有另一个网关'), false);

  // Has to come before the stop, after which `state(1)` is null.
  const pids = Object.values(state(1)!.services).map(({ pid }) => pid);
  const stopped = await dev('stop');
  assert.match(stopped.said, /slot 1 已停止。\n$/);
  assert.deepEqual([pids.filter(isAlive), state(1)], [[], null]);
  // Stopping slot 1 must leave slot 2 answering.
  assert.equal((await at(ports[2]!.mock).get('/health')).status, 200);
  assert.match((await dev('stop')).said, /^\[dev stop\] slot 1 没有记录在案的进程。/);
});

test('what a killed start has begun is known and ends with the slot', async (t) => {
  const { state, begin, dev } = await testSlots(t);
  // `begin` doesn't wait for the end, so the start can be caught halfway. Relay is named first and
  // has been begun by the time the market's line appears.
  const start = begin('start', '--only', 'relay,market');
  await start.line(/market 启动/);
  process.kill(start.pid, 'SIGSTOP'); // else the market may be up before anybody asks
  // A frozen start still holds the slot, so a second one is turned away.
  assert.match((await dev('start', '--only', 'sim')).said, /slot 1 正由另一个 start 或 stop 处理/);
  // SIGKILL leaves no chance to clean up: whatever the state shows below was written while the
  // start was still under way.
  process.kill(start.pid, 'SIGKILL');
  await start.exited;
  const { relay, market } = state(1)!.services;
  await dev('stop');
  assert.deepEqual(
    [relay, market].map((record) => isAlive(record!.pid)),
    [false, false],
  );
});

test('a crash is told, and the next start mends it', async (t) => {
  const { ports, state, dev } = await testSlots(t);
  await dev('start', '--only', 'relay,sim');
  const { relay, sim } = state(1)!.services;
  process.kill(relay!.pid, 'SIGKILL');
  // The signal only asks for the end. Without this wait, `status` could still find the relay
  // alive.
  await until('its end', () => !isAlive(relay!.pid));
  const { said } = await dev('status');
  assert.match(said, new RegExp(`\\[--\\] {3}relay +:${ports[1]!.relay} +未运行`));
  assert.match(said, new RegExp(`\\[ok\\] {3}sim +:${ports[1]!.sim} +PID ${sim!.pid} health=OK`));
  await dev('start', '--only', 'relay');
  const after = state(1)!.services;
  // Only the dead relay gets a new process; sim keeps its pid until `--force` replaces a running
  // service as well.
  assert.notEqual(after.relay!.pid, relay!.pid);
  assert.equal(after.sim!.pid, sim!.pid);
  await dev('start', '--only', 'sim', '--force');
  assert.notEqual(state(1)!.services.sim!.pid, sim!.pid);
});

/** A program that has nothing to do with the slot. */
function stranger(t: TestContext): number {
  // Its command line has neither the relay's script nor its port at the end, so `isRunning`
  // answers false although the pid is alive.
  const child = spawn('sleep', ['600'], { stdio: 'ignore', detached: true });
  t.after(() => child.kill());
  return child.pid!;
}

test('a process that has got the number of a service that ended is left alone', async (t) => {
  const { folder, state, dev } = await testSlots(t);
  await dev('start', '--only', 'relay');
  const record = state(1)!.services.relay!;
  await dev('stop');
  const pid = stranger(t);
  const file = path.join(folder, 'var/dev/slot-1/state.json');
  // A true record with only the pid swapped, as if the system had given the number to another
  // program. Slot and services must be right, or `readState` would drop the file and the test
  // would prove nothing.
  fs.writeFileSync(file, JSON.stringify({ slot: 1, startedAt: '', services: { relay: { ...record, pid } } }));
  assert.match((await dev('status')).said, /未运行/);
  assert.match((await dev('stop')).said, /slot 1 已停止/);
  assert.ok(isAlive(pid));
});

test('a port that another program holds is named, and so is its holder', async (t) => {
  const { ports, dev } = await testSlots(t);
  const port = ports[1]!.sim;
  // It listens but answers 404, so the port counts as taken while the health check fails.
  const other = createServer((_, res) => res.writeHead(404).end()).listen(port, '127.0.0.1');
  t.after(() => other.close());
  await once(other, 'listening');
  const { code, said } = await dev('start', '--only', 'relay,sim');
  assert.equal(code, 1);
  // The server lives in the test's own process, hence `process.pid`. Outside Windows `portOwner`
  // gives the pid without a program name.
  assert.match(said, new RegExp(`\n\\[dev\\] 端口 ${port}（sim）已被占用：PID ${process.pid}。\n`));
  const status = await dev('status');
  // Relay stays up although the start as a whole ended with 1.
  assert.match(status.said, /\[ok\] {3}relay .* PID \d+ health=OK/);
  assert.match(status.said, /\[warn\] sim .* 外部进程 health=FAIL/);
  const doctor = await dev('doctor');
  assert.equal(doctor.code, 1);
  assert.match(doctor.said, new RegExp(`sim:${port} ← PID ${process.pid}`));
});

test('a service that ends at its start is told with its last words', async (t) => {
  // A key file that doesn't exist makes release end during its start.
  const { state, dev } = await testSlots(t, { RELEASE_TRUST_PUB: '/no/such/key.pem' });
  const { code, said } = await dev('start', '--only', 'relay,release');
  assert.equal(code, 1);
  assert.match(
    said,
    /\[dev\] release 未通过健康检查（http.*）。日志：var\/dev\/slot-1\/release\.log\n(.*\n)*.*无法读取 RELEASE_TRUST_PUB/,
  );
  // The failed service leaves no record, while the one that came up keeps its own.
  assert.deepEqual(Object.keys(state(1)!.services), ['relay']);
  // Without `--service` only the relay's log is shown, cut to its last line.
  assert.match(
    (await dev('logs', '--tail', '1')).said,
    /^\n──── relay \(var\/dev\/slot-1\/relay\.log\) ────\n\[relay\].*\n\n$/,
  );
  // Sim was never started here; asking for its log gives an empty one, not an error.
  assert.match((await dev('logs', '--service', 'sim')).said, /slot-1\/sim\.log\) ────\n\(空\)/);
});
