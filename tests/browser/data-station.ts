import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import type { DataRequest } from '#contracts/data-service';
import { admin, startData, type TestDataService } from '../../services/data/src/data-service.fixture.ts';
import { startMarket, type TestMarket } from '../market/market.ts';
import { setEnv } from '../support.ts';
import { startClient, type TestClient } from './client.ts';

export interface DataStation extends TestClient {
  data: TestDataService;
  market: TestMarket;
  /** Signs a developer in to the client, who may also decide about data. Gives the headers for the market. */
  signIn(email: string): Promise<Record<string, string>>;
  /** Approves what was asked for last at the data service. */
  approveLast(): Promise<DataRequest>;
}

/** The client of a station with its real market and data service, in front of the IoT engine's double. */
export async function startDataStation(t: TestContext, env: Record<string, string> = {}): Promise<DataStation> {
  const data = await startData(t, env);
  const market = await startMarket(t, { DATA_BASE: data.url, DATA_ADMIN_TOKEN: admin['x-data-admin'] });
  const { app } = await data.issue('client', { kind: 'dev' });
  const settings = { DATA_BASE: data.url, DATA_API_KEY: app['x-data-api-key'], CENTER_BASE: market.url };
  setEnv(t, settings); // the page server runs in this process
  const client = await startClient(t, settings);
  return {
    ...client,
    data,
    market,
    async signIn(email) {
      const { user, headers } = await market.person(email, { market: 'developer', data: 'admin' });
      const file = path.join(client.gateway.userData, 'state/market-session.json');
      fs.mkdirSync(path.dirname(file), { recursive: true });
      fs.writeFileSync(file, JSON.stringify({ user, token: headers['x-davudov-token'], at: Date.now() }));
      return headers;
    },
    async approveLast() {
      const [last] = (await data.get('/data/v1/requests', admin)).body.data.requests;
      return (await data.send('POST', `/data/v1/requests/${last.id}/approve`, {}, admin)).body.data.request;
    },
  };
}
