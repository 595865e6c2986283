import { call } from './call.ts';
import type { PluginReason } from './plugins.ts';
import type { AgentEvent, TurnEvent } from './turns.ts';

/** The body of a chat turn request. */
export interface TurnRequest {
  /** The prompt for the model: the user's words, then what the page adds about attachments. */
  message: string;
  /** The user's own words, which are stored and shown in place of `message`. */
  userText?: string;
  attachments?: AttachmentUpload[];
  /** Empty for a new session. */
  sessionId?: string;
  appId?: string;
  mode?: string;
  /** Tool plugins of this turn; absent means the account's enabled set. */
  plugins?: string[];
  /** Skills of this turn; absent means the reply mode's own. */
  skills?: string[];
  /** Only make a plan, without any tool. */
  plan?: boolean;
  /** The plan that the user approved and that this turn carries out. */
  planContext?: string;
  /** Go on with a turn that the user stopped. */
  continueTurn?: boolean;
  /** Try a failed turn again from where it failed. */
  resume?: boolean;
  continueFrom?: string;
  continuePaths?: string[];
  quote?: string;
  quoteRole?: 'user' | 'assistant';
  goal?: { goalId: string; round?: number; objective?: string };
  source?: 'schedule';
  schedule?: { id: string; name?: string; at?: number; missed?: boolean };
  permission?: string;
  fileAccess?: 'workspace' | 'full';
}

export const ATTACHMENT_KINDS = ['image', 'video', 'audio', 'text', 'file'] as const;
export type AttachmentKind = (typeof ATTACHMENT_KINDS)[number];

export interface AttachmentUpload {
  name?: string;
  kind?: string;
  size?: number;
  sizeLabel?: string;
  path: string;
}

/** One file of the user's, as stored on a user message. */
export interface AttachmentMeta {
  name: string;
  /** An `AttachmentKind`, or the word found in an old prompt. */
  kind: string;
  sizeLabel: string;
  path: string;
  /** Where the page reads it. */
  url: string;
}

/** Whether turns can run on this machine, and with what. */
export interface ChatHealth {
  runtime: string;
  /** The patch file that fits the agent runtime to this client. */
  patch: string;
  apiKeyConfigured: boolean;
  /** Where the agent runtime was found; empty when there is none. */
  dshSource: 'env' | 'bundled' | 'machine' | '';
  /** It came with the client. */
  dshBundled: boolean;
  model: string;
  /** Turns go to another address than the model's own. */
  baseUrlConfigured: boolean;
  /** The equipment is imitated. */
  demo?: boolean;
  /** Names of the agent's tools. */
  tools: string[];
}

export type JobStatus = 'running' | 'done' | 'error' | 'cancelled';

/** One tool step of a turn, in the running job and in the stored message alike. */
export interface TraceStep {
  /** Number of the event that opened the step. */
  seq: number;
  callId: string;
  name: string;
  /** Milliseconds since the job started. */
  t: number;
  status: 'running' | 'completed' | 'error';
  input: Record<string, unknown>;
  result: string;
  resultTruncated: boolean;
}

export interface AskOption {
  label: string;
  description: string;
  value: string;
}

export type AskStatus = 'waiting' | 'answered' | 'skipped' | 'expired';

/** Why a question expired; empty for every other end. */
export type AskReason = '' | 'timeout' | 'cancelled' | 'done' | 'error';

/** A question that the agent asks the user during a turn. */
export interface AskQuestion {
  id: string;
  createdAt: number;
  status: AskStatus;
  header: string;
  question: string;
  options: AskOption[];
  allowFreeText: boolean;
  multiSelect: boolean;
  page: { index: number; total: number };
  deadlineAt: number;
  /** Numbers of the chosen options, counted from 1, ascending. */
  selected: number[];
  text: string;
  reason: AskReason;
}

/** What the agent's tool sends to ask a question. */
export interface AskRequest {
  question: string;
  header?: string;
  options?: { label: string; description?: string; value?: string }[];
  allowFreeText?: boolean;
  multiSelect?: boolean;
  page?: { index?: number; total?: number };
  timeoutMs?: number;
}

/** The user's answer. Options count from 1. */
export interface AskAnswer {
  qid: string;
  optionIndexes: number[];
  text: string;
}

/** What somebody who waits for an answer receives. */
export interface AskResult {
  qid: string;
  status: AskStatus | 'not_found';
  selected: number[];
  text: string;
  reason: AskReason;
}

/** A settled question as a reloaded page shows it under its turn. */
export interface AskLogEntry {
  id: string;
  status: AskStatus;
  header: string;
  question: string;
  options: AskOption[];
  selected: number[];
  text: string;
  reason: AskReason;
  page: { index: number; total: number };
  answeredAt: number;
}

/** A sub-agent of a running turn. `t` counts from the start of the job to the member's first event. */
export type JobAgent = Omit<AgentEvent, 'kind'>;

/** Whether single members of a team can be cancelled, and why not. */
export interface TeamControl {
  cancelSupported: boolean;
  cancelReason: string;
}

/** The public view of a job. */
export interface JobSummary {
  id: string;
  sessionId: string;
  status: JobStatus;
  at: number;
  startedAt: number;
  endedAt: number | null;
  elapsedMs: number;
  /** The tool at work, `waiting_user` while a question waits, or empty. */
  phase: string;
  steps: number;
  chars: number;
  lastSeq: number;
  firstSeq: number;
  /** Events held for replay. */
  events: number;
  /** Events that came after the log was full. */
  dropped: number;
  message: string;
  /** Only on a turn that is to make a plan. */
  plan?: true;
  cancellable: boolean;
  question: AskQuestion | null;
  snapshot?: JobSnapshot;
}

export interface JobSnapshot {
  text: string;
  truncated: boolean;
  tools: TraceStep[];
  agents: JobAgent[];
  asks: AskLogEntry[];
}

/** The running turn of a session, as the session list shows it. */
export interface RunningState {
  jobId: string;
  startedAt: number;
  elapsedMs: number;
  phase: string;
  steps: number;
  chars: number;
  message: string;
  waiting: boolean;
  question: Pick<AskQuestion, 'id' | 'header' | 'question'> | null;
}

export type ArtifactKind = 'markdown' | 'text' | 'json' | 'csv' | 'image' | 'pdf' | 'archive' | 'office';
export type ArtifactSource = 'present' | 'write' | 'subagent' | 'detail' | 'workspace';

/** A file in the agent workspace that a turn produced. Clients name it by its id, never by its path. */
export interface ArtifactRecord {
  /** `a_<message id>_<n>`; unreadable while the message id is 0. */
  id: string;
  name: string;
  relPath: string;
  kind: ArtifactKind;
  size: number;
  sha256: string;
  source: ArtifactSource;
  description?: string;
  /** Only on a record that was found again after the turn. */
  restored?: true;
}

/** An event of a chat turn before its job has numbered it: the runtime's own, relayed, and those of the gateway. */
export type ChatEvent =
  | TurnEvent
  | StartEvent
  | { kind: 'artifact'; artifact: ArtifactRecord }
  | { kind: 'ask'; question: AskQuestion }
  | AskDoneEvent
  | DoneEvent;

/** `seq` counts a job's events from 1; `t` is the time since the job started, in milliseconds. */
export type ChatStreamEvent = ChatEvent & { seq: number; t: number };

export interface StartEvent {
  kind: 'start';
  appId: string;
  /** Empty for a new session. */
  sessionId: string;
  jobId: string;
  mode: string;
  /** The tool plugins that the request named; null when it named none. */
  plugins: string[] | null;
  disabledPlugins: PluginReason[];
}

export interface AskDoneEvent {
  kind: 'ask_done';
  qid: string;
  status: AskStatus;
  selected: number[];
  text: string;
  reason: AskReason;
}

/** The end of a turn. A cancel puts a short one of its own first, with only the first four fields. */
export interface DoneEvent {
  kind: 'done';
  ok: boolean;
  answer: string;
  sessionId: string;
  error: string | null;
  /** Absent on a failed turn. */
  elapsedMs?: number;
  /** Only on a turn that was to make a plan. */
  plan?: true;
  artifacts?: ArtifactRecord[];
  /** Id of the stored answer; empty when it was not stored. */
  turnId?: string;
  /** Files that the turn changed. */
  changeCount?: number;
  agents?: JobAgent[];
  team?: TeamControl;
}

/** Whether the agent can work, and with what. */
export const chatHealth = call<null, ChatHealth>('GET', '/chat/health');

/** The newest job of a session, running or not. */
export const latestJob = call<{ sessionId: string }, { job: JobSummary | null }>('GET', '/chat/jobs/latest');

/** With `snapshot` also what the job has produced so far. */
export const jobState = call<{ snapshot?: 1 }, { job: JobSummary }>('GET', '/chat/jobs/:id');

/** Also tells how a job ended that was over before. */
export const cancelJob = call<null, { job: JobSummary; wasRunning: boolean; stopped: boolean }>(
  'POST',
  '/chat/jobs/:id/cancel',
);

/** The agent asks the user. */
export const askQuestion = call<AskRequest, { question: AskQuestion }>('POST', '/chat/jobs/:id/ask');

/** What became of the agent's question, when it is settled or `wait` seconds have passed. */
export const awaitAnswer = call<{ wait?: number }, { result: AskResult }>('GET', '/chat/jobs/:id/ask/:qid');

export const answerQuestion = call<AskAnswer, { question: AskQuestion }>('POST', '/chat/jobs/:id/answer');
export const skipQuestion = call<{ qid: string }, { question: AskQuestion }>('POST', '/chat/jobs/:id/skip');
