/*
 * Passes the calls for the ability settings to their module and makes sure of the engine rows on
 * request. Only the exact query `force=1` forces that; `force=true` counts as no.
 */
import * as calls from '#contracts/settings';
import { route, routeGroup, serve } from '#server';
import { ensureEngineRows } from '../dsh-rows.ts';
import { reasonForm } from '../http.ts';
import { abilitySettings, resetAbilities, saveAbilities } from '../settings/abilities.ts';

export const routes = routeGroup({ envelope: reasonForm }, [
  serve(calls.abilitySettings, {}, () => abilitySettings()),
  route('GET', '/builtin-plugins/engine', {}, async ({ query }) => ({
    engine: await ensureEngineRows({ force: query.force === '1' }),
  })),
  serve(calls.saveAbilities, {}, ({ body }) => saveAbilities(body)),
  serve(calls.resetAbilities, {}, () => resetAbilities()),
]);
