/*
 * Passes calls below an app's api path to callAppBackend, which writes the response itself. One
 * handler serves both routes; the bare one has no rest to hand over.
 */
import { type RouteContext, route, routeGroup } from '#server';
import { callAppBackend } from '../environments/app-backend.ts';
import { reasonForm } from '../http.ts';

const call = ({ req, res, params }: RouteContext) => callAppBackend(req, res, params.appId!, params.rest);

const statuses = { app_backend_not_deployed: 502, app_backend_unreachable: 502 };

export const routes = routeGroup({ envelope: reasonForm, statuses, raw: true }, [
  route('GET', '/apps/:appId/api', {}, call),
  route('GET', '/apps/:appId/api/*rest', {}, call),
]);
