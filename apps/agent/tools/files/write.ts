import fs from 'node:fs';
import path from 'node:path';
import { BYTE_ORDER_MARK, encodeText } from '#common/encodings';
import { isInside } from '#common/paths';
import { inputOf, locate, required, type Tool, type ToolInput, type Workspace } from '../tool.ts';
import { bytesOf, contentOf, isText, requireText, type TextContent } from './text-file.ts';

export function writeTool(workspace: Workspace): Tool {
  return {
    name: 'write',
    description:
      '写入整个文件，已有内容会被替换，编码和换行方式保持原样（要换编码就写到新文件里）；缺少的文件夹会自动创建。',
    input_schema: inputOf({ file_path: '文件路径，相对于工作区', content: '文件的全部内容' }),
    run(input) {
      const file = locate(workspace, required(input, 'file_path'));
      const text = required(input, 'content');
      const found = fs.existsSync(file) ? fs.readFileSync(file) : Buffer.alloc(0);
      const before = contentOf(isText(found) ? found : Buffer.alloc(0));
      save(workspace, file, before, withEnds(text, endsIn(before.text)));
      return `已写入 ${input.file_path}`;
    },
  };
}

export function editTool(workspace: Workspace): Tool {
  return {
    name: 'edit',
    description:
      '把文件中的一段原文换成新文本。原文必须与文件内容完全一致，并且只出现一次（除非 replace_all 为 true）。',
    input_schema: inputOf({
      file_path: '文件路径，相对于工作区',
      old_string: '要替换的原文',
      new_string: '新文本',
      'replace_all?': { type: 'boolean', description: '替换所有出现的地方' },
    }),
    run(input) {
      const file = locate(workspace, required(input, 'file_path'));
      const found = fs.readFileSync(file);
      requireText(found);
      const before = contentOf(found);
      if (!bytesOf(before)?.equals(found)) {
        throw new Error('文件里有认不出来的字符，直接修改会弄坏它们。可以用 write 写到新文件里，并告诉用户');
      }
      save(workspace, file, before, edited(before.text, input));
      return `已修改 ${input.file_path}`;
    },
  };
}

function edited(text: string, input: ToolInput): string {
  const before = required(input, 'old_string');
  const after = required(input, 'new_string');
  // the model ends lines in one way, whatever the file does
  const pattern = new RegExp(before.split(/\r?\n/).map(RegExp.escape).join('\\r?\\n'), 'g');
  const places = before ? [...text.matchAll(pattern)].length : 0;
  if (places === 0) throw new Error('文件里没有这段原文，请先读取文件再修改');
  if (places > 1 && input.replace_all !== true) {
    throw new Error(`这段原文出现了 ${places} 次，请多带一些上下文，或把 replace_all 设为 true`);
  }
  return text.replace(pattern, (found) => withEnds(after, endsIn(found) || endsIn(text)));
}

/** How the first line ends; empty where there is but one. */
function endsIn(text: string): string {
  return /\r?\n/.exec(text)?.[0] ?? '';
}

/** Line ends that are written out as those of Windows stay. */
function withEnds(text: string, ends: string): string {
  return ends === '\r\n' ? text.replace(/(?<!\r)\n/g, ends) : text;
}

const ENCODING_NAMES = { 'utf-8': 'UTF-8', 'utf-16le': 'UTF-16', 'utf-16be': 'UTF-16', gb18030: 'GBK' };

/** Other programs go on reading the file, so the new text takes the form of the old one. */
function save(workspace: Workspace, file: string, before: TextContent, next: string): void {
  const text = next.startsWith(BYTE_ORDER_MARK) ? next.slice(1) : next;
  const marked = before.marked || (!hasChinese(before.text) && hasChinese(text) && isForExcel(workspace, file));
  const bytes = bytesOf({ ...before, text, marked });
  if (!bytes) {
    const lacking = [...new Set(text)].filter((char) => !encodeText(char, before.encoding)).join(' ');
    const encoding = ENCODING_NAMES[before.encoding];
    throw new Error(`这个文件是 ${encoding} 编码，存不下这些字符：${lacking}。请换掉它们，或者写到新文件里`);
  }
  fs.mkdirSync(path.dirname(file), { recursive: true });
  const found = fs.existsSync(file) ? fs.readFileSync(file) : null;
  try {
    fs.writeFileSync(file, bytes); // in place, so that a script stays executable
  } catch (error) {
    // on a full disk a part was written: there is room for what stood there before
    if (found) fs.writeFileSync(file, found);
    else fs.rmSync(file, { force: true });
    throw error;
  }
}

function hasChinese(text: string): boolean {
  return /[^\0-\x7f]/.test(text);
}

/** It takes a table without a mark for one in the system's own encoding. Programs that read an app's tables don't. */
function isForExcel({ folder }: Workspace, file: string): boolean {
  return /\.csv$/i.test(file) && !isInside(path.join(folder, 'apps'), file);
}
