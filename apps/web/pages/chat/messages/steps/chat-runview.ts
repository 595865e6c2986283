import type { TraceStep } from '#contracts/chat';
import { displayOf, stepLabel, textOf } from './step-texts.ts';

/** What the timeline needs of a turn's events. `t` counts milliseconds from the start of the job. */
export interface TimelineEvent {
  kind: string;
  t?: number;
  seq?: number;
  name?: string;
  callId?: string;
  input?: unknown;
  status?: string;
  result?: unknown;
  resultTruncated?: boolean;
}

/** One use of a tool. `input` and `result` are as they came: what is shown or copied of them goes through `displayOf`. */
export interface TimelineStep {
  seq: number;
  name: string;
  label: string;
  callId: string;
  input: unknown;
  startT: number;
  endT: number;
  status: 'running' | 'ok' | 'error';
  result: string;
  resultTruncated: boolean;
  resultFilled: boolean;
  /** How long it took. */
  ms: number;
}

/** Steps and results that are still to find each other. */
interface Pairing {
  steps: TimelineStep[];
  /** The last step that nothing has ended yet. */
  open: TimelineStep | undefined;
  byCall: Map<string, TimelineStep>;
  /** Results that came before their tool, as after a gap in the stream. */
  early: Map<string, TimelineEvent>;
}

/**
 * Pairs tools with their results. Durations come from the events' own times, so a turn shows the same steps to a page
 * that watched and to one that came later. A step that still runs lasts until `nowT`.
 */
export function timelineFromEvents(events: TimelineEvent[], { nowT = 0 } = {}): TimelineStep[] {
  const pairing: Pairing = { steps: [], open: undefined, byCall: new Map(), early: new Map() };
  for (const event of events) {
    if (event.kind === 'tool') startStep(pairing, event);
    else if (event.kind === 'tool_result') takeResult(pairing, event);
    else if (['text', 'done', 'turn_end'].includes(event.kind)) endOpen(pairing, timeOf(event));
  }
  const { steps, open } = pairing;
  if (open) open.endT = Math.max(open.startT, nowT);
  for (const step of steps) step.ms = step.endT - step.startT;
  return steps;
}

function startStep(pairing: Pairing, event: TimelineEvent): void {
  const { name = '', callId = '', seq = 0, input } = event;
  const startT = timeOf(event);
  endOpen(pairing, startT);
  const step: TimelineStep = {
    seq,
    name,
    label: stepLabel(name),
    callId,
    input,
    startT,
    endT: startT,
    status: 'running',
    result: '',
    resultTruncated: false,
    resultFilled: false,
    ms: 0,
  };
  pairing.steps.push(step);
  pairing.open = step;
  if (!callId) return;
  pairing.byCall.set(callId, step);
  const result = pairing.early.get(callId);
  if (result) fill(pairing, step, result);
}

function takeResult(pairing: Pairing, event: TimelineEvent): void {
  const { steps, open, byCall, early } = pairing;
  const callId = event.callId ?? '';
  const step = byCall.get(callId) ?? open ?? steps.findLast((other) => !other.resultFilled);
  if (step) fill(pairing, step, event);
  else if (callId) early.set(callId, event);
}

/** The first result counts; a repeated one is dropped. */
function fill(pairing: Pairing, step: TimelineStep, event: TimelineEvent): void {
  if (step.resultFilled) return;
  step.endT = Math.max(step.startT, timeOf(event));
  step.status = event.status === 'error' ? 'error' : 'ok';
  step.result = textOf(event.result);
  step.resultTruncated = event.resultTruncated === true;
  step.resultFilled = true;
  if (pairing.open === step) pairing.open = undefined;
}

/** A tool whose server reports no results lasts until whatever comes next. */
function endOpen(pairing: Pairing, t: number): void {
  const { open } = pairing;
  if (!open) return;
  open.endT = Math.max(open.startT, t);
  open.status = 'ok';
  pairing.open = undefined;
}

function timeOf(event: TimelineEvent): number {
  return Number(event.t) || 0;
}

/** The events that a job's stored steps stand for, those after `fromSeq` only. */
export function eventsFromSnapshot(tools: Partial<TraceStep>[], fromSeq = 0): TimelineEvent[] {
  return tools.flatMap((tool, index) => {
    const { seq = 0, name, callId, input, status, result, resultTruncated, t = 0 } = tool;
    if (seq <= fromSeq) return [];
    const start: TimelineEvent = { kind: 'tool', name, callId, seq, t, input };
    if (!status || status === 'running') return [start];
    const next = tools[index + 1]?.t ?? t; // a stored step has no end of its own
    return [start, { kind: 'tool_result', name, callId, seq, t: Math.max(t, next), status, result, resultTruncated }];
  });
}

export function stepsFromSnapshot(
  tools: Partial<TraceStep>[],
  fromSeq = 0,
  options: { nowT?: number } = {},
): TimelineStep[] {
  return timelineFromEvents(eventsFromSnapshot(tools, fromSeq), options);
}

/** The steps as JSON text, secrets masked. */
export function traceJson(steps: TimelineStep[]): string {
  const shown = steps.map(({ name, status, ms, input, result }) => ({
    name,
    status: status === 'ok' ? 'completed' : status,
    ms: Math.max(0, Math.round(ms) || 0),
    input: displayOf(input),
    result: displayOf(result),
  }));
  return JSON.stringify({ steps: shown }, null, 2);
}

/** The page's address once a new chat has its session, so that a reload finds it again; empty for no address. */
export function sessionUrl(address: string, sessionId: string): string {
  const url = URL.parse(address);
  if (!url) return '';
  url.searchParams.set('session', sessionId);
  url.searchParams.delete('new');
  return url.pathname + url.search + url.hash;
}
