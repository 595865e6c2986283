/*
 * Gives the model one part of a text file, bounded by lines and characters, starting at the line
 * it asks for. The file arrives in batches of lines, and it is read to its end even once the part
 * is full, because the closing note states the total.
 */
import { breather } from '#common/breather';
import { cutUnits } from '#common/text';
import { inputOf, locate, required, type Tool, type Workspace } from '../tool.ts';
import { linesOf } from './text-file.ts';

const LINES_READ = 2000;
const CHARS_READ = 40_000;

export function readTool(workspace: Workspace): Tool {
  return {
    name: 'read',
    description: `读取文本文件。一次最多 ${LINES_READ} 行或 ${CHARS_READ} 字，更长的文件用 offset 接着读。`,
    input_schema: inputOf({
      file_path: '文件路径，相对于工作区',
      'offset?': { type: 'integer', description: '从第几行开始，默认 1' },
    }),
    run: (input) => readPart(locate(workspace, required(input, 'file_path')), Math.max(1, Number(input.offset) || 1)),
  };
}

async function readPart(file: string, from: number): Promise<string> {
  const breathe = breather();
  const part: string[] = [];
  let chars = 0;
  let count = 0;
  for (const lines of linesOf(file)) {
    for (const line of lines.slice(Math.max(0, from - 1 - count))) {
      chars += line.length;
      // Leaves this batch only; `chars` never shrinks, so later batches add nothing either. The
      // first line is taken whatever its length.
      if (part.length === LINES_READ || (part.length && chars > CHARS_READ)) break;
      part.push(cutUnits(line, CHARS_READ, '…（这一行太长，只列出了开头，其余的可以写脚本来取）'));
    }
    count += lines.length;
    await breathe();
  }
  const next = from + part.length;
  if (next <= count) part.push(`…（共 ${count} 行，下一段从第 ${next} 行开始）`);
  return part.join('\n');
}
