import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { type MarketDouble, type MarketServices, startMarket } from '#tests/doubles/market';
import { startGateway, type TestGateway } from '#tests/gateway';

/** Writes an app as the agent does: files in a folder of the workspace, which it gives back. */
export function writeApp(
  { workspace }: Pick<TestGateway, 'workspace'>,
  name: string,
  files: Record<string, string | object>,
): string {
  const folder = path.join(workspace, 'apps', name);
  for (const [rel, content] of Object.entries(files)) {
    fs.mkdirSync(path.dirname(path.join(folder, rel)), { recursive: true });
    fs.writeFileSync(path.join(folder, rel), typeof content === 'string' ? content : JSON.stringify(content));
  }
  return folder;
}

export function readJsonIn(gateway: Pick<TestGateway, 'workspace'>, app: string, file = 'app.json') {
  return JSON.parse(fs.readFileSync(path.join(gateway.workspace, 'apps', app, file), 'utf8'));
}

/** A gateway with a market, in which somebody is signed in who may publish. */
export async function startPublisher(
  t: TestContext,
  env: Record<string, string> = {},
  services: MarketServices = {},
): Promise<{ gateway: TestGateway; market: MarketDouble; signIn(email: string): void }> {
  const market = await startMarket(t, services);
  const gateway = await startGateway(t, { MARKET_BASE: market.url, ...env });
  const signIn = (email: string) => signInAs(gateway, market, email);
  signIn('dev@x');
  return { gateway, market, signIn };
}

/** Signs a developer in to the client, as the market's own page does. */
export function signInAs({ userData }: Pick<TestGateway, 'userData'>, market: MarketDouble, email: string): void {
  market.accounts.set(`token-of-${email}`, { email, developer: true });
  const file = path.join(userData, 'state/market-session.json');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, JSON.stringify({ user: { email }, token: `token-of-${email}`, at: Date.now() }));
}
