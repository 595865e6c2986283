import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { codeRoot } from '#common';
import { startPageServer } from '#page-server';
import { type ScriptedModel, startModel } from '../doubles/model.ts';
import { startGateway, type TestGateway } from '../gateway.ts';
import { freePort } from '../support.ts';

export interface TestClient {
  gateway: TestGateway;
  model: ScriptedModel;
  /** Address of a page, such as `chat.html?new=1`. */
  page(name: string): string;
}

/** The whole client as a user has it, with a scripted model behind the agent runtime. */
export async function startClient(t: TestContext, env: Record<string, string> = {}): Promise<TestClient> {
  const model = await startModel(t);
  const port = await freePort();
  const gateway = await startGateway(t, {
    DEEPSEEK_API_KEY: 'test-key',
    DEEPSEEK_BASE_URL: model.url,
    DAVUDOV_DSH_BIN: path.join(codeRoot, 'apps/agent/main.mjs'),
    WEB_PORT: String(port),
    ...env,
  });
  const server = await startPageServer({ port, gateway: gateway.url });
  t.after(() => {
    server.closeAllConnections();
    server.close();
  });
  return { gateway, model, page: (name) => `http://127.0.0.1:${port}/${name}` };
}

/**
 * The client of somebody who has switched every plugin off. A turn then starts one program in place of five, so this is
 * the one for tests whose agent needs no tools but its own.
 */
export async function startPlainClient(t: TestContext, env: Record<string, string> = {}): Promise<TestClient> {
  const client = await startClient(t, env);
  const config = path.join(client.gateway.install, 'config');
  fs.mkdirSync(config, { recursive: true });
  fs.writeFileSync(path.join(config, 'plugins.json'), '{"enabled":[]}');
  return client;
}
