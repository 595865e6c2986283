/*
 * Tests the queue of agent jobs on clocks that the tests move themselves, so that limits of many
 * seconds pass at once. Within a test one queue and its host's last report carry over from step to
 * step, so the order of the steps matters. Where a promise is to fail with time, `assert.rejects`
 * takes hold of it before the time passes, so that the rejection finds a handler.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { AgentPayload } from '#contracts/environment-agents';
import { createAgentJobs } from './jobs.ts';

/**
 * The queue hands the payload on without looking into it, so this little is enough.
 */
const payload = { vm: { id: 'vm_1' } } as AgentPayload;

/** A time that passes when it is told to, and a clock on the wall that can be set besides. */
function clocks(t: TestContext) {
  // `passed` moves both clocks, `set` the wall clock alone.
  let [passed, set] = [0, 1e12];
  t.mock.method(performance, 'now', () => passed);
  t.mock.method(Date, 'now', () => set + passed);
  t.mock.timers.enable({ apis: ['setInterval'] });
  return {
    pass(ms: number): void {
      // The clock moves before the timers fire, so the first look within a tick already sees the
      // whole span.
      passed += ms;
      t.mock.timers.tick(ms);
    },
    jump(ms: number): void {
      set += ms;
    },
  };
}

test('a job is handed out once and ends with its result, its time or its host', async (t) => {
  const { pass } = clocks(t);
  const jobs = createAgentJobs();
  await assert.rejects(jobs.run('h1', 'boot', payload), { message: 'agent_offline: h1' });

  jobs.heartbeat('h1', '0.1.0');
  const done = jobs.run('h1', 'boot', payload);
  assert.equal(jobs.take('h2'), null);
  const job = jobs.take('h1')!;
  assert.deepEqual([job.action, job.status, job.payload, jobs.take('h1')], ['boot', 'running', payload, null]);
  assert.equal(jobs.finish(job.id, { ok: true, result: { port: 1 } }), true);
  assert.deepEqual(await done, { port: 1 });
  // The first result made the queue forget the job.
  assert.equal(jobs.finish(job.id, { ok: true, result: null }), false);

  const failing = jobs.run('h1', 'stop', payload);
  jobs.finish(jobs.take('h1')!.id, { ok: false, error: '' });
  await assert.rejects(failing, { message: 'agent_error' });

  const late = assert.rejects(jobs.run('h1', 'health', payload), { message: 'agent_timeout' });
  const taken = jobs.take('h1')!;
  const untaken = assert.rejects(jobs.run('h1', 'health', payload), { message: 'agent_timeout' });
  // Past the 30,000 ms that `health` may take, but short of the 45,000 after which the host would
  // count as offline.
  pass(30_100);
  await Promise.all([late, untaken]);
  assert.equal(jobs.take('h1'), null, 'withdrawn');
  assert.equal(jobs.finish(taken.id, { ok: true, result: null }), true, 'its result is still expected');

  jobs.heartbeat('h1', '0.1.0', 'run_1');
  const begun = assert.rejects(jobs.run('h1', 'boot', payload), { message: 'agent_restarted: h1' });
  const old = jobs.take('h1')!;
  // Not yet taken, so it outlives the change of run and the new agent can fetch it; `begun` was in
  // the old agent's hands and is abandoned.
  const next = jobs.run('h1', 'stop', payload);
  jobs.heartbeat('h1', '0.1.0', 'run_2');
  await begun;
  assert.equal(jobs.finish(old.id, { ok: true, result: null }), false);
  jobs.finish(jobs.take('h1')!.id, { ok: true, result: null });
  await next;

  const lost = assert.rejects(jobs.run('h1', 'boot', payload), { message: 'agent_offline: h1' });
  // One millisecond short of offline. The 51 that follow pass the limit and cover a whole 50 ms
  // look. `boot` may take far longer, so silence is what ends it.
  pass(44_999);
  assert.equal(jobs.isOnline('h1'), true);
  pass(51);
  await lost;
});

test('a host arrives with its first report, and again after it or its agent was away', (t) => {
  const { pass } = clocks(t);
  const jobs = createAgentJobs();
  const arrived: string[] = [];
  jobs.onArrival((hostId) => arrived.push(hostId));
  // Arrivals are counted in total: 44,999 ms of silence add none, 45,000 add one, and a new run
  // adds one after a single millisecond.
  const reports: [silence: number, run: string, arrivals: number][] = [
    [0, 'run_1', 1],
    [44_999, 'run_1', 1],
    [45_000, 'run_1', 2],
    [1, 'run_2', 3],
  ];
  for (const [silence, run, arrivals] of reports) {
    pass(silence);
    jobs.heartbeat('h1', '0.1.0', run);
    assert.equal(arrived.length, arrivals);
  }
});

test('a clock that is set sends no host away, ends no job and keeps none that is gone', async (t) => {
  const { pass, jump } = clocks(t);
  const jobs = createAgentJobs();
  for (const ms of [3_600_000, -3_600_000]) {
    jobs.heartbeat('h1', '0.1.0');
    const done = jobs.run('h1', 'stop', payload);
    jump(ms);
    // Stays below the job's limit of 30,000 ms, so just the jump could end it.
    pass(29_000);
    assert.equal(jobs.isOnline('h1'), true);
    jobs.finish(jobs.take('h1')!.id, { ok: true, result: null });
    await done;

    const late = assert.rejects(jobs.run('h1', 'stop', payload), { message: 'agent_offline: h1' });
    jump(ms);
    // Silence is now 45,050 ms, while this job is 16,050 ms old: it ends by its host and not by
    // its own limit.
    pass(16_050);
    await late;
    assert.equal(jobs.isOnline('h1'), false);
  }
});
