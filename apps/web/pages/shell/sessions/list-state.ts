import type { ChatFolder, SessionList, SessionListRow } from '#contracts/sessions';

/** What the last answer said of the sessions, and what only this page knows about them. */
export const list = {
  rows: [] as SessionListRow[],
  folders: [] as ChatFolder[],
  /** The search that the rows answer. */
  query: '',
  state: 'loading' as 'loading' | 'ready' | 'unavailable',
  /** Folders that the user closed; all others are open. */
  closed: new Set<string>(),
  /** Sessions at work, with how many of their turns had failed before. */
  running: new Map<string, number>(),
  /** The same of those that ended while another one was open. */
  done: new Map<string, number>(),
};

let draw = () => {};

/** Whoever shows the list draws it anew when `paintSessions` says that it has changed. */
export function onListChange(redraw: () => void): void {
  draw = redraw;
}

/** Shows the list as it was last fetched, and whatever this page has changed since. */
export function paintSessions(): void {
  draw();
}

/** Takes over an answer. `open` is the session that the user is looking at: it needs no mark. */
export function takeList(data: Partial<SessionList> | undefined, query: string, open: string): void {
  const rows = (data?.sessions ?? []).map((row: SessionListRow & { sessionId?: string }) => ({
    ...row,
    id: row.id || row.sessionId || '',
    title: row.title || '',
  }));
  // Every answer names the sessions that run, also one to a search that they don't match.
  const running = new Map(rows.filter(isRunning).map(({ id, failedCount = 0 }) => [id, failedCount]));
  for (const [id, failed] of list.running) list.done.set(id, failed);
  for (const id of [open, ...running.keys()]) list.done.delete(id);
  const folders = Array.isArray(data?.folders) ? data.folders : [];
  Object.assign(list, { rows, folders, query, running, state: 'ready' });
}

export function isRunning(row: SessionListRow): boolean {
  return Boolean(row.running?.jobId);
}

export function isWaiting(row: SessionListRow): boolean {
  return isRunning(row) && Boolean(row.running?.waiting);
}

/** The rows of one folder; the empty id is the root. */
export function rowsIn(folderId: string): SessionListRow[] {
  return list.rows.filter((row) => (row.folderId || '') === folderId);
}
