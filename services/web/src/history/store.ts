import path from 'node:path';
import { describeError } from '#common';
import { JsonlHistory } from './jsonl.ts';
import type { BackendName, History, MessageInput, SessionInput } from './records.ts';

export interface HistoryPaths {
  dir: string;
  db: string;
  jsonl: string;
}

export function pathsIn(dir: string): HistoryPaths {
  return { dir, db: path.join(dir, 'web-chat.db'), jsonl: path.join(dir, 'web-chat.jsonl') };
}

/**
 * The conversations, however they are kept. It opens at its first use. A database that can't be opened costs nobody the
 * chat: a log takes its place for as long as the service runs.
 */
export class HistoryStore implements History {
  readonly requested: BackendName;
  degraded = false;
  reason = '';
  #paths: HistoryPaths;
  #open: Promise<History> | null = null;

  constructor(requested: BackendName, dir: string) {
    this.requested = requested;
    this.#paths = pathsIn(dir);
  }

  /** Opens it once, for everybody who asks meanwhile. */
  ensure(): Promise<History> {
    this.#open ??= this.#start().catch((error) => {
      this.#open = null;
      throw error;
    });
    return this.#open;
  }

  async #start(): Promise<History> {
    const { db, jsonl } = this.#paths;
    if (this.requested === 'sqlite' && !this.degraded) {
      try {
        const { SqliteHistory } = await import('./sqlite.ts'); // a runtime without the engine still has the log
        return new SqliteHistory(db);
      } catch (error) {
        this.degraded = true;
        this.reason = describeError(error);
        console.warn(`[davudov-web] 历史库 SQLite 打不开（${this.reason}），退化到 JSONL：${jsonl}`);
      }
    }
    return new JsonlHistory(jsonl);
  }

  async info() {
    const info = await (await this.ensure()).info();
    return { ...info, degraded: this.degraded, reason: this.reason, runtime: process.version };
  }

  async listSessions(options?: { limit?: number }) {
    return (await this.ensure()).listSessions(options);
  }

  async getSession(id: string) {
    return (await this.ensure()).getSession(id);
  }

  async createSession(session?: SessionInput) {
    return (await this.ensure()).createSession(session);
  }

  async renameSession(id: string, title: string) {
    return (await this.ensure()).renameSession(id, title);
  }

  async deleteSession(id: string) {
    return (await this.ensure()).deleteSession(id);
  }

  async appendMessage(message: MessageInput) {
    return (await this.ensure()).appendMessage(message);
  }

  async setTitleIfEmpty(id: string, title: string) {
    return (await this.ensure()).setTitleIfEmpty(id, title);
  }

  async close(): Promise<void> {
    const open = this.#open;
    this.#open = null;
    await (await open?.catch(() => null))?.close();
  }
}
