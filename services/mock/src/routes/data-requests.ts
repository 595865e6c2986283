/*
 * Passes the calls for a user's data requests to their module, wraps the results with `answer`,
 * and sets the statuses for three refusal reasons, such as 401 for `login_required`.
 */
import * as calls from '#contracts/data-service';
import { answer, routeGroup, serve } from '#server';
import { myDataRequests, requestData } from '../apps/data/user-requests.ts';
import { envelope } from '../http.ts';

const statuses = { login_required: 401, data_key_missing: 503, data_service_unreachable: 502 };

export const routes = routeGroup({ envelope, statuses }, [
  serve(calls.myDataRequests, {}, async () => answer(await myDataRequests())),
  serve(calls.requestData, {}, async ({ body }) => answer(await requestData(body))),
]);
