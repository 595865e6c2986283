// The orchestrator with ports of a test's own in place of the usual ones: node dev.fixture.ts <command> …
import { runDev } from './command-line.ts';
import { SLOTS } from './slot/slots.ts';

Object.assign(SLOTS, JSON.parse(process.env.TEST_SLOTS!));
process.exitCode = await runDev(process.argv.slice(2));
