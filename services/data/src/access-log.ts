import { randomUUID } from 'node:crypto';
import { cutPoints, journal, listRotated } from '#common';
import type { AccessLogEntry } from '#contracts/data-service';
import { withoutKeys } from '#dataauth';
import { accessLog, type Exchange, type LogRotation } from '#server';
import { EntranceRefusal } from './entrance.ts';
import type { Gates } from './identity.ts';

export interface AccessLogQuery {
  limit?: number;
  appId?: string;
  status?: string;
  /** A part of the path. */
  path?: string;
}

/** One line for each request to this service. */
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

/** Anybody may ask for an address of any length; noted whole, a few thousand would push the older lines out. */
const MOST_NOTED = 500;

export function entryFor({ req, res, url, startedAt, refusal }: Exchange, gates: Gates, envId: string): AccessLogEntry {
  const { appId = null, keyId = null } = gates.knownActor(req) ?? {};
  const status = res.statusCode;
  return {
    ts: new Date(startedAt).toISOString(),
    reqId: randomUUID().slice(0, 8),
    method: req.method ?? '',
    path: cutPoints(withoutKeys(url.pathname), MOST_NOTED),
    query: cutPoints(withoutKeys(url.search), MOST_NOTED) || null,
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
