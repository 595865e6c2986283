import { finished } from 'node:stream/promises';
import { describeError } from '#common/text';
import { readCommandLine } from './command-line.ts';
import { watchOverEnd } from './ending.ts';
import { composeProfile, describeProfile, withoutTools } from './profile.ts';
import { startServers } from './tools/servers/start.ts';

/** Runs one turn, or prints the composed profile. What went wrong is told on standard error; the exit code is then 1. */
async function main(): Promise<void> {
  const options = readCommandLine(process.argv.slice(2));
  const composed = composeProfile(options.patches);
  if (options.dumpConfig) {
    process.stdout.write(describeProfile(composed));
    return;
  }
  const profile = process.env.DAVUDOV_AGENT_TOOLS === 'none' ? withoutTools(composed) : composed;
  const servers = startServers(profile); // they begin while the rest of this program is loaded
  const { runTurn } = await import('./turn.ts');
  await runTurn(profile, servers, options);
}

watchOverEnd();
try {
  await main();
} catch (error) {
  process.stderr.write(`${describeError(error)}\n`);
  process.exitCode = 1;
}
process.stdout.end();
await finished(process.stdout, { readable: false }).catch(() => {});
process.exit(); // whatever a tool left open must not keep the turn from ending
