import path from 'node:path';
import { isRecord, readJson, replaceFile } from '#common';

/** Where the updater keeps its things; the installer's process works there too. */
export interface UpdateFiles {
  folder: string;
  downloads: string;
  health: string;
  rollback: string;
  /** A copy of what the installer's process needs of the program that it replaces. */
  installer: string;
  status: string;
  state: string;
  settings: string;
  pending: string;
  request: string;
  result: string;
  log: string;
  /** The client that runs. */
  running: string;
  /** The installer's process. */
  installing: string;
  /** The installer whose signature was refused. */
  refused: string;
}

export function updateFiles(folder: string): UpdateFiles {
  const at = (name: string) => path.join(folder, name);
  return {
    folder,
    downloads: at('downloads'),
    health: at('health'),
    rollback: at('rollback'),
    installer: at('installer'),
    status: at('status.json'),
    state: at('state.json'),
    settings: at('settings.json'),
    pending: at('pending.json'),
    request: at('install-request.json'),
    result: at('install-result.json'),
    log: at('update.log'),
    running: at('running.pid'),
    installing: at('installing.json'),
    refused: at('refused.json'),
  };
}

/** A verified installer that waits for the next start. */
export interface PendingUpdate {
  targetVersion: string;
  file: string;
  sha256: string;
  size: number;
  signatureB64: string;
  mandatory: boolean;
  forced: boolean;
  downloadedAt: number;
  /** How many starts tried to install it. */
  failures: number;
}

export function readPending(file: string): PendingUpdate | null {
  const found = readDocument(file);
  return found?.targetVersion && found.file ? (found as unknown as PendingUpdate) : null;
}

/** Null when it is missing or damaged. */
export function readDocument(file: string): Record<string, unknown> | null {
  return readJson<Record<string, unknown> | null>(file, null, isRecord);
}

export function writeDocument(file: string, value: unknown): void {
  replaceFile(file, JSON.stringify(value, null, 2));
}
