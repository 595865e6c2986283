import { ensureEngineRows } from '../dsh-rows.ts';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { type AbilitiesSaved, abilitySettings, resetAbilities, saveAbilities } from '../settings/abilities.ts';

export const routes = [
  answerRoute('GET', '/builtin-plugins', async () => success(await abilitySettings())),
  answerRoute('GET', '/builtin-plugins/engine', async ({ query }) =>
    success({ engine: await ensureEngineRows({ force: query.force === '1' }) }),
  ),
  answerRoute('PUT', '/builtin-plugins', async ({ body }) => answerSaved(await saveAbilities(body))),
  answerRoute('POST', '/builtin-plugins/reset', async () => answerSaved(await resetAbilities())),
];

function answerSaved(saved: AbilitiesSaved): Answer {
  if (saved.ok) return success(saved.settings);
  const { reason, message, errors, config } = saved;
  return refuse(reason === 'bad_config' ? 400 : 500, message, { reason, errors, data: config && { config } });
}
