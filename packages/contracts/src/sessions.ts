import { call } from './call.ts';
import type { ArtifactRecord, AttachmentMeta, RunningState, TeamControl, TraceStep } from './chat.ts';
import type { Damaged } from './settings.ts';
import type { TeamMember } from './turns.ts';

/** All times are whole milliseconds since 1970. */

export type MessageRole = 'user' | 'assistant';

export type MessageStatus = 'ok' | 'running' | 'failed' | 'cancelled';

/** One chat session of the local database. */
export interface SessionRow {
  id: string;
  /** The first question, or the name that the user gave it. */
  title: string;
  appId: string;
  /** Reply mode of its turns. */
  mode: string;
  /** The agent's working folder. */
  cwd: string;
  createdAt: number;
  updatedAt: number;
  /** `dsh`: taken over from a session file of the agent runtime. */
  source: 'local' | 'dsh';
  /** Empty at the root. */
  folderId: string;
  messageCount: number;
  userCount: number;
  assistantCount: number;
  /** Failed and cancelled messages. */
  failedCount: number;
  /** 0 without messages. */
  lastMessageAt: number;
}

/** One message. A turn has two: the user's and the agent's, whose id names the turn. */
export interface MessageRow {
  /** Never reused, also after a deletion. */
  id: number;
  sessionId: string;
  /** Position in the session, from 1. */
  seq: number;
  role: MessageRole;
  text: string;
  status: MessageStatus;
  error: string;
  model: string;
  tokensIn: number | null;
  tokensOut: number | null;
  attachments: AttachmentMeta[];
  artifacts: ArtifactRecord[];
  trace: TraceStep[];
  at: number;
}

export interface ChatFolder {
  id: string;
  name: string;
  position: number;
  /** Sessions in it; only in lists. */
  count?: number;
}

/** Where a row of the session list comes from. */
export type SessionOrigin = 'db' | 'dsh' | 'index' | 'running';

/** One row of the session list. */
export interface SessionListRow {
  id: string;
  title: string;
  createdAt: number;
  updatedAt: number;
  userCount: number;
  assistantCount: number;
  toolCalls: number;
  frames: number;
  badFrames: number;
  source: SessionOrigin;
  /** Whether its messages can be read. */
  replayable: boolean;
  /** Its first turn has not ended. */
  pending?: boolean;
  /** Neither the database nor a session file holds it. */
  orphan?: true;
  mode?: string;
  /** Tool plugins chosen for this session; null for the account's own. */
  plugins?: string[] | null;
  /** The user named it. */
  renamed?: true;
  failedCount?: number;
  running: RunningState | null;
  /** Empty at the root. */
  folderId: string;
}

export interface SessionList {
  count: number;
  workspace: string;
  /** A turn runs in some session, listed or not. */
  hasRunning: boolean;
  folders: ChatFolder[];
  sessions: SessionListRow[];
}

/** The history of a session as the chat page shows it again. */
export interface SessionReplay {
  id: string;
  title: string;
  frames: number;
  badFrames: number;
  usage: TokenUsage;
  source: 'db' | 'dsh';
  messages: ReplayMessage[];
}

export interface TokenUsage {
  input: number;
  output: number;
  total: number;
}

export type ReplayMessage = ReplayUserMessage | ReplayAnswer;

interface ReplayState {
  /** Absent on messages that only a session file of the agent runtime holds. */
  at?: number;
  /** Only when the turn did not end well. */
  status?: Exclude<MessageStatus, 'ok'>;
  error?: string;
}

export interface ReplayUserMessage extends ReplayState {
  role: 'user';
  text: string;
  attachments: AttachmentMeta[];
  /** The goal round that sent it. */
  goal?: { goalId: string; round: number };
  /** A scheduled task sent it. */
  source?: 'schedule';
}

export interface ReplayAnswer extends ReplayState {
  role: 'assistant';
  text: string;
  artifacts?: ArtifactRecord[];
  trace: TraceStep[];
  /** Names the turn for its changes and its team. */
  turnId?: string;
  /** The answer is a plan that waits for the user's approval. */
  plan?: true;
}

/** One file in the list of everything that a session produced. */
export interface SessionArtifactRow {
  id: string;
  name: string;
  kind: string;
  size: number;
  source: string;
  sourceLabel: string;
  relPath: string;
  /** The how-manieth question it answers, from 1. */
  turn: number;
  at: number;
  messageId: number;
  /** Position among the files of its message, from 1. */
  index: number;
}

export interface SessionArtifacts {
  id: string;
  count: number;
  artifacts: SessionArtifactRow[];
}

/** A sub-agent of a past turn. The note says why nothing but its dispatch is known. */
export interface PastMember extends TeamMember {
  note?: string;
}

/** What was forgotten of a session's files. The files themselves stay. */
export interface ClearedArtifacts {
  id: string;
  cleared: number;
  messages: number;
  filesDeleted: 0;
}

/** The sub-agents of one past turn. */
export interface TurnTeam {
  turnId: string;
  sessionId: string;
  agents: PastMember[];
  control: TeamControl;
  source: 'sessions' | 'trace' | 'none';
  dispatchCount: number;
}

/** An entry of a workspace folder. */
export interface WorkspaceChoice extends Damaged {
  path: string;
  default: string;
}

export interface WorkspaceEntry {
  name: string;
  dir: boolean;
  size: number;
  /** Relative to the workspace, with "/" as separator. */
  rel: string;
}

/** What a folder of the workspace holds: folders first, hidden entries left out. */
export interface WorkspaceListing {
  root: string;
  path: string;
  count: number;
  entries: WorkspaceEntry[];
}

/** The newest sessions and all folders. With a search: the sessions that have it in their title or id. */
export const listSessions = call<{ limit?: number; q?: string }, SessionList>('GET', '/sessions');

/** Everything that was said in a session. */
export const replaySession = call<null, SessionReplay>('GET', '/sessions/:id');

export const renameSession = call<{ title: string }, { id: string; title: string }>('POST', '/sessions/:id/rename');
export const deleteSession = call<null, { deleted: string }>('DELETE', '/sessions/:id');

/** Every file that the session's turns have produced, newest first. */
export const sessionArtifacts = call<null, SessionArtifacts>('GET', '/sessions/:id/artifacts');

export const clearArtifacts = call<null, ClearedArtifacts>('DELETE', '/sessions/:id/artifacts');

/** The sub-agents of a turn that is over, with what their own sessions tell of them. */
export const turnTeam = call<null, TurnTeam>('GET', '/sessions/:id/turns/:turnId/team');

/** Stops whatever runs in a session, or everywhere when none is named. */
export const stopTurns = call<{ sessionId?: string }, { stopped: number; cancelled: number }>('POST', '/chat/stop');

/** Puts a session into a folder; the empty id is the root. */
export const fileSession = call<{ folderId: string }>('POST', '/sessions/:id/folder');

export const createFolder = call<{ name: string }, { folder: ChatFolder }>('POST', '/folders');
export const renameFolder = call<{ name: string }>('POST', '/folders/:id/rename');

/** The sessions in it go back to the root. */
export const deleteFolder = call('DELETE', '/folders/:id');

/** The folder that the agent works in. */
export const workspaceChoice = call<null, WorkspaceChoice>('GET', '/workspace');
export const chooseWorkspace = call<{ path: string }, { path: string }>('POST', '/workspace');
export const listWorkspace = call<{ path?: string }, WorkspaceListing>('GET', '/workspace/files');
