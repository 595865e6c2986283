import { answerRoute, success } from '../plane/answer.ts';
import { getAuditLog } from '../plane/audit-log.ts';

const LIMIT = { usual: 50, most: 500 };

export const routes = [
  answerRoute('GET', '/audit', ({ query }) => {
    const { appId, capabilityId, deviceCode, outcome, actor, from, to } = query;
    const limit = pageSize(query.limit);
    const log = getAuditLog();
    const records = log.query({ appId, capabilityId, deviceCode, outcome, actor, from, to, limit });
    return success({ file: log.file, count: records.length, total: log.size(), records });
  }),
  answerRoute('GET', '/audit/stats', () => success(getAuditLog().stats())),
];

function pageSize(asked: string | undefined): number {
  const limit = Number(asked);
  return Number.isFinite(limit) && limit > 0 ? Math.min(limit, LIMIT.most) : LIMIT.usual;
}
