import type { TraceStep } from '#contracts/chat';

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

/** One use of a tool. `input` and `result` are as they came: mask them before they are shown or copied. */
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
  ms: number;
}

/** Pairs tool events with their results. A step that still runs lasts until `nowT`. */
export function timelineFromEvents(_events: TimelineEvent[], _options: { nowT?: number } = {}): TimelineStep[] {
  return [];
}

/** The events that a stored or running job's steps stand for, those after `fromSeq` only. */
export function eventsFromSnapshot(_tools: TraceStep[], _fromSeq = 0): TimelineEvent[] {
  return [];
}

export function stepsFromSnapshot(tools: TraceStep[], fromSeq = 0, options: { nowT?: number } = {}): TimelineStep[] {
  return timelineFromEvents(eventsFromSnapshot(tools, fromSeq), options);
}

/** The steps as JSON text, secrets masked. */
export function traceJson(steps: TimelineStep[]): string {
  return JSON.stringify({ steps }, null, 2);
}

/** What a running tool is doing, for the run line. */
export function stepText(_tool: string): string {
  return '执行操作';
}

/** Elapsed time of a turn, like `1 分 05 秒`. */
export function elapsedText(ms: number): string {
  return `${ms}`;
}

/** The page's address once a new chat has its session; empty when the address cannot be read. */
export function sessionUrl(_address: string, _sessionId: string): string {
  return '';
}
