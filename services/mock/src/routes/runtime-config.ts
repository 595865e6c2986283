import { asRecord } from '#common';
import { type Answer, answerRoute, refuse, success } from '../plane/answer.ts';
import { runtimeSettings, saveRuntimeSettings, testConnection } from '../settings/runtime-settings.ts';

export const routes = [
  answerRoute('GET', '/config/runtime', () => success(runtimeSettings())),
  answerRoute('POST', '/config/runtime', ({ body }) => success(saveRuntimeSettings(asRecord(body)))),
  answerRoute('POST', '/config/test', test),
];

async function test(): Promise<Answer> {
  const result = await testConnection();
  return result ? success(result) : refuse(400, 'no_api_key');
}
