import { readHeader } from '#common';
import * as calls from '#contracts/data-service';
import { answer, type Envelope, type RouteOptions, type RouteSpec, routeGroup, serve } from '#server';
import type { DataActor } from '../identity.ts';
import { fileRequest, ownRequests } from '../requests.ts';

/** What users ask for in the client, whose gateway adds the key and says who they are. */
const clientForm: Envelope = {
  success: (data) => ({ code: 0, message: 'success', data }),
  refusal: ({ status, message }) => ({ code: status, message, data: null }),
  headers: { 'access-control-allow-origin': '*' },
};

/** The service has found out by its key which app asks. */
const app: RouteOptions<DataActor> = {};

export const routes: RouteSpec[] = routeGroup({ envelope: clientForm, statuses: { login_required: 401 } }, [
  serve(calls.ownRequests, app, ({ req, caller }) => {
    const requests = ownRequests(readHeader(req.headers['x-user-email']), caller);
    return { count: requests.length, requests };
  }),
  serve(calls.fileRequest, app, ({ req, caller, body }) =>
    answer({ status: 201, data: fileRequest(readHeader(req.headers['x-user-email']), caller, body) }),
  ),
]);
