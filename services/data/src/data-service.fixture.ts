import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { buildZip } from '#artifact';
import type { DataScope } from '#contracts/dataauth';
import { type EngineDouble, startEngine } from '#tests/doubles/engine';
import { startService, type TestService } from '#tests/service';

export const PUMP = 'S0708MK-DUV-P01';
export const READ_ALL: DataScope[] = [{ system: '*', deviceType: '*', dataDomains: ['*'], access: 'read' }];

export interface TestDataService extends TestService {
  engine: EngineDouble;
  /** Issues a key over HTTP, and gives the headers with which its app calls. */
  issue(appId: string, terms?: object): Promise<{ keyId: string; app: { 'x-data-api-key': string } }>;
}

export const admin = { 'x-data-admin': 'admin-token' };

/** The real service in front of the engine's double, with one pump. */
export async function startData(t: TestContext, env: Record<string, string> = {}): Promise<TestDataService> {
  const engine = await startEngine(t, { device: PUMP });
  const service = await startService(t, 'data', {
    ENGINE_BASE: engine.url,
    DATA_ADMIN_TOKEN: admin['x-data-admin'],
    ...env,
  });
  return {
    ...service,
    engine,
    async issue(appId, terms = {}) {
      const reply = await service.send('POST', '/data/v1/keys', { appId, dataScopes: READ_ALL, ...terms }, admin);
      if (reply.status !== 201) throw new Error(JSON.stringify(reply.body));
      const { keyId, key } = reply.body.data;
      return { keyId, app: { 'x-data-api-key': key } };
    },
  };
}

/** Puts a packaged connector where the service looks for them when it starts. */
export function writePackage(folder: string, connectorId: string, code: string): void {
  const manifest = { connectorId, version: '1.0.0', entry: 'index.mjs', capabilities: ['bas.list'] };
  const entries = { 'manifest.json': JSON.stringify(manifest), 'index.mjs': code };
  const files = Object.entries(entries).map(([name, text]) => ({ name, data: Buffer.from(text) }));
  fs.mkdirSync(folder, { recursive: true });
  fs.writeFileSync(path.join(folder, `${connectorId}.lconn`), buildZip(files));
}
