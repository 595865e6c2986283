import path from 'node:path';
import { codeRoot, runChild } from '#common';

interface Ended {
  code: number | null;
  /** Every line, those about errors last. */
  output: string[];
  /** The names of the failed checks. */
  failed: string[];
}

const LIMIT_MS = 600_000;

/** Runs one of the commands in `scripts/` to its end, with no settings but those named. */
export async function runScript(name: string, args: string[] = [], env: Record<string, string> = {}): Promise<Ended> {
  const { PATH, HOME, TMPDIR } = process.env;
  const { code, stdout, stderr } = await runChild(process.execPath, [path.join(codeRoot, 'scripts', name), ...args], {
    cwd: codeRoot,
    env: { PATH, HOME, TMPDIR, ...env },
    timeoutMs: LIMIT_MS,
  });
  const output = (stdout + stderr).trimEnd().split('\n');
  const failed = output.flatMap((line) => /^ {2}[❌✗] (.*?)(?: [—→] .*)?$/u.exec(line)?.[1] ?? []);
  return { code, output, failed };
}
