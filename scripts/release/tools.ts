import { spawn } from 'node:child_process';
import path from 'node:path';
import { codeRoot, endOf, withoutSecrets } from '#common';
import { RunFailure } from './options.ts';

interface ToolOptions {
  /** What it gets beside the usual environment; no other secret reaches it. */
  env?: NodeJS.ProcessEnv;
  cwd?: string;
  /** Hands its output over instead of showing it. */
  read?: boolean;
}

/** Runs a script of this project, or another tool's, on the same Node. Fails with `failure` when the tool does. */
export async function runTool(script: string, args: string[], failure: string, options: ToolOptions = {}) {
  const { env, cwd, read } = options;
  const child = spawn(process.execPath, [path.resolve(codeRoot, script), ...args], {
    cwd,
    env: { ...withoutSecrets(), ...env },
    stdio: ['ignore', read ? 'pipe' : 'inherit', 'inherit'],
  });
  let output = '';
  child.stdout?.setEncoding('utf8').on('data', (text) => {
    output += text;
  });
  if ((await endOf(child)) !== 0) throw new RunFailure(failure);
  return output.trim();
}
