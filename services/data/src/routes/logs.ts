/*
 * Lets administrators read, export and verify the logs, and lets an app read its own audit
 * records. The access log and the audit log each have a query that answers a limited number of
 * entries and an export that filters row by row while the file is sent. Queries go through the log
 * objects, whereas exports and verification work on the files behind them.
 */
import { listRotated, verifyChain } from '#audit';
import { countWithin } from '#common';
import * as calls from '#contracts/data-service';
import { type RouteSpec, route, serve } from '#server';
import { isWithin, sendExport } from '../exports.ts';
import type { Parts } from '../parts.ts';

/**
 * Names are split at single spaces, so a doubled space would add a column without a name. Both
 * lists are handed to `sendExport` as they stand.
 */
const ACCESS_COLUMNS = 'ts reqId method path status ms appId keyId ip ua reason outcome'.split(' ');
const AUDIT_COLUMNS =
  'ts seq capabilityId appId keyId actor outcome reason deviceCode approvalId elapsedMs prevHash hash params'.split(
    ' ',
  );

/** Who asked for what, and what became of it. */
export function logRoutes({ settings, gates, audit, accessLog }: Parts): RouteSpec[] {
  const admin = { caller: gates.requireAdmin };
  // Being raw, these routes leave the response to the handler: `sendExport` gets `res` and writes
  // to it.
  const download = { ...admin, raw: true };
  // Shared by both audit queries, so that they limit alike; the access log uses larger numbers of
  // its own.
  const page = (limit: string | undefined) => countWithin(limit, 50, 500);

  return [
    serve(calls.readAccessLog, admin, async ({ query: { appId, status, path, ...query } }) => {
      // The answer repeats this computed limit, not the text from the query, so a caller can see
      // what was applied.
      const limit = countWithin(query.limit, 100, 1000);
      const entries = await accessLog.tail({ limit, appId, status, path });
      return { count: entries.length, limit, entries };
    }),
    serve(calls.ownAudit, { caller: gates.actorOf }, ({ caller: { appId }, query }) => {
      // `appId` comes from the key and not from the query, which keeps an app to its own records.
      // The statistics below are asked for by app alone, so with a filter on `outcome` their
      // `total` can be larger than `count`.
      const { capabilityId, deviceCode, outcome, from, to } = query;
      const records = audit.query({ appId, capabilityId, deviceCode, outcome, from, to, limit: page(query.limit) });
      const { total, byOutcome } = audit.stats({ appId });
      return { appId, count: records.length, records, stats: { total, byOutcome } };
    }),
    serve(calls.readAudit, admin, ({ query }) => {
      const { appId, capabilityId, deviceCode, outcome, from, to } = query;
      const records = audit.query({ appId, capabilityId, deviceCode, outcome, from, to, limit: page(query.limit) });
      return { count: records.length, records, stats: audit.stats() };
    }),
    serve(calls.auditStats, admin, () => audit.stats()),
    route('GET', '/data/v1/access-log/export', download, ({ res, query }) => {
      const { from, to, appId, status, path, format } = query;
      return sendExport(res, {
        file: accessLog.file,
        name: 'access-log',
        columns: ACCESS_COLUMNS,
        format,
        // A filter that is absent or empty lets every row through. The status is compared as text,
        // since the query brings `"404"` where a row may hold 404. `path` matches anywhere in the
        // row's path, while `appId` must be equal.
        matches: (row) =>
          isWithin(row, from, to) &&
          (!appId || row.appId === appId) &&
          (!status || String(row.status) === status) &&
          (!path || String(row.path).includes(path)),
      });
    }),
    route('GET', '/data/v1/audit/export', download, ({ res, query }) => {
      const { from, to, appId, capabilityId, outcome, format } = query;
      return sendExport(res, {
        file: audit.file,
        name: 'audit',
        columns: AUDIT_COLUMNS,
        format,
        // Here all three filters ask for equality; none matches a part of a value.
        matches: (row) =>
          isWithin(row, from, to) &&
          (!appId || row.appId === appId) &&
          (!capabilityId || row.capabilityId === capabilityId) &&
          (!outcome || row.outcome === outcome),
      });
    }),
    serve(calls.verifyAudit, admin, async () => {
      // The rotated files go first, in the reverse of the order `listRotated` gives, and the live
      // file last. The order counts, because each record carries the hash of the one before it.
      const old = listRotated(audit.file).reverse();
      const { keepFiles, keepDays } = settings.rotation;
      // Tells `verifyChain` that the start of the chain may be gone. That takes rotated files and
      // a limit on keeping them: with 3 rotated files and `keepDays` set it is true and `files` is
      // 4; with none rotated it is false and `files` is 1.
      const pruned = old.length > 0 && Boolean(keepFiles || keepDays);
      const files = [...old, audit.file];
      return { ...(await verifyChain(files, { pruned })), files: files.length };
    }),
  ];
}
