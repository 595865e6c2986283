/** One line that an agent runtime writes on standard output with `--json`. Readers skip every other `type`. */
export type AgentLine =
  | { type: 'session'; sessionId: string }
  | { type: 'thinking' }
  | { type: 'tool_call'; tool: string; callId: string; input: unknown }
  | { type: 'tool_result'; callId: string; result: string; status: 'completed' | 'error' }
  | { type: 'text'; text: string }
  | { type: 'final'; text: string }
  | { type: 'status'; phase: string };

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
  /** From here on the model is told a shortened form of what was said before. */
  | { type: 'context/shortened'; data: object }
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
