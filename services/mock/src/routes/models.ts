import { textOf } from '#common';
import type { RouteContext } from '#server';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { chooseModel, modelList, modelSettings } from '../settings/models.ts';

export const routes = [
  answerRoute('GET', '/models', async () => success(await modelList())),
  answerRoute('GET', '/config/model', () => success(modelSettings())),
  answerRoute('POST', '/config/model', choose),
];

async function choose({ body }: RouteContext): Promise<Answer> {
  const model = textOf(body?.model);
  if (!model) return refuse(400, 'model_required');
  const chosen = await chooseModel(model);
  return chosen.ok ? success({ model }) : refuse(400, `unknown_model: ${model}`, { available: chosen.available });
}
