import { runChild } from '#common';

const LONGEST_MS = 24 * 60 * 60_000;

/**
 * Runs a script of Windows' own shell. What it works with comes as variables of its environment, never as part of the
 * script, so that no name of a file can become a command.
 */
export async function powershell(script: string, values: Record<string, string> = {}): Promise<string> {
  const whole = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; $ErrorActionPreference = 'Stop'; ${script}`;
  const { ok, stdout, stderr, error } = await runChild('powershell', ['-NoProfile', '-STA', '-Command', whole], {
    env: { ...process.env, ...values },
    timeoutMs: LONGEST_MS, // a dialog waits for its user
  });
  if (!ok) throw new Error(error || stderr.trim());
  return stdout.trim();
}
