import { cutPoints, describeError, newId, textOf } from '#common';
import { askService } from '#contracts/ask-service';
import type { Call, PathValues } from '#contracts/call';
import type { AgentJob, AgentJobResult, HostAdapter } from '#contracts/environment-agents';
import * as calls from '#contracts/environment-agents';
import { runJob } from './jobs.ts';
import type { Settings } from './settings.ts';

export const VERSION = '0.1.0';

/** A job may bring a package over a slow line: only silence counts. */
const SILENCE_MS = 30_000;

/** Reports that this machine is alive, and takes the service's jobs for it. Nobody has to reach the machine for that. */
export async function startAgent(settings: Settings, driver: HostAdapter): Promise<void> {
  const { base, token, hostId, data } = settings;

  async function ask<Sent, Given>(call: Call<Sent, Given>, values: PathValues, sent: Sent): Promise<Given> {
    const headers = { 'x-agent-token': token };
    const reply = await askService(base, call, values, sent, { headers, silenceMs: SILENCE_MS });
    if (reply.ok) return reply.data;
    if (reply.error) throw new Error(reply.detail || reply.error);
    throw new Error(`${call.path} HTTP ${reply.status} ${textOf(reply.json?.message) || cutPoints(reply.text, 120)}`);
  }

  const run = newId('run_', 4);

  /** Without its container engine a host can do as little as one that is off, and is awaited like one. */
  async function report(): Promise<void> {
    const { available, error } = (await driver.detect?.()) ?? { available: true };
    if (!available) throw new Error(`驱动 ${driver.driver} 不可用（${error}）`);
    await ask(calls.reportAgent, {}, { hostId, version: VERSION, driver: driver.driver, run });
  }

  const heartbeat = () => report().catch((error) => console.warn(`[agent] 心跳失败：${describeError(error)}`));

  async function takeJob(): Promise<void> {
    const { job } = await ask(calls.takeJob, {}, { hostId });
    if (!job) return;
    console.log(`[agent] 领到任务 ${job.id} ${job.action} vm=${job.payload?.vm?.id ?? '—'}`);
    await ask(calls.finishJob, { id: job.id }, await outcomeOf(job));
  }

  async function outcomeOf(job: AgentJob): Promise<AgentJobResult> {
    try {
      return { ok: true, result: (await runJob(job, driver, data)) || {} };
    } catch (error) {
      return { ok: false, error: describeError(error) };
    }
  }

  let isSilent = false;

  /** A service that has just started knows no host yet, and could do nothing here until the next report. */
  async function poll(): Promise<void> {
    try {
      await takeJob();
      if (isSilent) await heartbeat();
      isSilent = false;
    } catch (error) {
      isSilent = true;
      console.warn(`[agent] 取任务失败：${describeError(error)}`);
    }
  }

  await heartbeat();
  setInterval(heartbeat, settings.heartbeatMs);
  setInterval(poll, settings.pollMs); // a job that takes minutes holds up no other
  void poll();
}
