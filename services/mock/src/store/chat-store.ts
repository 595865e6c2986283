import { countWithin, cutPoints, cutUnits, describeError, textOf } from '#common';
import type { ArtifactRecord } from '#contracts/chat';
import type { ChatFolder, MessageRow, SessionRow } from '#contracts/sessions';
import { type ImportOptions, type ImportResult, importDone, importSessionFiles } from './import.ts';
import { openJsonl } from './jsonl.ts';
import { chatJsonlPath } from './paths.ts';
import {
  type ChatStoreInfo,
  countOf,
  FOLDER_NAME_MAX,
  type FolderInput,
  GIVEN_TITLE_MAX,
  type MessageInput,
  type MessagePatch,
  type MessageQuery,
  REAP_OLDER_MS,
  type SessionInput,
  type StoreBackend,
  statusOf,
  TITLE_MAX,
  timeOf,
} from './records.ts';
import { openSqlite } from './sqlite.ts';

/**
 * The local chat history: sessions, their messages, folders and a few named values. It lies in a SQLite database, or
 * in a log of JSON lines where that cannot be opened. Every operation opens the store when it has to.
 */
export class ChatStore {
  file: string;
  degraded = false;
  degradeReason = '';
  #kind: StoreBackend['kind'];
  #backend: Promise<StoreBackend> | null = null;

  constructor(kind: StoreBackend['kind'], file: string) {
    this.#kind = kind;
    this.file = file;
  }

  async ensure(): Promise<this> {
    await this.#open();
    return this;
  }

  async info(): Promise<ChatStoreInfo> {
    const store = await this.#open();
    return {
      backend: store.kind,
      file: store.file,
      ...store.count(),
      importDoneAt: importDone(store),
      requestedBackend: this.degraded ? 'sqlite' : store.kind,
      degraded: this.degraded,
      reason: this.degradeReason,
    };
  }

  /** Creates the session, or widens its times and fills what is still empty. A title once given stays. */
  async upsertSession(session: SessionInput): Promise<{ id: string; createdAt: number }> {
    const store = await this.#open();
    const id = required(session.id, 'session_id_required');
    const createdAt = store.upsertSession({
      id,
      title: cutUnits(textOf(session.title), TITLE_MAX),
      appId: textOf(session.appId),
      mode: textOf(session.mode),
      cwd: textOf(session.cwd),
      at: timeOf(session.at),
      source: (textOf(session.source) || 'local') as SessionRow['source'],
    });
    return { id, createdAt };
  }

  /** Adds a message at the end of a session, which needs no record of its own for that. */
  async appendMessage(message: MessageInput): Promise<{ id: number; seq: number }> {
    const store = await this.#open();
    const sessionId = required(message.sessionId, 'session_id_required');
    const role = textOf(message.role);
    if (role !== 'user' && role !== 'assistant') throw new Error(`bad_role: ${role}`);
    return store.appendMessage({
      sessionId,
      role,
      text: String(message.text ?? ''),
      status: statusOf(message.status),
      error: message.error ?? null,
      model: message.model ?? null,
      tokensIn: countOf(message.tokensIn),
      tokensOut: countOf(message.tokensOut),
      attachments: message.attachments ?? null,
      artifacts: message.artifacts ?? null,
      trace: message.trace ?? null,
      at: timeOf(message.at),
    });
  }

  /** Writes the end of a turn into its message; fields that the patch lacks stay. */
  async finalizeMessage(id: number, patch: MessagePatch): Promise<{ ok: boolean; changes: number }> {
    const store = await this.#open();
    const clean = cleanPatch(patch);
    if (!isMessageId(id)) return { ok: false, changes: 0 };
    return store.finalizeMessage(id, clean);
  }

  async setMessageArtifacts(id: number, artifacts: ArtifactRecord[]): Promise<boolean> {
    const store = await this.#open();
    return isMessageId(id) && store.setMessageArtifacts(id, Array.isArray(artifacts) ? artifacts : []);
  }

  async getMeta(key: string): Promise<string> {
    return (await this.#open()).getMeta(key);
  }

  async setMeta(key: string, value: string | number): Promise<void> {
    (await this.#open()).setMeta(key, String(value ?? ''));
  }

  /** Hands all messages of a session to another one, which takes over its record too. */
  async moveSession(fromId: string, toId: string): Promise<{ moved: number; from: string; to: string }> {
    const store = await this.#open();
    const [from, to] = [textOf(fromId), textOf(toId)];
    return { moved: from && to && from !== to ? store.moveSession(from, to, Date.now()) : 0, from, to };
  }

  /** Hands single messages to the end of another session, in the given order; their own session stays. */
  async moveMessages(ids: number[], toId: string): Promise<{ moved: number; to: string }> {
    const store = await this.#open();
    const to = textOf(toId);
    return { moved: to ? store.moveMessages(ids.filter(isMessageId), to, Date.now()) : 0, to };
  }

  /** New sessions that the agent runtime has not named, by their stand-in ids. */
  async pendingSessions(): Promise<string[]> {
    return (await this.#open()).pendingSessions();
  }

  /** The sessions created last. */
  async listSessions(query: { limit?: number } = {}): Promise<SessionRow[]> {
    return (await this.#open()).listSessions(countWithin(query.limit, 50, 1000));
  }

  async getSession(id: string): Promise<SessionRow | null> {
    return (await this.#open()).getSession(textOf(id));
  }

  /** The messages of a session in their order: the first `limit` of them, or with `newest` the last. */
  async getMessages(sessionId: string, query: MessageQuery = {}): Promise<MessageRow[]> {
    const store = await this.#open();
    const limit = countWithin(query.limit, 2000, 20_000);
    return store.getMessages(textOf(sessionId), { ...query, limit });
  }

  async getMessage(id: number): Promise<MessageRow | null> {
    const store = await this.#open();
    return isMessageId(id) ? store.getMessage(id) : null;
  }

  /** The one way to replace a title. */
  async renameSession(
    sessionId: string,
    newTitle: string,
  ): Promise<{ ok: true; id: string; title: string } | { ok: false }> {
    const store = await this.#open();
    const [id, title] = [textOf(sessionId), cutUnits(textOf(newTitle), GIVEN_TITLE_MAX)];
    if (!id || !title) return { ok: false };
    store.renameSession(id, title, Date.now());
    return { ok: true, id, title };
  }

  async deleteSession(id: string): Promise<{ deleted: boolean; messages: number }> {
    const store = await this.#open();
    return textOf(id) ? store.deleteSession(textOf(id)) : { deleted: false, messages: 0 };
  }

  async listFolders(): Promise<ChatFolder[]> {
    return (await this.#open()).listFolders();
  }

  async createFolder(folder: FolderInput): Promise<ChatFolder> {
    const store = await this.#open();
    const id = required(folder.id, 'folder_id_and_name_required');
    const name = required(folderName(folder.name), 'folder_id_and_name_required');
    const position = countOf(folder.position) ?? 0;
    store.createFolder({ id, name, position, at: timeOf(folder.at) });
    return { id, name, position };
  }

  async renameFolder(folderId: string, newName: string): Promise<{ ok: boolean; id: string; name: string }> {
    const store = await this.#open();
    const [id, name] = [textOf(folderId), folderName(newName)];
    return { ok: Boolean(id && name) && store.renameFolder(id, name, Date.now()), id, name };
  }

  /** Removes a folder; its sessions return to the root. */
  async deleteFolder(id: string): Promise<{ deleted: boolean; detached: number }> {
    const store = await this.#open();
    return textOf(id) ? store.deleteFolder(textOf(id)) : { deleted: false, detached: 0 };
  }

  /** Files a session; without a folder id it returns to the root. */
  async setSessionFolder(
    session: string,
    folder?: string | null,
  ): Promise<{ ok: true; sessionId: string; folderId: string; changed: number }> {
    const store = await this.#open();
    const sessionId = required(session, 'session_id_required');
    const folderId = textOf(folder);
    return { ok: true, sessionId, folderId, changed: store.setSessionFolder(sessionId, folderId, Date.now()) };
  }

  /** Turns that a killed gateway left running become failed ones. */
  async reapStale(options: { olderThanMs?: number; now?: number } = {}): Promise<{ reaped: number; ids: number[] }> {
    const store = await this.#open();
    const now = timeOf(options.now);
    const age = Math.max(Number(options.olderThanMs) || REAP_OLDER_MS, 0);
    const ids = store.failRunning(now - age, now);
    return { reaped: ids.length, ids };
  }

  /** Takes over the sessions that only files of the agent runtime hold. */
  async importDshSessions(options: ImportOptions): Promise<ImportResult> {
    return importSessionFiles(await this.#open(), options);
  }

  /** The next operation opens the store again. */
  async close(): Promise<void> {
    const backend = this.#backend;
    this.#backend = null;
    const store = await backend?.catch(() => null);
    try {
      store?.close();
    } catch {
      // a database that cannot be closed is left to the end of the process
    }
  }

  /** Everybody who comes while the store is being opened waits for that one opening. */
  #open(): Promise<StoreBackend> {
    this.#backend ??= this.#openBackend();
    return this.#backend;
  }

  async #openBackend(): Promise<StoreBackend> {
    if (this.#kind === 'sqlite') {
      try {
        return openSqlite(this.file);
      } catch (error) {
        this.#fallBack(describeError(error));
      }
    }
    return openJsonl(chatJsonlPath(this.file));
  }

  #fallBack(reason: string): void {
    this.#kind = 'jsonl';
    this.file = chatJsonlPath(this.file);
    this.degraded = true;
    this.degradeReason = reason;
    console.warn(`[davudov] 会话库 SQLite 打不开（${reason}），退化到 JSONL 后端：${this.file}`);
  }
}

function required(value: unknown, error: string): string {
  const text = textOf(value);
  if (!text) throw new Error(error);
  return text;
}

function isMessageId(id: unknown): id is number {
  return typeof id === 'number' && id > 0;
}

function folderName(name: unknown): string {
  return cutPoints(textOf(name), FOLDER_NAME_MAX);
}

function cleanPatch(patch: MessagePatch): MessagePatch {
  const clean: MessagePatch = {};
  if (patch.text !== undefined) clean.text = String(patch.text ?? '');
  if (patch.status !== undefined) clean.status = statusOf(patch.status);
  if (patch.error !== undefined) clean.error = patch.error;
  if (patch.tokensIn !== undefined) clean.tokensIn = countOf(patch.tokensIn);
  if (patch.tokensOut !== undefined) clean.tokensOut = countOf(patch.tokensOut);
  if (patch.artifacts !== undefined) clean.artifacts = patch.artifacts;
  if (patch.trace !== undefined) clean.trace = patch.trace;
  return clean;
}
