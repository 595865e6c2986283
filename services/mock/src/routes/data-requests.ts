import { answer, route, routeGroup } from '#server';
import { myDataRequests, requestData } from '../apps/data/user-requests.ts';
import { envelope } from '../http.ts';

const statuses = { login_required: 401, data_key_missing: 503, data_service_unreachable: 502 };

export const routes = routeGroup({ envelope, statuses }, [
  route('GET', '/data-requests/me', {}, async () => answer(await myDataRequests())),
  route('POST', '/data-requests', {}, async ({ body }) => answer(await requestData(body))),
]);
