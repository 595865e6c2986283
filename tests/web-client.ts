import type { TestContext } from 'node:test';
import { type Completions, MODEL_KEY, startCompletions } from './doubles/completions.ts';
import { startService, type TestService } from './service.ts';

export const TOKEN = 'web access token';

export interface TestWebClient extends TestService {
  model: Completions;
}

/** The real web client in front of a chat-completions endpoint, open to everybody unless it is given a token. */
export async function startWebClient(t: TestContext, env: Record<string, string> = {}): Promise<TestWebClient> {
  const model = await startCompletions(t);
  const settings = { WEB_LLM_BASE: model.url, WEB_LLM_KEY: MODEL_KEY, WEB_LLM_MODEL: 'station-model' };
  return { ...(await startService(t, 'web', { ...settings, ...env })), model };
}
