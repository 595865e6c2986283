import { type ChildOptions, runChild } from '#common/processes';
import { beforeEnd } from '../ending.ts';

/** Runs a program to its end and gives what it wrote. When it fails, that stands in the error, with the reason last. */
export async function runProgram(
  program: string,
  args: string[],
  options: ChildOptions & { timeoutMs: number },
): Promise<string> {
  const end = new AbortController();
  const forget = beforeEnd(() => end.abort()); // it has a process group of its own, so it would outlive this process
  const result = await runChild(program, args, { ...options, maxOutput: 1 << 20, signal: end.signal });
  forget();
  const output = [result.stdout, result.stderr, result.error].filter(Boolean).join('\n');
  if (result.timedOut) throw new Error(`${output}\n（超过 ${options.timeoutMs / 1000} 秒，已终止）`);
  if (!result.ok) throw new Error(`${output}\n（退出码 ${result.code}）`);
  return output;
}
