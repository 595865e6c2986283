import { describeError, runChild, withoutSecrets } from '#common';

/** The output of one call of the container engine's command. It fails with what the engine says. */
export async function docker(args: string[], timeoutMs = 60_000): Promise<string> {
  const result = await callDocker(args, timeoutMs);
  if (result.ok) return result.stdout.trim();
  if (result.error.includes('ENOENT')) throw new Error('docker_cli_missing');
  if (result.timedOut) throw new Error(`docker ${args[0]} 超过 ${timeoutMs / 1000} 秒没有完成`);
  throw new Error(result.error || result.stderr.trim() || `docker ${args[0]} 退出码 ${result.code}`);
}

/** Whether a call failed because the engine was away, which says nothing about the app. It may be back by now. */
export function isEngineAway(error: unknown): boolean {
  return /connect to the docker/i.test(describeError(error));
}

/** The last lines that a container printed; empty when there are none to be had. */
export async function lastWords(container: string): Promise<string> {
  const { ok, stdout, stderr } = await callDocker(['logs', '--tail', '20', container], 8000);
  return ok ? `${stdout}${stderr}`.trim() : '';
}

function callDocker(args: string[], timeoutMs: number) {
  return runChild('docker', args, { timeoutMs, env: withoutSecrets() });
}
