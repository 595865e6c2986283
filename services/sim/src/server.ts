import { describeError } from '#common';
import { endOnSignal } from '#server';
import { readSettings } from './settings.ts';
import { createSimulator } from './simulator.ts';

const settings = readSettings(process.env);
const listening = await createSimulator(settings)
  .listen(settings)
  .catch((error) => {
    console.error(`[davudov-sim] ${describeError(error)}`);
    process.exit(1);
  });
endOnSignal(listening);
console.log(`[davudov-sim] listening on ${listening.url}`);
