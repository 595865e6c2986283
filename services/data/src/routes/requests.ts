import { readHeader } from '#common';
import { answer, type Envelope, type RouteSpec, route, routeGroup } from '#server';
import type { DataActor } from '../identity.ts';
import { fileRequest, ownRequests } from '../requests.ts';

/** What users ask for in the client, whose gateway adds the key and says who they are. */
const clientForm: Envelope = {
  success: (data) => ({ code: 0, message: 'success', data }),
  refusal: ({ status, message }) => ({ code: status, message, data: null }),
  headers: { 'access-control-allow-origin': '*' },
};

export const routes: RouteSpec[] = routeGroup({ envelope: clientForm, statuses: { login_required: 401 } }, [
  route<DataActor>('GET', '/data/v1/requests/me', {}, ({ req, caller }) => {
    const requests = ownRequests(readHeader(req.headers['x-user-email']), caller);
    return { count: requests.length, requests };
  }),
  route<DataActor>('POST', '/data/v1/requests', {}, ({ req, caller, body }) =>
    answer({ status: 201, data: fileRequest(readHeader(req.headers['x-user-email']), caller, body) }),
  ),
]);
