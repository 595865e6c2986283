/*
 * Runs the agent runtime's web pages as a child process when the operator has switched them on.
 * The child gets a patch file that points it to this gateway, and its output is searched for the
 * token, which goes into a private file. `createWorkbench` holds the one child that `stop` ends;
 * the patch lives until that child exits.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { installPath, killTree, replaceFile, splitLines, withoutSecrets } from '#common';
import { gatewayBase } from '#profile';
import { bundledDsh, fixedPatch, patchFiles, resolveApiKey, resolveModelConfig, resolveNode } from '#runtime';
import type { Log } from './children.ts';

const TOKEN_LIMIT_MS = 30_000;
const tokenFile = () => installPath('dsh-home', 'web-token.txt');

/** The agent runtime's own pages, for whoever works on a resident agent runtime. The client never shows them. */
export interface Workbench {
  startDshWeb(): void;
  stop(): void;
}

export function createWorkbench(gateway: string, log: Log): Workbench {
  let child: ChildProcess | null = null;
  return {
    startDshWeb() {
      // Comes before the check, so that a token of an earlier run also disappears when no pages
      // are started.
      fs.rmSync(tokenFile(), { force: true });
      if (process.env.DAVUDOV_DSH_UI !== '1' || !fs.existsSync(bundledDsh())) return;
      child = spawnWorkbench(gateway, log);
    },
    stop() {
      if (child) killTree(child, 'SIGTERM');
      child = null;
    },
  };
}

function spawnWorkbench(gateway: string, log: Log): ChildProcess {
  const port = process.env.DAVUDOV_DSH_PORT || '18700';
  const cwd = process.env.DAVUDOV_WORKSPACE || path.join(os.homedir(), 'DavudovTarnello', 'workspace');
  fs.mkdirSync(cwd, { recursive: true });
  const patches = patchFiles();
  // The replacement is a function because `replace` would give a `$` in a plain string a special
  // meaning.
  const patch = patches.write(
    'web',
    fixedPatch().replace(gatewayBase(), () => gateway),
  );
  const where = ['--port', port, '--host', '127.0.0.1', '--no-open', '--public-url', `http://127.0.0.1:${port}`];
  // In the environment `modelSettings` comes after `withoutSecrets`, so the model key reaches the
  // child even if it was removed as a secret.
  const child = spawn(resolveNode(), [bundledDsh(), '--profile', 'web', '--patch', patch, ...where], {
    cwd,
    env: { ...withoutSecrets(), DSH_HOME: installPath('dsh-home'), ...modelSettings() },
    stdio: ['ignore', 'pipe', 'pipe'],
    windowsHide: true,
  });
  // Only logs: the child may go on and still deliver its token later. `unref` keeps the timer from
  // holding this process open.
  const tooLate = setTimeout(log, TOKEN_LIMIT_MS, 'dsh-web', 'start timeout; fallback to chat.html').unref();
  // Output arrives in arbitrary pieces, so a token could be cut in two; whole lines prevent that.
  // From `/?lang=zh&token=ab_C-1 in` the pattern takes `ab_C-1`.
  const lines = splitLines((line) => {
    const token = /[?&]token=([\w-]+)/.exec(line)?.[1];
    if (!token) return;
    clearTimeout(tooLate);
    replaceFile(tokenFile(), token, { private: true });
    log('dsh-web', `up on ${port}`);
  });
  child.stdout.on('data', lines.write).on('end', lines.end);
  child.stderr.setEncoding('utf8').on('data', (text: string) => log('dsh-web', text.trim()));
  child.on('error', (fault) => log('dsh-web', fault.message));
  child.on('exit', (code) => {
    // A child that ends early would otherwise be reported as late as well.
    clearTimeout(tooLate);
    patches.discard();
    log('dsh-web', 'exited', code);
  });
  return child;
}

/** What is set here replaces the agent runtime's own settings; an empty value would hide them. */
function modelSettings(): NodeJS.ProcessEnv {
  const values = { DEEPSEEK_API_KEY: resolveApiKey(), DEEPSEEK_BASE_URL: resolveModelConfig().baseUrl };
  return Object.fromEntries(Object.entries(values).filter(([, value]) => value));
}
