import fs from 'node:fs';
import { describeError, parseJsonFile } from '#common';
import { runInstallPlan } from './update-install/plan.ts';
import type { InstallRequest } from './update-install/request.ts';
import { startEarlier } from './update-install/rollback.ts';
import { prepare } from './update-install/run.ts';

export { runInstallPlan };

/**
 * The process that installs an update while the client is closed. Exit codes: 0 installed, 3 not installed, 2 no
 * request, 1 anything unforeseen.
 */
async function main(args: string[]): Promise<number> {
  const requestFile = args[args.indexOf('--request') + 1];
  if (!args.includes('--request') || !requestFile || !fs.existsSync(requestFile)) {
    console.error('usage: update-install --request <install-request.json>');
    return 2;
  }
  const request = { ...(parseJsonFile(requestFile) as InstallRequest), requestFile };
  const outcome = await runInstallPlan(request);
  if (outcome.ok) return 0;
  // Nothing was installed, and the user still waits for the client that ended for it.
  if (!('rolledBack' in outcome) && outcome.reason !== 'bad_request') await startEarlier(prepare(request, {}));
  return 3;
}

if (import.meta.main) {
  process.exitCode = await main(process.argv.slice(2)).catch((fault) => {
    console.error(describeError(fault));
    return 1;
  });
}
