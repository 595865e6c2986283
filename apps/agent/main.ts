import { finished } from 'node:stream/promises';
import { describeError } from '#common/text';
import { readCommandLine } from './command-line.ts';
import { watchOverEnd } from './ending.ts';
import { composeProfile, describeProfile, withoutTools } from './profile.ts';

/** Runs one turn, or prints the composed profile. What went wrong is told on standard error; the exit code is then 1. */
async function main(): Promise<void> {
  const options = readCommandLine(process.argv.slice(2));
  const profile = await composeProfile(options.patches);
  if (options.dumpConfig) {
    process.stdout.write(await describeProfile(profile));
    return;
  }
  const { runTurn } = await import('./turn.ts');
  await runTurn(process.env.DAVUDOV_AGENT_TOOLS === 'none' ? withoutTools(profile) : profile, options);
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
