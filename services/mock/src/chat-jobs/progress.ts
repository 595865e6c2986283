import { cutUnits, textOf } from '#common';
import type { ChatStreamEvent, JobAgent, TraceStep } from '#contracts/chat';
import type { AgentEvent, ToolEvent, ToolResultEvent } from '#contracts/turns';
import { AGENT_PROMPT_MAX, boundedToolResult, boundToolInput, clipText, oneLine } from '#runtime';

export const MAX_AGENTS = 50;
const MAX_TEXT = 200 << 10;
const MAX_TIMELINE = 200;
const MAX_TIMELINE_INPUT = 1024;
const MAX_TIMELINE_RESULT = 2048;
const MAX_AGENT_FILES = 20;

/** What a page asks about a job without its events. */
export interface JobProgress {
  /** Empty for a new session until the agent runtime has named it. */
  sessionId: string;
  phase: string;
  steps: number;
  chars: number;
  text: string;
  textTruncated: boolean;
  timeline: TraceStep[];
  agents: Map<string, JobAgent>;
}

export function noteProgress(job: JobProgress, event: ChatStreamEvent): void {
  switch (event.kind) {
    case 'session':
      if (event.sessionId) job.sessionId = event.sessionId;
      break;
    case 'tool':
      job.phase = event.name;
      job.steps++;
      if (job.timeline.length < MAX_TIMELINE) job.timeline.push(stepOf(event));
      break;
    case 'tool_result':
      fillStep(job.timeline, event);
      break;
    case 'agent':
      mergeAgent(job.agents, event);
      break;
    case 'text':
      addText(job, event.text);
      break;
    case 'text_replace':
      job.text = event.text; // what a page shows from now on
      job.textTruncated = false;
  }
}

function addText(job: JobProgress, piece: string): void {
  job.chars += piece.length;
  if (job.text.length < MAX_TEXT) job.text += piece;
  else job.textTruncated = true;
}

function stepOf(event: ToolEvent & { seq: number; t: number }): TraceStep {
  const { seq, callId, name, t } = event;
  return {
    seq,
    callId,
    name,
    t,
    status: 'running',
    input: fitInput(event.input, MAX_TIMELINE_INPUT),
    result: '',
    resultTruncated: false,
  };
}

/** The input itself while its JSON text keeps to the limit, else a shorter copy. */
export function fitInput(input: Record<string, unknown>, max: number): Record<string, unknown> {
  return JSON.stringify(input).length <= max ? input : boundToolInput(input, max);
}

/**
 * A result belongs to the latest running step of its call. A call whose steps have all ended takes it as its newest
 * result; one without an id goes to the latest step that still runs.
 */
function fillStep(timeline: TraceStep[], event: ToolResultEvent): void {
  const { callId } = event;
  const step =
    timeline.findLast((one) => one.status === 'running' && (!callId || one.callId === callId)) ??
    (callId ? timeline.findLast((one) => one.callId === callId) : undefined);
  if (!step) return;
  const { result, truncated } = boundedToolResult(event.result, MAX_TIMELINE_RESULT);
  step.status = event.status;
  step.result = result;
  step.resultTruncated = truncated;
  step.name ||= event.name;
}

function mergeAgent(agents: Map<string, JobAgent>, event: AgentEvent): void {
  const next = agentOf(event);
  const known = agents.get(next.agentId);
  if (!next.agentId || (!known && agents.size >= MAX_AGENTS)) return;
  agents.set(next.agentId, known ? { ...next, ...whatStays(known, next) } : next);
}

/** A member's first start, its final status, and whatever the newer event leaves empty. */
function whatStays(known: JobAgent, next: JobAgent): Partial<JobAgent> {
  return {
    t: known.t,
    status: next.status === 'running' ? known.status : next.status,
    name: next.name || known.name,
    prompt: next.prompt || known.prompt,
    resultSummary: next.resultSummary || known.resultSummary,
    files: next.files.length ? next.files : known.files,
    elapsedMs: next.elapsedMs || known.elapsedMs,
  };
}

function agentOf(event: AgentEvent): JobAgent {
  return {
    agentId: cutUnits(textOf(event.agentId), 80),
    parentId: cutUnits(textOf(event.parentId), 80),
    name: oneLine(event.name, 80),
    role: event.role,
    prompt: clipText(event.prompt, AGENT_PROMPT_MAX),
    status: event.status,
    t: event.t,
    elapsedMs: event.elapsedMs,
    resultSummary: clipText(event.resultSummary, AGENT_PROMPT_MAX),
    files: [...new Set(event.files.map(relativeFile).filter(Boolean))].slice(0, MAX_AGENT_FILES),
  };
}

/** A path inside the workspace with forward slashes; empty for one that is absolute or leads out. */
function relativeFile(file: string): string {
  const name = file.trim();
  const refused = name.length > 260 || name.includes('\0') || /^([/\\]|[A-Za-z]:|\.\.)/.test(name);
  return refused ? '' : name.replaceAll('\\', '/');
}
