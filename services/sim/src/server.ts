/*
 * Runs the simulator as a process of its own and prints its address once it is up.
 */
import { runService } from '#server';
import { readSettings } from './settings.ts';
import { createSimulator } from './simulator.ts';

const settings = readSettings(process.env);
const running = await runService(createSimulator(settings), { ...settings, name: 'davudov-sim' });
console.log(`[davudov-sim] listening on ${running.url}`);
