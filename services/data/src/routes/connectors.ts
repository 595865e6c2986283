/*
 * Takes registrations and reports from running connectors and shows what is registered and how it
 * fares. The registry holds the records; the handlers turn its outcomes (a record, not found, a
 * conflict over data domains) into answers or refusals, and `statuses` gives each refusal its HTTP
 * status. The two POST routes go through `requirePass` first. A report is taken only for a
 * connector that the registry knows, so registering comes before reporting.
 */
import { asRecord, Refusal, sameSecret, textOf } from '#common';
import type { ConnectorManifest } from '#contracts/connectors';
import { answer, type Envelope, type RouteContext, type RouteSpec, route, routeGroup } from '#server';
import * as registry from '../connectors/registry.ts';

/** The same wherever these routes are served. */
const form: Envelope = {
  // `code` is 0 on success and repeats the HTTP status on a refusal. `detail` is left out
  // altogether when there is none.
  success: (data) => ({ code: 0, message: 'success', data }),
  refusal: ({ status, reason, message, detail }) => ({ code: status, reason, message, ...(detail ? { detail } : {}) }),
  headers: { 'access-control-allow-origin': '*' },
};

const statuses = {
  bad_manifest: 400,
  connector_token_invalid: 401,
  connector_not_registered: 404,
  duplicate_domain: 409,
};

/** Running connectors say here what they bring, and that they are alive. */
export const connectorRoutes: RouteSpec[] = routeGroup({ envelope: form, statuses }, [
  route('POST', '/connectors/register', { caller: requirePass }, ({ req, body }) => {
    // `validateManifest` gives the fault as text, or nothing. The cast below rests on this check,
    // so it must stay ahead of it.
    const fault = registry.validateManifest(body);
    if (fault) throw new Refusal('bad_manifest', fault);
    const manifest = body as ConnectorManifest;
    const outcome = registry.register(manifest, req.headers['x-davudov-token'] ? 'session' : 'apptoken');
    if (!('conflict' in outcome)) return answer({ status: 201, data: outcome.record });
    const { domains, existingConnector } = outcome.conflict;
    const message = `数据域已被占用：系统 ${manifest.system} 的 ${domains.join(', ')} 归 ${existingConnector}`;
    throw new Refusal('duplicate_domain', message, outcome.conflict);
  }),
  route('POST', '/connectors/:id/report', { caller: requirePass }, ({ params, body }) => {
    // Three outcomes are possible. Once "not found" and "record" are dealt with, the type leaves
    // only the conflict, so these checks can't be dropped without breaking the lines below.
    const outcome = registry.report(params.id!, asRecord(body));
    if ('notFound' in outcome) throw notRegistered(params.id!);
    if ('record' in outcome) return outcome.record;
    const { domains, existingConnector } = outcome.conflict;
    throw new Refusal('duplicate_domain', `数据域已被占用：${domains[0]} 归 ${existingConnector}`, outcome.conflict);
  }),
  route('GET', '/connectors', {}, ({ query }) => {
    const connectors = registry.list(query.system);
    // Any status other than `healthy` counts as unhealthy: of 4 connectors with 3 healthy, 1 is
    // unhealthy.
    const healthy = connectors.filter(({ health }) => health.status === 'healthy').length;
    const counts = { count: connectors.length, healthy, unhealthy: connectors.length - healthy };
    return { ...counts, connectors, nodes: registry.catalogNodes() };
  }),
  route('GET', '/connectors/:id/health', {}, ({ params, query }) => {
    // The registry is told to invalidate before the lookup; done afterwards, it would have no
    // effect on this answer.
    if (query.reload === '1') registry.invalidate();
    const found = registry.getOne(params.id!);
    if (!found) throw notRegistered(params.id!);
    const { connectorId, system, version, health } = found;
    return { connectorId, system, version, ...health };
  }),
]);

export { connectorRoutes as routes };
export default connectorRoutes;

/**
 * The variable is read at each request. The header is compared only when `CONNECTOR_TOKEN` is set;
 * without it, requests pass. Nothing is returned, so the handlers get no caller to work with.
 */
function requirePass({ req }: RouteContext): void {
  const expected = process.env.CONNECTOR_TOKEN;
  if (!expected || sameSecret(textOf(req.headers['x-connector-token']), expected)) return;
  throw new Refusal('connector_token_invalid', '连接器口令不匹配（X-Connector-Token）');
}

/**
 * Gives the refusal back instead of throwing it. Callers write `throw` themselves, which lets the
 * compiler see that the path ends there.
 */
function notRegistered(id: string): Refusal {
  return new Refusal('connector_not_registered', `未注册的连接器：${id}（先调 /connectors/register）`);
}
