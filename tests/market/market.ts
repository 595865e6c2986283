import path from 'node:path';
import type { TestContext } from 'node:test';
import type { PublicUser, ServiceRights } from '#contracts/market-people';
import * as users from '../../services/market/src/users.ts';
import { type ServiceReply, startService, type TestService } from '../service.ts';

/** Where a market's interface begins. */
export const API = '/market/api/v1';
export const admin = { 'x-market-token': 'market-token' };
export const PASSWORD = 'pass word 1';

export interface TestMarket extends TestService {
  dataRoot: string;
  /** An approved account with these rights, signed in: its headers, as the desktop client sends them. */
  person(email: string, services?: Partial<ServiceRights>): Promise<{ user: PublicUser; headers: Headers }>;
}

type Headers = Record<string, string>;

/** The real market, with a token for administrators. */
export async function startMarket(t: TestContext, env: Headers = {}): Promise<TestMarket> {
  const service = await startService(t, 'market', { MARKET_TOKEN: admin['x-market-token'], ...env });
  const dataRoot = path.join(service.folder, 'var/market');
  return {
    ...service,
    dataRoot,
    async person(email, services) {
      const { user } = await users.register(dataRoot, { email, password: PASSWORD });
      await users.decide(dataRoot, user.id, { decision: 'approve' });
      if (services) await users.setServices(dataRoot, user.id, { services });
      const { user: approved, token } = await users.login(dataRoot, { email, password: PASSWORD });
      return { user: approved, headers: { 'x-davudov-token': token } };
    },
  };
}

/** What a browser sends back of the cookies that a reply has set. */
export function cookieOf({ headers }: ServiceReply): Headers {
  return {
    cookie: headers
      .getSetCookie()
      .map((text) => text.split(';')[0])
      .join('; '),
  };
}

/** The status of a reply, with the reason of a refusal or the address that it leads to. */
export async function said(reply: ServiceReply | Promise<ServiceReply>): Promise<string> {
  const { status, headers, body } = await reply;
  return `${status} ${body.error ?? headers.get('location') ?? ''}`.trim();
}
