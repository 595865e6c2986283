// Runs the whole system from a working copy, beside an installed client: npm run dev -- start --only all
import { runDev } from './dev/command-line.ts';

export { parseArgs } from './dev/commands/options.ts';
export { cmdDoctor } from './dev/machine/doctor.ts';
export { ensureGitExclude } from './dev/machine/git.ts';
export { cmdPrepare } from './dev/machine/prepare.ts';
export { dshSources, prepareSource, resolveDsh, resolveRuntimeNode, runtimeSources } from './dev/machine/runtimes.ts';
export { copyTree, makeJunction, removePath } from './dev/machine/trees.ts';
export { makeEnv } from './dev/slot/environment.ts';
export { installedClientRunning, listeningPorts, portFree, portOwner } from './dev/slot/ports.ts';
export { alive, killTree, spawnService, waitHealth } from './dev/slot/processes.ts';
export { ALL_SERVICES, DEFAULT_ONLY, resolveTargets, SERVICES } from './dev/slot/services.ts';
export { parseSlot, SLOTS, slotDir } from './dev/slot/slots.ts';
export { readState, writeState } from './dev/slot/state.ts';

if (import.meta.main) process.exitCode = await runDev(process.argv.slice(2));
