/*
 * Lists one folder without going deeper, one name per line, so that a folder with nothing in it
 * still gives the model a readable answer.
 */
import fs from 'node:fs';
import { inputOf, locate, type Tool, type Workspace } from '../tool.ts';

export function listTool(workspace: Workspace): Tool {
  return {
    name: 'ls',
    description: '列出文件夹的内容；名称以 / 结尾的是文件夹。',
    input_schema: inputOf({ 'path?': '文件夹路径，默认是工作区' }),
    run(input) {
      const entries = fs.readdirSync(locate(workspace, String(input.path ?? '.')), { withFileTypes: true });
      const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
      return names.sort().join('\n') || '（空文件夹）';
    },
  };
}
