import { asRecord, textOf } from '#common';
import { servicesFile, servicesPublicView } from '#profile';
import { type Answer, answer, type RouteContext, route, routeGroup } from '#server';
import { deleteProfile, saveProfile, switchProfile } from '../accounts/profiles.ts';
import { featureForm, successOf } from '../http.ts';
import { damageOf } from '../settings/damage.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  route('GET', '/config/services', { public: true }, () => ({
    ...servicesPublicView(),
    ...damageOf(servicesFile(), '里面的服务地址和 KEY 都没有生效'),
  })),
  route('POST', '/config/services', {}, changeServices),
]);

async function changeServices({ body }: RouteContext): Promise<Answer> {
  const given = asRecord(body);
  const action = textOf(given.action).toLowerCase();
  if (action === 'switch' || action === 'delete') {
    const name = textOf(given.name);
    return applied(await (action === 'switch' ? switchProfile(name) : deleteProfile(name)), { action });
  }
  const { view, keyCheck } = await saveProfile(given, action === 'create');
  return applied(view, { keyCheck });
}

/** The settings hold from here on, and the reply says so beside them. */
function applied(data: unknown, more: object): Answer {
  return answer({ body: { ...successOf(data), applied: true, ...more } });
}
