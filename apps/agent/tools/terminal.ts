import fs from 'node:fs';
import { runProgram } from './programs.ts';
import { inputOf, required, type Tool } from './tool.ts';

const WINDOWS = process.platform === 'win32';
/** Otherwise a Chinese Windows writes in an encoding of its own. */
const WRITE_UTF8 = '[Console]::OutputEncoding = New-Object System.Text.UTF8Encoding $false;';
/** What a command prints is shown and stored. */
const KEYS = ['DEEPSEEK_API_KEY', 'DAVUDOV_DATA_KEY', 'DATA_APIKEY', 'DATA_API_KEY'];

/** A command may touch anything that its user may, so this tool is only for turns with full access. */
export function terminalTool(cwd: string, timeoutMs: number): Tool {
  return {
    name: WINDOWS ? 'pwsh' : 'bash',
    description: `在工作区里运行一条${WINDOWS ? ' PowerShell ' : ' shell '}命令，最长 ${timeoutMs / 1000} 秒。留在后台的程序要把输出写进文件。`,
    input_schema: inputOf({ command: '命令' }),
    run(input) {
      const command = required(input, 'command');
      const env = Object.fromEntries(Object.entries(process.env).filter(([name]) => !KEYS.includes(name)));
      const [program, args] = WINDOWS
        ? ['powershell', ['-NoProfile', '-NonInteractive', '-Command', `${WRITE_UTF8} ${command}`]]
        : [shell(), ['-c', command]];
      return runProgram(program, args, { cwd, env, timeoutMs });
    },
  };
}

/** Models write for bash. */
function shell(): string {
  return ['/bin/bash', '/usr/bin/bash', '/usr/local/bin/bash'].find((file) => fs.existsSync(file)) ?? '/bin/sh';
}
