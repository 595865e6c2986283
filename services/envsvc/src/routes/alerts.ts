/*
 * Gives monitoring its way in: metrics as plain text, and calls to list, evaluate, acknowledge and
 * send alerts. Evaluation probes unless the body says exactly `probe: false`, so an absent body
 * probes too.
 */
import { countWithin } from '#common';
import * as calls from '#contracts/environment-alerts';
import { answer, type RouteSpec, route, serve } from '#server';
import { evaluateAlerts } from '../alerts/evaluate.ts';
import { metricsText } from '../metrics/metrics.ts';
import type { Parts } from '../parts.ts';

/**
 * The version is that of the Prometheus text format, which tells a scraper how to parse the body.
 */
const AS_METRICS = { 'content-type': 'text/plain; version=0.0.4; charset=utf-8', 'cache-control': 'no-store' };

export function alertRoutes(parts: Parts): RouteSpec[] {
  const { alerts, notifier } = parts;
  return [
    route('GET', '/env/metrics', {}, async () => answer({ headers: AS_METRICS, body: await metricsText(parts) })),
    serve(calls.listAlerts, {}, ({ query }) =>
      alerts.listAlerts({ limit: countWithin(query.limit, 50, 500), status: query.status }),
    ),
    serve(calls.evaluateAlerts, {}, ({ body }) => evaluateAlerts(parts, { probe: body?.probe !== false })),
    serve(calls.ackAlert, {}, ({ params }) => alerts.ackAlert(params.id)),
    serve(calls.notifyAlert, {}, async ({ params }) => {
      const alert = alerts.findAlert(params.id);
      // Sending is awaited, so the reply carries what came of it.
      return { id: alert.id, notify: await notifier.notifyAlert(alert) };
    }),
  ];
}
