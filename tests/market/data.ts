import type { TestContext } from 'node:test';
import type { AppKeyRequest } from '#contracts/app-keys';
import { startService, type TestService } from '../service.ts';
import { API, cookieOf, startMarket, type TestMarket } from './market.ts';

export const PUMPS = { system: 'BAS', deviceType: 'pump', dataDomains: ['runStatus', 'level'], access: 'read' };
export const dataAdmin = { 'x-data-admin': 'data-token' };

/** What a developer fills in, complete but for what a test changes. */
export const asked = (appId: string, changed: object = {}) => ({
  appId,
  dataScopes: [PUMPS],
  purpose: '查看水泵的运行状态与水位',
  contact: '值班室',
  ...changed,
});

export interface DataMarket {
  market: TestMarket;
  data: TestService;
  /** Headers of a signed-in developer, and of somebody who decides about data. */
  developer: Record<string, string>;
  approver: Record<string, string>;
  /** Files a request, and gives it. */
  file(appId: string, changed?: object): Promise<AppKeyRequest>;
  decide(id: string, decision: 'approve' | 'reject', body?: object): ReturnType<TestService['send']>;
  /** The keys that the data service has issued for an app. */
  keysAtData(appId: string): Promise<{ keyId: string; status: string; label: string }[]>;
}

/** The real market in front of the real data service. */
export async function startDataMarket(t: TestContext, env: Record<string, string> = {}): Promise<DataMarket> {
  const data = await startService(t, 'data', { DATA_ADMIN_TOKEN: dataAdmin['x-data-admin'] });
  const market = await startMarket(t, { DATA_BASE: `${data.url}/`, DATA_ADMIN_TOKEN: 'data-token', ...env });
  const developer = await developerOf(market, 'dev@example.com');
  const approver = (await market.person('data@example.com', { data: 'admin' })).headers;
  return {
    market,
    data,
    developer,
    approver,
    async file(appId, changed) {
      const { body } = await market.send('POST', `${API}/app-key-requests`, asked(appId, changed), developer);
      if (!body.request) throw new Error(JSON.stringify(body));
      return body.request;
    },
    decide: (id, decision, body = {}) =>
      market.send('POST', `${API}/app-key-requests/${id}/${decision}`, body, approver),
    keysAtData: async (appId) => (await data.get(`/data/v1/keys?appId=${appId}`, dataAdmin)).body.data.keys,
  };
}

export async function developerOf(market: TestMarket, email: string): Promise<Record<string, string>> {
  const { headers } = await market.person(email, { market: 'developer' });
  return cookieOf(await market.send('POST', `${API}/dev/sso`, undefined, headers));
}
