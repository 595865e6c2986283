/*
 * Starts the agent process: it reads the settings, makes the data folder, loads the driver that
 * works in it and hands both to the agent, ending with code 2 when a setting is missing.
 */
import fs from 'node:fs';
import { loadDriver } from '#environment-drivers';
import { outliveFaults } from '#server';
import { startAgent } from './agent.ts';
import { readSettings } from './settings.ts';

const settings = readSettings(process.env);
if (typeof settings === 'string') {
  console.error(`[agent] 缺 ${settings}`);
  process.exit(2);
}
const { hostId, base, data } = settings;
fs.mkdirSync(data, { recursive: true });
const driver = loadDriver(process.env, data);

outliveFaults('agent');
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(0));
console.log(`[agent] host=${hostId} driver=${driver.driver} envsvc=${base} data=${data}`);
await startAgent(settings, driver);
