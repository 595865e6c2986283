import fs from 'node:fs';
import { asRecord, breather, cutUnits, numberOf, parseJson, textOf } from '#common';
import type { MessageRole } from '#contracts/sessions';
import { readSessionBuffer } from '#runtime';
import { type SessionFolder, sessionFolders, spokenIn } from './agent-files.ts';
import { type StoreBackend, TITLE_MAX, timeOf } from './records.ts';

export interface ImportOptions {
  /** The agent runtime's sessions folder. */
  dir: string;
  /** Reads unchanged files again too. */
  force?: boolean;
  now?: number;
}

export interface ImportResult {
  dir: string;
  /** Session files found. */
  scanned: number;
  imported: number;
  /** Unchanged or unreadable files. */
  skipped: number;
  /** Messages in the imported files; `newMessages` of them were written. */
  messages: number;
  newMessages: number;
  alreadyDone: boolean;
}

const DONE = 'dsh_import_done';

/** Under this key stands which state of a session's file was looked at last. */
export function importMark(folderName: string): string {
  return `dsh_import:${folderName}`;
}

/**
 * Takes over the sessions that only files of the agent runtime hold. A file that has not changed since its last import
 * is passed over; of a changed one, only the messages that came since are added.
 */
export async function importSessionFiles(store: StoreBackend, options: ImportOptions): Promise<ImportResult> {
  const dir = textOf(options.dir);
  const alreadyDone = store.getMeta(DONE) !== '';
  const lastRun = importDone(store);
  const at = timeOf(options.now); // what begins while this runs belongs to the next one
  const result = { dir, scanned: 0, imported: 0, skipped: 0, messages: 0, newMessages: 0, alreadyDone };
  if (!dir || !fs.existsSync(dir)) return result;
  const pause = breather(); // the gateway answers meanwhile
  for (const folder of sessionFolders(dir)) {
    await pause();
    result.scanned++;
    const version = versionOf(folder.file);
    if (!version) continue;
    const mark = { key: importMark(folder.name), value: `${version.size}:${version.at}` };
    const session =
      options.force || store.getMeta(mark.key) !== mark.value ? await readSession(folder, version.at) : null;
    if (!session || isNoChat(session, lastRun || at)) {
      if (session) store.setMeta(mark.key, mark.value); // not to be read again before it changes
      result.skipped++;
      continue;
    }
    result.newMessages += store.together(() => {
      const added = importSession(store, session);
      store.setMeta(mark.key, mark.value);
      return added;
    });
    result.messages += session.messages.length;
    result.imported++;
  }
  const { imported, messages } = result;
  store.setMeta(DONE, JSON.stringify({ at, dir, imported, messages }));
  return result;
}

/**
 * A sub-agent's session is no chat of the user's. Nor is one in which nobody has spoken yet, when it began since the last
 * import, or since this one began: a turn of this gateway begins there, or was killed.
 */
function isNoChat({ isSubagent, messages, createdAt }: ImportedSession, since: number): boolean {
  return isSubagent || (messages.length === 0 && createdAt > since);
}

/** When the last import was made; 0 when there was none. */
export function importDone(store: StoreBackend): number {
  return numberOf(asRecord(parseJson(store.getMeta(DONE))).at) || 0;
}

/** A session as its file tells it. */
export interface ImportedSession {
  id: string;
  title: string;
  cwd: string;
  createdAt: number;
  isSubagent: boolean;
  messages: { role: MessageRole; text: string }[];
}

/**
 * Writes a session and gives the number of messages added. Once a turn has been stored in a session, its file holds
 * the same turns in the runtime's own form, as whole prompts and partial answers: none of them may be added then.
 */
function importSession(store: StoreBackend, { id, title, cwd, createdAt, messages }: ImportedSession): number {
  const stored = store.getSession(id);
  const at = Math.min(createdAt, stored?.createdAt ?? createdAt);
  store.upsertSession({ id, title, cwd, at, source: 'dsh', appId: '', mode: '' });
  const [last] = store.getMessages(id, { limit: 1, newest: true });
  const lastImported = `dsh_import_last:${id}`;
  if (last && String(last.id) !== store.getMeta(lastImported)) return 0;
  const position = last?.seq ?? 0;
  const ids = messages.slice(position).map((message, i) => {
    const time = createdAt + position + i + 1;
    return store.appendMessage({ ...PLAIN, ...message, sessionId: id, at: time }).id;
  });
  if (ids.length) store.setMeta(lastImported, String(ids.at(-1)));
  return ids.length;
}

const PLAIN = {
  status: 'ok',
  error: null,
  model: null,
  tokensIn: null,
  tokensOut: null,
  attachments: null,
  artifacts: null,
  trace: null,
} as const;

export function versionOf(file: string): { size: number; at: number } | null {
  try {
    const { size, mtimeMs } = fs.statSync(file);
    return { size, at: Math.trunc(mtimeMs) };
  } catch {
    return null;
  }
}

/** Null when the file can't be read. `changedAt` serves for a file that doesn't say when its session began. */
export async function readSession(folder: SessionFolder, changedAt: number): Promise<ImportedSession | null> {
  try {
    const { header, events, summary } = readSessionBuffer(await fs.promises.readFile(folder.file));
    return {
      id: textOf(header?.id) || folder.name,
      title: cutUnits(summary.title, TITLE_MAX),
      cwd: textOf(header?.cwd),
      createdAt: Math.trunc(summary.createdAt) > 0 ? Math.trunc(summary.createdAt) : changedAt,
      isSubagent: summary.parentSession !== null,
      messages: spokenIn(events).map(({ role, text }) => ({ role, text })),
    };
  } catch {
    return null;
  }
}
