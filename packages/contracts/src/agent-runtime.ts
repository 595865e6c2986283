import path from 'node:path';
import { isInside } from '#common/paths';

/** One line that an agent runtime writes on standard output with `--json`. Readers skip every other `type`. */
export type AgentLine =
  | { type: 'session'; sessionId: string }
  | { type: 'thinking' }
  | { type: 'tool_call'; tool: string; callId: string; input: unknown }
  | { type: 'tool_result'; callId: string; result: string; status: 'completed' | 'error' }
  | { type: 'text'; text: string }
  | { type: 'final'; text: string }
  | { type: 'status'; phase: string };

/** What this client tells its own agent runtime through the environment, beside what any agent runtime is told. */
export interface AgentEnvironment {
  /** `none`: the turn may only talk. */
  DAVUDOV_AGENT_TOOLS: 'all' | 'none';
  /**
   * Files and folders that no tool may reach, wherever the workspace lies; separated like those in `PATH`. `*` at the end
   * stands for all in a folder that is hidden, or that a terminal there would run by its name alone.
   */
  DAVUDOV_CLOSED_FOLDERS: string;
}

const HIDDEN_OR_RUN = process.platform === 'win32' ? /^\.|\.(com|exe|bat|cmd|vb[se]|jse?|ws[fh]|msc)$/i : /^\./;

/** Whether a file lies in one of the places that `DAVUDOV_CLOSED_FOLDERS` names. */
export function isInClosed(place: string, file: string): boolean {
  if (path.basename(place) !== '*') return isInside(place, file);
  const folder = path.dirname(place);
  return isInside(folder, file) && HIDDEN_OR_RUN.test(path.relative(folder, file).split(path.sep)[0]!);
}

/**
 * The folder under `<home>/sessions/` that holds the sessions of a working folder; in it each session has a folder
 * named by its id. Empty for an empty path.
 */
export function sessionDirName(cwd: string): string {
  const folder = cwd.trim();
  return folder && `--${folder.replace(/[^A-Za-z0-9._-]+/g, '-')}--`;
}

/** The first line of a session file. Times are epoch milliseconds. */
export interface SessionHeader {
  type: 'session';
  id: string;
  createdAt: number;
  cwd: string;
  /** The session that dispatched this one; only sub-agents have it. */
  parentSession?: string;
  origin?: string;
  /** 1 for a sub-agent of the turn's own agent. */
  delegationDepth?: number;
}

/** Every further line of a session file. */
export type SessionEvent = { time: number } & (
  | { type: 'user/message'; data: { content: MessageBlock[] } }
  /** Told to the model by the runtime itself; no person wrote or reads it. */
  | { type: 'context/message'; data: { content: MessageBlock[] } }
  /** From here on the model is told a shortened form of what was said before: it was shortened so many times in a row. */
  | { type: 'context/shortened'; data: { times: number } }
  /** The model did not take what was said last. The conversation goes on as if that had never been said. */
  | { type: 'context/withdrawn'; data: object }
  /** A piece of an answer that is still coming in. It counts when the run ends before the whole answer is there. */
  | { type: 'assistant/partial'; data: { text: string } }
  | { type: 'assistant/message'; data: { message: AssistantMessage; usage: MessageUsage } }
  | { type: 'tool/call'; data: { callId: string; name: string; arguments: Record<string, unknown> } }
  | { type: 'tool/result'; data: { callId: string; message: { isError: boolean; content: MessageBlock[] } } }
  | { type: 'turn/end'; data: { reason: TurnEndReason } }
  | { type: 'subagent/descriptor'; data: { label: string; provider: string } }
);

/** A piece of a message; those of type `text` carry the text that people read. */
export interface MessageBlock {
  type: string;
  text?: string;
  [detail: string]: unknown;
}

export interface AssistantMessage {
  role: 'assistant';
  model: string;
  content: MessageBlock[];
}

export interface MessageUsage {
  inputTokens: number;
  outputTokens: number;
  totalTokens: number;
}

export type TurnEndReason = { kind: 'completed' } | { kind: 'error'; error: { message: string; code?: string } };
