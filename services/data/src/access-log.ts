import { randomUUID } from 'node:crypto';
import { cutPoints, journal, listRotated } from '#common';
import { accessLog, type Exchange, type LogRotation } from '#server';
import { EntranceRefusal } from './entrance.ts';
import type { Gates } from './identity.ts';

/** One line for each request. */
export interface AccessLogEntry {
  ts: string;
  reqId: string;
  method: string;
  path: string;
  /** With its question mark; null when there is none. */
  query: string | null;
  ip: string | null;
  ua: string | null;
  appId: string | null;
  keyId: string | null;
  envId: string;
  status: number;
  ms: number;
  /** Why it was refused at the entrance. What a feature refused stands in the audit log. */
  reason: string | null;
  outcome: 'success' | 'error';
}

export interface AccessLogQuery {
  limit?: number;
  appId?: string;
  status?: string;
  /** A part of the path. */
  path?: string;
}

export interface AccessLog {
  readonly file: string;
  append(entry: AccessLogEntry): void;
  /** The latest matching entries of the current file, oldest first. It looks only at the last lines. */
  tail(query?: AccessLogQuery): Promise<AccessLogEntry[]>;
  /** Newest first. */
  rotated(): string[];
}

export function createAccessLog(file: string, onWarn?: (text: string) => void, rotate?: LogRotation): AccessLog {
  if (!file) throw new Error('createAccessLog: file 必填');
  const current = journal<AccessLogEntry>(file);
  return {
    file,
    append: accessLog<AccessLogEntry>(file, rotate, onWarn),
    async tail({ limit = 100, appId, status, path } = {}) {
      const match = (entry: AccessLogEntry) =>
        (!appId || entry.appId === appId) &&
        (!status || entry.status === Number(status)) &&
        (!path || String(entry.path).includes(path));
      return (await current.newest({ match, limit, lines: Math.max(limit * 20, 2000) })).reverse();
    },
    rotated: () => listRotated(file),
  };
}

export function entryFor({ req, res, url, startedAt, refusal }: Exchange, gates: Gates, envId: string): AccessLogEntry {
  const { appId = null, keyId = null } = gates.knownActor(req) ?? {};
  const status = res.statusCode;
  return {
    ts: new Date(startedAt).toISOString(),
    reqId: randomUUID().slice(0, 8),
    method: req.method ?? '',
    path: url.pathname,
    query: url.search || null,
    ip: req.socket.remoteAddress ?? null,
    ua: cutPoints(req.headers['user-agent'] ?? '', 120) || null,
    appId,
    keyId,
    envId,
    status,
    ms: Date.now() - startedAt,
    reason: refusal instanceof EntranceRefusal ? refusal.reason : null,
    outcome: status < 400 ? 'success' : 'error',
  };
}
