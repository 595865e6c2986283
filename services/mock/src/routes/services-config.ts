/*
 * Shows the service profiles publicly and changes them through one call with an action. Switching,
 * deleting and saving each yield the new view, which applied wraps together with what that action
 * has to add.
 */
import { asRecord, textOf } from '#common';
import type { Unchecked } from '#contracts/call';
import * as calls from '#contracts/services';
import { servicesFile, servicesPublicView } from '#profile';
import { type Answer, answer, type RouteContext, routeGroup, serve } from '#server';
import { deleteProfile, saveProfile, switchProfile } from '../accounts/profiles.ts';
import { featureForm, successOf } from '../http.ts';
import { damageOf } from '../settings/damage.ts';

export const routes = routeGroup({ envelope: featureForm }, [
  serve(calls.serviceProfiles, { public: true }, () => ({
    ...servicesPublicView(),
    ...damageOf(servicesFile(), '里面的服务地址和 KEY 都没有生效'),
  })),
  serve(calls.changeProfiles, {}, changeServices),
]);

async function changeServices({ body }: Pick<RouteContext, 'body'>): Promise<Answer<never>> {
  const given: Unchecked<calls.ProfilesChange> = asRecord(body);
  // Case is folded, so Switch equals switch. Every action other than switch and delete, even an
  // empty one, goes on to saving, and only create passes true there.
  const action = textOf(given.action).toLowerCase();
  if (action === 'switch' || action === 'delete') {
    const name = textOf(given.name);
    return applied(await (action === 'switch' ? switchProfile(name) : deleteProfile(name)), { action });
  }
  const { view, keyCheck } = await saveProfile(given, action === 'create');
  return applied(view, { keyCheck });
}

function applied(view: calls.ServicesPublicView, more: Omit<calls.ProfilesChanged, 'applied'>): Answer<never> {
  const beside: calls.ProfilesChanged = { applied: true, ...more };
  // Spread last, so applied, action and keyCheck win over members of the same name in the view.
  return answer({ body: { ...successOf(view), ...beside } });
}
