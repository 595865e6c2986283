/*
 * Starts the environment service for a test, with one host and a quota of generous size, and packs
 * small apps for it to run. The started service is wrapped so that requests carry its token; a
 * restart wraps the new process again, so callers go on with the object that `restart` returns. A
 * packed app is a file on disk, whose path a test can hand to the service.
 */
import fs from 'node:fs';
import path from 'node:path';
import type { TestContext } from 'node:test';
import { buildZip } from '#artifact';
import type { PublicVm } from '#contracts/environments';
import { type ServiceReply, startService, type TestService } from './service.ts';
import { tempDir } from './support.ts';

export const ROOMY = JSON.stringify({ vcpu: 1000, memMB: 1_000_000, diskGB: 100_000, vms: 1000 });
export const HOST = { id: 'local', cpu: 1000, memMB: 1_000_000, diskGB: 100_000, maxVms: 1000 };

export interface TestEnvironments extends Omit<TestService, 'restart'> {
  restart(env?: Record<string, string>): Promise<TestEnvironments>;
  /** Asks as whoever may manage environments. */
  ask(method: string, path: string, body?: unknown): Promise<ServiceReply>;
  create(body?: Record<string, unknown>): Promise<PublicVm>;
}

export const TOKEN = 'env-token';

export async function startEnvironments(t: TestContext, env: Record<string, string> = {}): Promise<TestEnvironments> {
  // `env` is spread last, so a test can replace the token, the quota or the hosts. `ask` sends
  // TOKEN whatever `env` says.
  const settings = { ENV_TOKEN: TOKEN, ENV_QUOTA: ROOMY, ENV_HOSTS: JSON.stringify([HOST]), ...env };
  return withToken(await startService(t, 'envsvc', settings));
}

function withToken(service: TestService): TestEnvironments {
  const ask: TestEnvironments['ask'] = (method, target, body) =>
    service.send(method, target, body, { 'x-env-token': TOKEN });
  return {
    ...service,
    // Has to follow the spread, which brings in the service's own `restart`; the result of that
    // one has neither `ask` nor `create`.
    restart: async (more) => withToken(await service.restart(more)),
    ask,
    create: async (body = {}) => (await ask('POST', '/env/vms', body)).body.data,
  };
}

/**
 * Packs an app that answers every path with `says`, once `code` has run. It may declare `healthy`, which decides about
 * each health check; `opened` tells it whether somebody has asked for `/open`.
 */
export function packApp(t: TestContext, version: string, code = '', says = version): string {
  // `code` is pasted in ahead of the server and shares its scope, so a function `healthy` declared
  // there is found and gets 1 on the first check, 2 on the second.
  const back = `
    import fs from 'node:fs';
    import http from 'node:http';
    const { PORT, HOST, APP_VERSION, VM_ID } = process.env;
    let [asked, opened] = [0, false];
    ${code}
    http.createServer((req, res) => {
      if (req.url === '/open') opened = true;
      if (req.url === '/health' && typeof healthy === 'function' && !healthy(++asked)) res.statusCode = 500;
      res.end(JSON.stringify({ says: '${says}', version: APP_VERSION }));
    }).listen(PORT, HOST);`;
  const manifest = { appId: 'pump', name: '泵', version, type: 'cs', entry: 'index.mjs', requestedCapabilities: [] };
  const entries = Object.entries({ 'manifest.json': JSON.stringify(manifest), 'index.mjs': back });
  const file = path.join(tempDir(t), `pump-${version}.vapp`);
  fs.writeFileSync(file, buildZip(entries.map(([name, text]) => ({ name, data: Buffer.from(text) }))));
  return file;
}
