import { asRecord, countWithin } from '#common';
import { answer, type RouteSpec, route } from '#server';
import { evaluateAlerts } from '../alerts/evaluate.ts';
import { metricsText } from '../metrics/metrics.ts';
import type { Parts } from '../parts.ts';

const AS_METRICS = { 'content-type': 'text/plain; version=0.0.4; charset=utf-8', 'cache-control': 'no-store' };

export function alertRoutes(parts: Parts): RouteSpec[] {
  const { alerts, notifier } = parts;
  return [
    route('GET', '/env/metrics', {}, async () => answer({ headers: AS_METRICS, body: await metricsText(parts) })),
    route('GET', '/env/alerts', {}, ({ query }) =>
      alerts.listAlerts({ limit: countWithin(query.limit, 50, 500), status: query.status }),
    ),
    route('POST', '/env/alerts/evaluate', {}, ({ body }) =>
      evaluateAlerts(parts, { probe: asRecord(body).probe !== false }),
    ),
    route('POST', '/env/alerts/:id/ack', {}, ({ params }) => alerts.ackAlert(params.id!)),
    route('POST', '/env/alerts/:id/notify', {}, async ({ params }) => {
      const alert = alerts.findAlert(params.id!);
      return { id: alert.id, notify: await notifier.notifyAlert(alert) };
    }),
  ];
}
