import { answer, type RouteContext, type RouteSpec, requestedUrl, route, routeGroup } from '#server';
import { ALLOWED_ACTIONS, askCenter, refused } from '../environments/center.ts';
import { bareForm } from '../http.ts';

/** The environments of the user, and nothing else of the environment service: it knows no people. */
export const routes = routeGroup({ envelope: bareForm }, [
  relay('GET', '/my-envs'),
  relay('GET', '/my-envs/:envId'),
  relay('POST', '/my-envs'),
  relay('POST', '/my-envs/:envId/:action'),
  relay('GET', '/my-apps'),
  relay('GET', '/my-env-requests'),
  relay('POST', '/my-env-requests'),
  relay('POST', '/my-env-requests/:id/cancel'),
  relay('POST', '/my-env-requests/:id/resubmit'),
  relay('POST', '/my-env-requests/:id/abandon'),
]);

/** The market's centre has the same paths. */
function relay(method: 'GET' | 'POST', path: string): RouteSpec {
  return route(method, `/env${path}`, {}, async ({ req, params, body }: RouteContext) => {
    if (params.action && !ALLOWED_ACTIONS.includes(params.action)) {
      return answer(refused(404, 'not_found', '未知的环境操作'));
    }
    const place = path.replace(/:(\w+)/g, (_, name) => encodeURIComponent(params[name]!));
    const search = requestedUrl(req)?.search ?? '';
    return answer(await askCenter(place + search, method === 'POST' ? body : undefined));
  });
}
