import { runChild } from '#common/processes';
import { inputOf, required, type Tool } from './tool.ts';

const WINDOWS = process.platform === 'win32';
/** Otherwise a Chinese Windows writes in an encoding of its own. */
const WRITE_UTF8 = '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false;';

/** A command may touch anything that its user may, so this tool is only for turns with full access. */
export function terminalTool(folder: string, timeoutMs: number): Tool {
  const signal = endOfRun();
  return {
    name: WINDOWS ? 'pwsh' : 'bash',
    description: `在工作区里运行一条${WINDOWS ? ' PowerShell ' : ' shell '}命令，最长 ${timeoutMs / 1000} 秒。留在后台的程序要把输出写进文件。`,
    input_schema: inputOf({ command: '命令' }),
    async run(input) {
      const command = required(input, 'command');
      const [program, args] = WINDOWS
        ? ['powershell', ['-NoProfile', '-NonInteractive', '-Command', `${WRITE_UTF8} ${command}`]]
        : ['/bin/sh', ['-c', command]];
      const { DEEPSEEK_API_KEY: _, DAVUDOV_DATA_KEY: __, ...env } = process.env; // what it prints is shown and stored
      const result = await runChild(program, args, { cwd: folder, env, timeoutMs, maxOutput: 1 << 20, signal });
      const output = [result.stdout, result.stderr, result.error].filter(Boolean).join('\n');
      if (result.timedOut) throw new Error(`${output}\n（超过 ${timeoutMs / 1000} 秒，已终止）`);
      if (!result.ok) throw new Error(`${output}\n（退出码 ${result.code}）`);
      return output;
    },
  };
}

/** Commands are process groups of their own, so they would outlive this process. */
function endOfRun(): AbortSignal {
  const end = new AbortController();
  process.once('exit', () => end.abort());
  for (const signal of ['SIGTERM', 'SIGINT'] as const) {
    process.once(signal, () => {
      end.abort();
      process.kill(process.pid, signal);
    });
  }
  return end.signal;
}
