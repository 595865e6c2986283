import fs from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeRoot } from '#common';
import type { HostAdapter } from '#contracts/environment-agents';
import { outliveFaults } from '#server';
import { startAgent } from './agent.ts';
import { readSettings } from './settings.ts';

/** The agent is installed together with the environment service and runs the same drivers. */
const DRIVERS = path.join(codeRoot, 'services/envsvc/src/adapters/index.ts');

interface Drivers {
  loadDriver(env: NodeJS.ProcessEnv, dataDir: string): HostAdapter;
}

const settings = readSettings(process.env);
if (typeof settings === 'string') {
  console.error(`[agent] 缺 ${settings}`);
  process.exit(2);
}
const { hostId, base, data } = settings;
fs.mkdirSync(data, { recursive: true });
const { loadDriver }: Drivers = await import(pathToFileURL(DRIVERS).href);
const driver = loadDriver(process.env, data);

outliveFaults('agent');
for (const signal of ['SIGINT', 'SIGTERM']) process.once(signal, () => process.exit(0));
console.log(`[agent] host=${hostId} driver=${driver.driver} envsvc=${base} data=${data}`);
await startAgent(settings, driver);
