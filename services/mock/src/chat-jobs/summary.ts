import type { JobAgent, JobSnapshot, JobSummary, TraceStep } from '#contracts/chat';
import { boundedToolResult } from '#runtime';
import type { ChatJob } from './job.ts';
import { fitInput } from './progress.ts';
import { publicQuestion } from './questions.ts';

export const TRACE_MAX_STEPS = 200;
export const TRACE_INPUT_MAX = 512;
export const TRACE_RESULT_MAX = 1024;

/** Where a job stands. The snapshot adds what it has produced, for a page that comes back to it. */
export function jobSummary(job: ChatJob, options?: { snapshot?: boolean }): JobSummary;
export function jobSummary(job: ChatJob | null, options?: { snapshot?: boolean }): JobSummary | null;
export function jobSummary(job: ChatJob | null, options: { snapshot?: boolean } = {}): JobSummary | null {
  if (!job) return null;
  const { id, sessionId, status, at, endedAt, phase, steps, chars, lastSeq, message } = job;
  return {
    id,
    sessionId,
    status,
    at,
    startedAt: at,
    endedAt: endedAt ?? null,
    elapsedMs: Math.max(0, (endedAt ?? Date.now()) - at),
    phase,
    steps,
    chars,
    lastSeq,
    firstSeq: job.events[0]?.seq ?? 0,
    events: job.events.length,
    dropped: lastSeq - job.events.length,
    message,
    ...(job.plan ? { plan: true } : {}),
    cancellable: status === 'running',
    question: publicQuestion(job.questions.get(job.pending ?? '')),
    ...(options.snapshot ? { snapshot: snapshotOf(job) } : {}),
  };
}

function snapshotOf(job: ChatJob): JobSnapshot {
  const { text, textTruncated: truncated, timeline: tools, askLog: asks } = job;
  return { text, truncated, tools, agents: jobAgents(job), asks };
}

/** The sub-agents of a job in the order in which they started. */
export function jobAgents(job: ChatJob): JobAgent[] {
  return [...job.agents.values()].sort((a, b) => a.t - b.t || a.agentId.localeCompare(b.agentId));
}

/** The tool steps as they are stored with the answer: shorter than in the job, since every message carries them. */
export function traceForStore(
  timeline: TraceStep[],
  { maxSteps = TRACE_MAX_STEPS, inputMax = TRACE_INPUT_MAX, resultMax = TRACE_RESULT_MAX } = {},
): TraceStep[] {
  return timeline.slice(0, maxSteps).map((step) => {
    const { result, truncated } = boundedToolResult(step.result, resultMax);
    const input = fitInput(step.input, inputMax);
    return { ...step, input, result, resultTruncated: step.resultTruncated || truncated };
  });
}
