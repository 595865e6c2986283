/** One event of an agent turn, as the runtime host reports it and the gateway relays it. */
export type TurnEvent =
  | { kind: 'session'; sessionId: string }
  /** `text`: why nothing is heard of the turn yet. */
  | { kind: 'thinking'; text?: string }
  | ToolEvent
  | ToolResultEvent
  | { kind: 'text'; text: string }
  | { kind: 'turn_end' }
  | AgentEvent
  | { kind: 'error'; message: string; detail?: string }
  | { kind: 'retry'; attempt: number; reason: string; waitMs: number }
  | { kind: 'detail_saved'; path: string; chars: number }
  | TextReplaceEvent;

export interface ToolEvent {
  kind: 'tool';
  name: string;
  /** Pairs the call with its result; empty when the agent runtime gives none. */
  callId: string;
  /** A short copy of the parameters, with `_truncated` when anything was cut. */
  input: Record<string, unknown>;
}

export interface ToolResultEvent {
  kind: 'tool_result';
  name: string;
  callId: string;
  status: 'completed' | 'error';
  result: string;
  resultTruncated: boolean;
}

/** The shortened answer that takes the place of what was streamed. */
export interface TextReplaceEvent {
  kind: 'text_replace';
  text: string;
  mode: string;
  guard: GuardKind;
  /** Where the full answer was saved in the workspace; empty when it was not. */
  detailPath: string;
}

/** `compressed`: shortened by the model. `truncated`: cut. */
export type GuardKind = 'compressed' | 'truncated';

export type AgentStatus = 'running' | 'done' | 'failed' | 'cancelled';
export type AgentRole = 'subagent' | 'fork';

/** A sub-agent's state during a turn. Later events about the same `agentId` replace the earlier ones. */
export interface AgentEvent {
  kind: 'agent';
  agentId: string;
  /** The session that dispatched it: the turn's own, or another sub-agent's. */
  parentId: string;
  name: string;
  role: AgentRole;
  prompt: string;
  status: AgentStatus;
  /** Milliseconds since the turn started. */
  t: number;
  elapsedMs: number;
  resultSummary: string;
  /** Paths relative to the workspace. */
  files: string[];
}

/** One sub-agent of a turn, as its stored session tells it. */
export interface TeamMember extends Omit<AgentEvent, 'kind' | 't' | 'prompt'> {
  /** Its start, in epoch milliseconds. */
  t: number;
  /** Known only from the call that dispatched the sub-agent. */
  prompt?: string;
  callId?: string;
  error: string;
  /** 1 for a sub-agent that the turn's own agent dispatched. */
  depth: number;
  approvals: ApprovalReference[];
}

/** A held write that a sub-agent's tool result mentioned. */
export interface ApprovalReference {
  approvalId: string;
  title: string;
  /** Filled in by the pages. */
  status: string;
}

export type TurnResult = TurnSuccess | TurnFailure;

export interface TurnSuccess {
  ok: true;
  /** Exit code of the agent runtime; null when a signal ended it. An answer counts whatever the code is. */
  code: number | null;
  answer: string;
  sessionId: string;
  /** From the start of the first attempt to the end of the last, waits included. */
  elapsedMs: number;
  attempts: number;
  /** The rest is there only when the answer was too long for its reply mode. */
  modeGuard?: GuardKind;
  charsBefore?: number;
  detailPath?: string;
}

export interface TurnFailure {
  ok: false;
  /** A code in lower snake case, for some followed by ": " and a detail. */
  error: string;
  /** What the user can do, in Chinese; may be empty. */
  detail: string;
  /** What had been answered before the failure. */
  answer: string;
  sessionId: string;
  attempts: number;
}
