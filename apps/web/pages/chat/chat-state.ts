import type { AskQuestion } from '#contracts/chat';
import type { PluginSummary } from '#contracts/plugins';
import { store } from '#kit';
import type { HistoryRow, PendingAttachment, SendQueue } from './records.ts';

const SESSION_KEY = 'davudov.session';

/** What the user chose for a session's turns. The browser keeps each by session; a turn goes out with what is shown. */
export interface SessionChoices {
  /** How the agent answers. */
  mode: string;
  /** It is to give a plan before it does anything. */
  plan: boolean;
  /** Null while the session follows its reply mode. */
  skills: string[] | null;
  /** Null while the session follows the settings. */
  plugins: string[] | null;
}

/** The page's one state. Every module reads and writes it in place; nobody keeps a copy. */
export const S = {
  /** Empty while the page shows a new session that the gateway has not named yet. */
  sessionId: '',
  /** The page has drawn what was there before it; until then messages wait in the queue. */
  ready: false,
  /** A turn request is under way, or a background job is being followed. */
  busy: false,
  /** Closes the page's connection to that turn. */
  abortCtrl: null as AbortController | null,
  /** The user's own words of the last turn really sent; a new session is called by them. */
  lastUserText: '',
  /** Files for the next message. */
  pendingAttach: [] as PendingAttachment[],
  chosen: { mode: 'standard', plan: false, skills: null, plugins: null } as SessionChoices,
  /** Every plugin that the gateway knows. */
  allPlugins: [] as PluginSummary[],
  /** The model looks at pictures itself; undefined until somebody has asked. */
  visionOn: undefined as boolean | undefined,
  /** The gateway's job of the turn that is run or followed. */
  activeJobId: '',
  /** Its name once the gateway gives it, while a turn request is out; empty when it ends without one. */
  jobNamed: Promise.resolve(''),
  /** A queued message waits for the current turn to wind down, to go out before all others. */
  interrupting: false,
};

/** What the last replay of the history drew. */
export const historyState = { n: 0, merged: [] as HistoryRow[] };
/** Questions by id, so that a replayed answer can name the option that the user chose. */
export const askSeen = new Map<string, Pick<AskQuestion, 'options'>>();
/** Questions whose answer already stands in the conversation. */
export const askNoted = new Set<string>();
/** Send queues by session id, or `new`. */
export const chatQueues = new Map<string, SendQueue>();

export function isSessionId(id: string): boolean {
  return /^session-[0-9a-f-]{8}/i.test(id);
}

/** The key of what the browser keeps for a session; one without a name yet shares `new`. */
export function sessionKey(id = S.sessionId): string {
  return id || 'new';
}

export function setSession(id: string): void {
  S.sessionId = id;
  if (id) store.set(SESSION_KEY, id);
  else store.remove(SESSION_KEY);
}

/** Tells the other parts of this page. */
export function announce(name: string, detail: Record<string, unknown>): void {
  window.dispatchEvent(new CustomEvent(`davudov:${name}`, { detail }));
}
