import { route, routeGroup } from '#server';
import { ensureEngineRows } from '../dsh-rows.ts';
import { reasonForm } from '../http.ts';
import { abilitySettings, resetAbilities, saveAbilities } from '../settings/abilities.ts';

export const routes = routeGroup({ envelope: reasonForm }, [
  route('GET', '/builtin-plugins', {}, () => abilitySettings()),
  route('GET', '/builtin-plugins/engine', {}, async ({ query }) => ({
    engine: await ensureEngineRows({ force: query.force === '1' }),
  })),
  route('PUT', '/builtin-plugins', {}, ({ body }) => saveAbilities(body)),
  route('POST', '/builtin-plugins/reset', {}, () => resetAbilities()),
]);
