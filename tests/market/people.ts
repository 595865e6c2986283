import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import type { ServiceRights } from '#contracts/market-people';
import { startGateway, type TestGateway } from '../gateway.ts';
import { serve, until } from '../support.ts';
import { cookieOf, type TestMarket } from './market.ts';

export interface TestDeveloper {
  id: string;
  userId: string;
  /** As a browser shows the developer session. */
  cookie: string;
  /** Of the account behind it. */
  token: string;
}

/** Somebody who publishes apps, signed in. */
export async function developer(
  market: TestMarket,
  email: string,
  rights: Partial<ServiceRights> = {},
): Promise<TestDeveloper> {
  const { user, headers } = await market.person(email, { market: 'developer', ...rights });
  const session = await market.send('POST', '/market/api/v1/dev/sso', undefined, headers);
  const { cookie } = cookieOf(session);
  return { id: session.body.dev.id, userId: user.id, cookie: cookie!, token: headers['x-davudov-token']! };
}

/** The desktop client's gateway, with that person signed in. */
export async function clientOf(t: TestContext, market: TestMarket, { token }: TestDeveloper): Promise<TestGateway> {
  const gateway = await startGateway(t, { MARKET_BASE: market.url });
  signIn(gateway, token);
  return gateway;
}

/** Signs an account in to a client, as its gateway keeps it. */
export function signIn(gateway: TestGateway, token: string): void {
  const file = path.join(gateway.userData, 'state/market-session.json');
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, JSON.stringify({ user: { email: 'dev@example.com' }, token, at: Date.now() }));
}

/**
 * An app that comes up only when it is told to: until then the environment service is busy with it. `code` goes into its
 * package.
 */
export async function slowApp(t: TestContext) {
  const told = Promise.withResolvers<void>();
  let asked = false;
  const url = await serve(t, async (_, res) => {
    asked = true;
    await told.promise;
    res.end();
  });
  return {
    code: `await fetch('${url}');`,
    begun: () => until('the start of the slow app', () => asked),
    go: () => told.resolve(),
  };
}
