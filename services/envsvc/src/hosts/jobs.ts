import { newId } from '#common';
import type { AgentAction, AgentJob, AgentJobResult, AgentPayload } from '#contracts/environment-agents';

const OFFLINE_AFTER_MS = 45_000;
const LOOK_EVERY_MS = 50;

/** As long as the driver over there may take, and a little longer. */
const LIMITS_MS: Partial<Record<AgentAction, number>> = {
  boot: 630_000, // it may have to fetch the image first
  rollback: 630_000,
  snapshot: 120_000,
  deploy: 120_000,
};
const USUAL_LIMIT_MS = 30_000;

interface Presence {
  /** Milliseconds since 1970, for people. */
  lastSeenAt: number;
  /** The same moment by a clock that nobody can set, which decides. */
  heardAt: number;
  version: string;
  run: string;
}

/** No agent has told what came of a job. It may be done all the same, or still be under way. */
export class Unanswered extends Error {
  override name = 'Unanswered';
  /** It has left, or another one has come in its place; else it is merely late. */
  readonly agentGone: boolean;

  constructor(message: string, agentGone: boolean) {
    super(message);
    this.agentGone = agentGone;
  }
}

/** Work for the agents of other hosts, which come and fetch it. It is lost when this process ends. */
export interface AgentJobs {
  heartbeat(hostId: string, version: string, run?: string): void;
  presenceOf(hostId: string): Presence | null;
  isOnline(hostId: string): boolean;
  /** Tells `listener` of each host that reports for the first time, or again after it or its agent was away. */
  onArrival(listener: (hostId: string) => void): void;
  /** The oldest job that waits for this host, handed out once. */
  take(hostId: string): AgentJob | null;
  /** False when nobody knows the job any more. */
  finish(id: string, result: AgentJobResult): boolean;
  /** Waits until an agent has done the work, and gives what its driver gave. */
  run(hostId: string, action: AgentAction, payload: AgentPayload): Promise<unknown>;
}

interface Queued {
  hostId: string;
  /** Given away with the job: it may hold a whole package. */
  job: AgentJob | null;
  settle(result: AgentJobResult): void;
  abandon(why: string, agentGone: boolean): void;
}

/** `timeoutMs`: one limit for all work, in place of those of each kind. */
export function createAgentJobs(timeoutMs: number | null = null): AgentJobs {
  const hosts = new Map<string, Presence>();
  const listeners: ((hostId: string) => void)[] = [];
  const queue = new Map<string, Queued>();
  let count = 0;

  const isOnline = (hostId: string) =>
    performance.now() - (hosts.get(hostId)?.heardAt ?? Number.NEGATIVE_INFINITY) < OFFLINE_AFTER_MS;

  /** A job that no agent has taken is withdrawn. One that is under way stays known until its result has come. */
  function giveUp(id: string): void {
    if (queue.get(id)?.job) queue.delete(id);
  }

  return {
    heartbeat(hostId, version, run = '') {
      const isAnother = run !== (hosts.get(hostId)?.run ?? run);
      const arrives = isAnother || !isOnline(hostId);
      hosts.set(hostId, { lastSeenAt: Date.now(), heardAt: performance.now(), version, run });
      for (const [id, queued] of isAnother ? queue : []) {
        if (queued.hostId !== hostId || queued.job) continue;
        queue.delete(id);
        queued.abandon(`agent_restarted: ${hostId}`, true);
      }
      if (arrives) for (const tell of listeners) tell(hostId);
    },
    presenceOf: (hostId) => hosts.get(hostId) ?? null,
    isOnline,
    onArrival: (listener) => void listeners.push(listener),
    take(hostId) {
      const next = queue.values().find((queued) => queued.hostId === hostId && queued.job);
      if (!next?.job) return null;
      const job: AgentJob = { ...next.job, status: 'running' };
      next.job = null;
      return job;
    },
    finish(id, result) {
      const queued = queue.get(id);
      queue.delete(id);
      queued?.settle(result);
      return Boolean(queued);
    },
    run(hostId, action, payload) {
      const offline = `agent_offline: ${hostId}`;
      if (!isOnline(hostId)) return Promise.reject(new Unanswered(offline, true));
      const limit = timeoutMs ?? LIMITS_MS[action] ?? USUAL_LIMIT_MS;
      const start = performance.now();
      const id = newId(`job_${++count}_`, 3);
      const job: AgentJob = { id, hostId, action, payload, status: 'pending', at: Date.now() };
      return new Promise((resolve, reject) => {
        const abandon: Queued['abandon'] = (why, agentGone) => {
          clearInterval(watch);
          giveUp(id);
          reject(new Unanswered(why, agentGone));
        };
        const watch = setInterval(() => {
          if (performance.now() - start > limit) abandon('agent_timeout', false);
          else if (!isOnline(hostId)) abandon(offline, true);
        }, LOOK_EVERY_MS);
        const settle = (result: AgentJobResult) => {
          clearInterval(watch);
          if (result.ok) resolve(result.result);
          else reject(new Error(result.error || 'agent_error'));
        };
        queue.set(id, { hostId, job, settle, abandon });
      });
    },
  };
}
