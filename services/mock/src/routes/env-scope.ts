/*
 * Relays a fixed list of calls to the environment centre. `relay` makes a gateway route from each
 * contract call, checks the action in the path if there is one, and returns what the centre
 * answers.
 */
import { type Call, requestOf } from '#contracts/call';
import { myApps } from '#contracts/market-center-views';
import * as calls from '#contracts/market-environments';
import { answer, type RouteSpec, requestedUrl, routeGroup, serve } from '#server';
import { ALLOWED_ACTIONS, askCenter, refused } from '../environments/center.ts';
import { bareForm } from '../http.ts';

/** The environments of the user, and nothing else of the environment service: it knows no people. */
export const routes = routeGroup({ envelope: bareForm }, [
  relay(calls.myEnvs),
  relay(calls.myEnv),
  relay({ method: 'POST', path: calls.myEnvs.path }),
  relay(calls.workOnEnv),
  relay(myApps),
  relay(calls.myEnvRequests),
  relay(calls.fileEnvRequest),
  relay(calls.cancelEnvRequest),
  relay(calls.resubmitEnvRequest),
  relay(calls.abandonEnvRequest),
]);

function relay(call: Call): RouteSpec {
  return serve(calls.throughGateway(call), {}, async ({ req, params, body }) => {
    if (params.action && !ALLOWED_ACTIONS.includes(params.action)) {
      return answer(refused(404, 'not_found', '未知的环境操作'));
    }
    // Only the address is wanted here, so the call is posed as a GET without a body. The real
    // method decides below whether the body goes along, and the query string is added unchanged.
    const { address } = requestOf({ ...call, method: 'GET' }, params, null);
    const search = requestedUrl(req)?.search ?? '';
    return answer(await askCenter(address + search, call.method === 'GET' ? undefined : body));
  });
}
