import { cutPoints, describeError, newId, textOf, transfer } from '#common';
import type { AgentHeartbeat, AgentJob, AgentJobResult, HostAdapter } from '#contracts/environment-agents';
import { runJob } from './jobs.ts';
import type { Settings } from './settings.ts';

export const VERSION = '0.1.0';

/** A job may bring a package over a slow line: only silence counts. */
const SILENCE_MS = 30_000;

/** Reports that this machine is alive, and takes the service's jobs for it. Nobody has to reach the machine for that. */
export async function startAgent(settings: Settings, driver: HostAdapter): Promise<void> {
  const { base, token, hostId, data } = settings;

  /** Gives the data of the reply. */
  async function ask(path: string, body?: AgentHeartbeat | AgentJobResult) {
    const headers = { 'content-type': 'application/json', 'x-agent-token': token };
    const reply = await transfer(base + path, { headers, body, silenceMs: SILENCE_MS });
    if (reply.ok) return reply.json?.data;
    if (reply.error) throw new Error(reply.detail || reply.error);
    throw new Error(`${path} HTTP ${reply.status} ${textOf(reply.json?.message) || cutPoints(reply.text, 120)}`);
  }

  const run = newId('run_', 4);

  /** Without its container engine a host can do as little as one that is off, and is awaited like one. */
  async function report(): Promise<void> {
    const { available, error } = (await driver.detect?.()) ?? { available: true };
    if (!available) throw new Error(`驱动 ${driver.driver} 不可用（${error}）`);
    await ask('/env/agent/heartbeat', { hostId, version: VERSION, driver: driver.driver, run });
  }

  const heartbeat = () => report().catch((error) => console.warn(`[agent] 心跳失败：${describeError(error)}`));

  async function takeJob(): Promise<void> {
    const job: AgentJob | null = (await ask(`/env/agent/jobs?hostId=${encodeURIComponent(hostId)}`))?.job;
    if (!job) return;
    console.log(`[agent] 领到任务 ${job.id} ${job.action} vm=${job.payload?.vm?.id ?? '—'}`);
    await ask(`/env/agent/jobs/${encodeURIComponent(job.id)}/result`, await outcomeOf(job));
  }

  async function outcomeOf(job: AgentJob): Promise<AgentJobResult> {
    try {
      return { ok: true, result: (await runJob(job, driver, data)) || {} };
    } catch (error) {
      return { ok: false, error: describeError(error) };
    }
  }

  const poll = () => takeJob().catch((error) => console.warn(`[agent] 取任务失败：${describeError(error)}`));

  await heartbeat();
  setInterval(heartbeat, settings.heartbeatMs);
  setInterval(poll, settings.pollMs); // a job that takes minutes holds up no other
  void poll();
}
