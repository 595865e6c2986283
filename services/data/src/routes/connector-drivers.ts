/*
 * Answers for the connectors of this service: lists them, probes and tests them, and reads
 * devices, properties and history through their drivers. `app`, `either` and `reader` settle
 * before a handler runs who is calling, and `reader` also finds the driver. What goes wrong is
 * thrown as a `Refusal`, except that failures of a driver's reads are caught in `read` and become
 * an answer there. Calling a service of a device doesn't reach the driver from here; it only puts
 * an entry in the approval ledger.
 */
import { approvalLedger } from '#capability';
import { asRecord, isRecord, Refusal, textOf } from '#common';
import { GRANT_ENDED } from '#contracts/capability';
import * as calls from '#contracts/connector-health';
import type { ConnectorDriver, DriverFault, DriverRecord } from '#contracts/connectors';
import { engineBase } from '#protocol';
import { type Answer, answer, type RouteContext, type RouteSpec, route, serve } from '#server';
import { auditConnectorAdmin, connectorAdmin } from '../connectors/admin-channel.ts';
import { getDriver, listDrivers } from '../connectors/drivers.ts';
import { messageOf, probeConnector, testConnector } from '../connectors/probe.ts';
import { serviceForm } from '../entrance.ts';
import type { Parts } from '../parts.ts';

/**
 * The HTTP status for each reason of refusal. An unknown connector, one without a driver and a
 * driver without history are all told as not found; `reader` adds to a copy of this.
 */
const statuses = { connector_unknown: 404, connector_not_configured: 404, history_unsupported: 404 };

/** The connectors of this service, and the owner's systems behind them. Nothing is ever written from here. */
export function connectorDriverRoutes(parts: Parts): RouteSpec[] {
  const { gates, settings } = parts;
  const app = { caller: gates.actorOf, statuses };
  /** Administrators may look; whoever is none shows a key. */
  const either = {
    statuses,
    // The result holds either `admin` or `appId`, never both, and the handlers branch on `admin`.
    // A key is looked at only when the request isn't an administrator's.
    async caller(ctx: RouteContext) {
      const admin = connectorAdmin(ctx.req, parts);
      return admin ? { admin } : { appId: (await gates.actorOf(ctx)).appId };
    },
  };
  /** An app, and the connector that it names. Its key may last longer than what it was granted. */
  const reader = {
    statuses: { ...statuses, unauthorized_app: 403 },
    // The order decides which refusal is seen: an app without a grant gets 403 even if the
    // connector it names doesn't exist. As `driverOf` throws, a handler behind this can count on
    // having a driver.
    async caller(ctx: RouteContext) {
      const actor = await gates.actorOf(ctx);
      if (!actor.grant) throw new Refusal('unauthorized_app', GRANT_ENDED);
      return { actor, driver: driverOf(ctx.params.id!) };
    },
  };

  return [
    serve(calls.listConnectors, either, ({ caller: { admin, appId } }) => {
      // Only an administrator's look is put in the audit log. Its `connectorId` is null, since the
      // list concerns no single connector.
      if (!admin) return { appId, connectors: listDrivers() };
      auditConnectorAdmin(parts, admin, { connectorId: null });
      return { source: admin.source, appId: null, connectors: listDrivers() };
    }),
    serve(calls.connectorHealth, app, async ({ query }) => {
      // The probes run side by side, so the answer takes about as long as the slowest, not the sum
      // of all. A single rejected probe would reject the whole answer.
      const connectors = await Promise.all(listDrivers().map((row) => probeConnector(row, isDeep(query))));
      const configured = connectors.filter((one) => one.configured).length;
      // A connector that isn't configured counts neither as healthy nor as unhealthy. With 5
      // listed, 4 configured and 3 whose probe is ok, `unhealthy` is 4 - 3 = 1 and `count` stays
      // 5.
      const healthy = connectors.filter(({ probe }) => probe?.ok === true).length;
      return {
        asOf: new Date().toISOString(),
        environmentId: settings.environmentId,
        engine: engineBase(),
        count: connectors.length,
        configured,
        healthy,
        unhealthy: configured - healthy,
        connectors,
      };
    }),
    serve(calls.showConnector, either, async ({ params, caller: { admin } }) => {
      const connectorId = params.id;
      const row = listDrivers().find(({ id }) => id === connectorId);
      // This has to come before the next line, which throws for a missing row; after it, an
      // administrator's try at an unknown connector would go unrecorded.
      if (!row && admin) auditConnectorAdmin(parts, admin, { connectorId, fault: 'connector_unknown' });
      const found = await probeConnector(row ?? refuseUnknown(connectorId), true);
      if (!admin) return found;
      // A connector may come back without a probe. It is then taken as ok, so the audit record
      // carries no fault.
      const { ok, error, code } = found.probe ?? { ok: true };
      const fault = ok === false ? textOf(error) || textOf(code) || 'probe_failed' : null;
      auditConnectorAdmin(parts, admin, { connectorId, fault });
      return { ...found, source: admin.source };
    }),
    serve(calls.testConnector, { ...either, body: 'none' }, async ({ params, caller: { admin } }) => {
      const connectorId = params.id;
      const entry = getDriver(connectorId);
      // Recorded first, because `driverOf` below throws when there is no entry, and nothing after
      // it would run.
      if (!entry && admin) {
        auditConnectorAdmin(parts, admin, { connectorId, fault: 'connector_not_configured' }, 'test');
      }
      const result = await testConnector(entry?.driver ?? driverOf(connectorId));
      if (!admin) return result;
      const { ok, error, latencyMs } = result;
      const fault = ok ? null : textOf(error) || 'probe_failed';
      auditConnectorAdmin(parts, admin, { connectorId, fault, latencyMs }, 'test');
      return { ...result, source: admin.source };
    }),
    serve(calls.probeConnector, app, ({ params, query }) => {
      const row = listDrivers().find(({ id }) => id === params.id) ?? refuseUnknown(params.id);
      return probeConnector(row, isDeep(query));
    }),
    route('GET', '/data/v1/connectors/:id/devices', reader, ({ params, query, caller: { driver } }) => {
      const { online, limit = 50, offset = 0 } = query;
      // Only filters with text in them are passed on. `?model=A&system=&online=0` asks the driver
      // for model `A`, online false, limit 50 and offset 0, with no `system` at all. `online` is
      // left out when absent, so that "not asked" differs from "offline".
      const texts = ['location', 'system', 'model', 'q'].filter((name) => query[name]);
      const wanted = Object.fromEntries(texts.map((name) => [name, query[name]]));
      const asked = { ...wanted, ...(online !== undefined && { online: online === '1' }), limit, offset };
      return read(params.id!, () => driver.devices(asked));
    }),
    route('GET', '/data/v1/connectors/:id/devices/:code/properties', reader, ({ params, caller: { driver } }) =>
      read(params.id!, () => driver.properties(params.code!)),
    ),
    route('GET', '/data/v1/connectors/:id/devices/:code/history', reader, ({ params, query, caller: { driver } }) => {
      const { prop = '', hours = 24, page = 1, pageSize = 200 } = query;
      // `history` is optional in a driver. It is checked outside `read`, which would catch the
      // refusal and tell it as a failure of the connector.
      if (!driver.history) throw new Refusal('history_unsupported', `连接器 ${params.id} 不提供历史序列`);
      return read(params.id!, () => driver.history!(params.code!, prop, { hours, page, pageSize }));
    }),
    route('POST', '/data/v1/connectors/:id/devices/:code/services/:service', reader, ({ params, body, caller }) => {
      // The default applies only when `params` is absent; a `null` stays `null` and goes to the
      // check below.
      const { params: given = {} } = asRecord(body);
      if (!isRecord(given)) throw new Refusal('bad_params', 'params 必须是对象');
      // The entry keeps all that is needed to carry the call out later: app, device, parameters
      // and a capability such as `connector:c1:restart` for service `restart` of connector `c1`.
      // The key's id stands as the actor. The caller gets 202 and the approval's id, not a result.
      const { id, status } = approvalLedger().create({
        appId: caller.actor.appId,
        capabilityId: `connector:${params.id}:${params.service}`,
        deviceCode: params.code,
        params: given,
        actor: caller.actor.keyId,
      });
      const note = '写操作不直接下发：管理员批准后由服务执行一次';
      return answer({ status: 202, data: { approvalId: id, status, note } });
    }),
  ];
}

/**
 * Deep unless told otherwise: only `deep=0` turns it off, and a missing value counts as deep.
 */
const isDeep = ({ deep }: Record<string, string>) => deep !== '0';

/**
 * The return type `never` lets this stand on the right of `??`, where it runs only if no row was
 * found and leaves the type of the row intact.
 */
function refuseUnknown(id: string): never {
  throw new Refusal('connector_unknown', `没有这个连接器：${id}`);
}

function driverOf(id: string): ConnectorDriver {
  const entry = getDriver(id);
  if (!entry) throw new Refusal('connector_not_configured', `连接器未启用：${id}`);
  return entry.driver;
}

/** What a connector reads; when it fails, its own status and reason. */
async function read(connectorId: string, ask: () => Promise<DriverRecord>): Promise<DriverRecord | Answer> {
  // The `await` has to stay inside the `try`; a promise returned as it is would reject outside,
  // past the `catch`. `connectorId` is spread over, so a field of that name in the record wins.
  try {
    return { connectorId, ...(await ask()) };
  } catch (error) {
    const { httpStatus = 502, code, detail } = asRecord(error) as Partial<DriverFault>;
    // Only a whole number from 400 to 599 is passed on as the status. A 404 stays 404, while 200,
    // 700 or the text `"404"` becomes 502, so a failure can't be answered with a success status.
    const status = Number.isInteger(httpStatus) && httpStatus >= 400 && httpStatus < 600 ? httpStatus : 502;
    const reason = textOf(code) || 'connector_error';
    return answer({ status, body: serviceForm([]).refusal({ status, reason, message: messageOf(error), detail }) });
  }
}
