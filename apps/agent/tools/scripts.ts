import path from 'node:path';
import { breather } from '#common/breather';
import { resolveInside } from '#common/paths';
import { runProgram } from './programs.ts';
import { entriesOf, inputOf, required, type Tool } from './tool.ts';

/** The one way to reach other programs that the confinement leaves open. */
const LEAVE_OTHERS_ALONE = "for (const way of ['kill', '_kill', '_debugProcess']) delete process[way];";
const ENVIRONMENT = ['SystemRoot', 'TZ', 'LANG'];

/**
 * Runs scripts that reach nothing but the workspace: no other folder, no network, no program. So a turn with ordinary
 * access can calculate, draw and try what it wrote.
 */
export function scriptTool(folder: string, timeoutMs: number): Tool {
  return {
    name: 'script',
    description: `在工作区里运行一段 JavaScript（Node.js 的 ES 模块），返回它打印的内容，最长 ${timeoutMs / 1000} 秒。用它计算、画图、检查写好的文件。只能读写工作区里的文件，相对路径从工作区算起；不能联网，不能启动别的程序，只有 Node.js 自带的模块。png 图片可以用 node:zlib 的 deflateSync 和 crc32 直接写出来。给用户的 csv 表格以 \\ufeff 开头，否则 Excel 里的中文是乱码。`,
    input_schema: inputOf({ code: 'JavaScript 代码' }),
    async run(input) {
      const code = required(input, 'code');
      await refuseWaysOut(folder);
      const args = [
        '--permission',
        `--allow-fs-read=${folder}`,
        `--allow-fs-write=${folder}`,
        '--no-experimental-sqlite', // up to Node 26.15.0 it opens any file, whatever the two before say
        `--import=data:text/javascript,${encodeURIComponent(LEAVE_OTHERS_ALONE)}`,
        '--input-type=module',
        '-',
      ];
      const env = Object.fromEntries(ENVIRONMENT.map((name) => [name, process.env[name]]));
      return runProgram(process.execPath, args, { cwd: folder, env, timeoutMs, input: code });
    },
  };
}

/** A script follows every link, also one that leads out of the workspace. It can't make any itself. */
async function refuseWaysOut(folder: string): Promise<void> {
  const breathe = breather();
  const folders = [folder];
  for (let inner = folders.pop(); inner; inner = folders.pop()) {
    await breathe();
    for (const entry of entriesOf(inner)) {
      const place = path.join(inner, entry.name);
      if (entry.isDirectory()) folders.push(place);
      if (!entry.isSymbolicLink() || resolveInside(folder, place)) continue;
      const name = path.relative(folder, place);
      throw new Error(`工作区里的 ${name} 是通往工作区之外的链接，有它在就不能运行脚本`);
    }
  }
}
