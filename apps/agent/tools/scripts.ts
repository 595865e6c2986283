import fs from 'node:fs';
import path from 'node:path';
import { breather } from '#common/breather';
import { resolveInside } from '#common/paths';
import { runProgram } from './programs.ts';
import { entriesOf, inputOf, required, type Tool, type Workspace } from './tool.ts';

/**
 * Closes what the confinement leaves open: the one way to reach other programs, and the one to make links, by copying a
 * folder with some in it. File by file, as it is done for a filter, links are refused.
 */
const CLOSE_THE_REST = `
  import fs from 'node:fs';
  import { syncBuiltinESMExports } from 'node:module';
  for (const way of ['kill', '_kill', '_debugProcess']) delete process[way];
  const { cpSync } = fs;
  fs.cpSync = (from, to, options) => cpSync(from, to, { ...options, filter: options?.filter ?? (() => true) });
  syncBuiltinESMExports();`;
const ENVIRONMENT = ['SystemRoot', 'TZ', 'LANG'];

/**
 * Runs scripts that reach nothing but the workspace: no other folder, no network, no program. So a turn with ordinary
 * access can calculate, draw and try what it wrote.
 */
export function scriptTool({ folder, named = folder }: Workspace, timeoutMs: number): Tool {
  return {
    name: 'script',
    description: `在工作区里运行一段 JavaScript（Node.js 的 ES 模块），返回它打印的内容，最长 ${timeoutMs / 1000} 秒。用它计算、画图、检查写好的文件。只能读写工作区里的文件，相对路径从工作区算起；不能联网，不能启动别的程序，只有 Node.js 自带的模块。png 图片可以用 node:zlib 的 deflateSync 和 crc32 直接写出来。给用户的 csv 表格以 \\ufeff 开头，否则 Excel 里的中文是乱码。`,
    input_schema: inputOf({ code: 'JavaScript 代码' }),
    async run(input) {
      // the confinement knows the workspace by one name alone
      const code = required(input, 'code').replaceAll(named + path.sep, folder + path.sep);
      await refuseWaysOut(folder);
      const args = [
        '--permission',
        `--allow-fs-read=${folder}`,
        `--allow-fs-write=${folder}`,
        '--no-experimental-sqlite', // up to Node 26.15.0 it opens any file, whatever the two before say
        `--import=data:text/javascript,${encodeURIComponent(CLOSE_THE_REST)}`,
        '--input-type=module',
        '-',
      ];
      const env = Object.fromEntries(ENVIRONMENT.map((name) => [name, process.env[name]]));
      // whoever ends the agent's group at once leaves it no time to end a script that never would
      return runProgram(process.execPath, args, { cwd: folder, env, timeoutMs, input: code, inGroup: true });
    },
  };
}

/** A script follows every link, also one that leads out of the workspace. It can't make any itself. */
async function refuseWaysOut(folder: string): Promise<void> {
  // the confinement would take it for any other folder's name that begins alike
  if (folder.includes('*')) throw new Error('工作区的路径里有 *，所以不能运行脚本；用户可以给这个文件夹换个名字');
  const breathe = breather();
  const folders = [folder];
  for (let inner = folders.pop(); inner; inner = folders.pop()) {
    await breathe();
    for (const entry of entriesOf(inner)) {
      const place = path.join(inner, entry.name);
      if (entry.isDirectory()) folders.push(place);
      if (!entry.isSymbolicLink() || !isWayOut(folder, place)) continue;
      const name = path.relative(folder, place);
      throw new Error(`脚本能经由工作区里的链接 ${name} 走到工作区之外，有它在就不能运行脚本`);
    }
  }
}

/**
 * Whether a script could leave by a link, which it may first move to any folder of the workspace. And the confinement
 * takes `link/..` for the folder that the link stands in, while the system goes to the one above its target: that one
 * must not lie higher. Windows takes it as the confinement does.
 */
function isWayOut(folder: string, link: string): boolean {
  const isWindows = process.platform === 'win32';
  const target = fs.readlinkSync(link);
  if (isWindows && !resolveInside(folder, link)) return true;
  if (path.isAbsolute(target)) return !isWindows;
  const names = target.split(path.sep).filter((name) => name && name !== '.');
  const up = names.lastIndexOf('..') + 1;
  const below = names.slice(up);
  if (!isWindows && below.length <= up) return true;
  const fromAbove = names.slice(0, up).map((_, n) => path.join(folder, ...names.slice(0, n + 1), ...below));
  return fromAbove.some((place) => fs.existsSync(path.dirname(place)));
}
