/*
 * Serves the audit log to readers: filtered records and overall statistics. In a listing, count is
 * the number of records returned, at most the page limit, while total is the size of the log.
 */
import * as calls from '#contracts/audit';
import { routeGroup, serve } from '#server';
import { featureForm } from '../http.ts';
import { getAuditLog } from '../plane/audit-log.ts';

const LIMIT = { usual: 50, most: 500 };

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.listAudit, {}, ({ query }) => {
    const { appId, capabilityId, deviceCode, outcome, actor, from, to } = query;
    const limit = pageSize(query.limit);
    const log = getAuditLog();
    const records = log.query({ appId, capabilityId, deviceCode, outcome, actor, from, to, limit });
    return { file: log.file, count: records.length, total: log.size(), records };
  }),
  serve(calls.auditStats, {}, () => getAuditLog().stats()),
]);

function pageSize(asked: string | undefined): number {
  const limit = Number(asked);
  // A missing limit, abc, 0 and -3 all give 50; 200 stays 200, and 1000 is cut to 500.
  return Number.isFinite(limit) && limit > 0 ? Math.min(limit, LIMIT.most) : LIMIT.usual;
}
