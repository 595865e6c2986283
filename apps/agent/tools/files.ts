import { isUtf8 } from 'node:buffer';
import fs from 'node:fs';
import path from 'node:path';
import { breather } from '#common/breather';
import { cutUnits } from '#common/text';
import { entriesOf, inputOf, isClosed, locate, required, type Tool, type ToolInput, type Workspace } from './tool.ts';

const LINES_READ = 2000;
const CHARS_READ = 40_000;
const MOST_HITS = 200;
const LARGEST_SEARCHED = 2 << 20;
/** Folders full of files that nobody looks for. */
const PASSED_OVER = new Set(['node_modules', '.git']);

export function fileTools(workspace: Workspace): Tool[] {
  return [
    {
      name: 'read',
      description: `读取文本文件。一次最多 ${LINES_READ} 行或 ${CHARS_READ} 字，更长的文件用 offset 接着读。`,
      input_schema: inputOf({
        file_path: '文件路径，相对于工作区',
        'offset?': { type: 'integer', description: '从第几行开始，默认 1' },
      }),
      run(input) {
        const text = textIn(fs.readFileSync(locate(workspace, required(input, 'file_path'))));
        return readPart(text, Math.max(1, Number(input.offset) || 1));
      },
    },
    {
      name: 'write',
      description: '写入整个文件，已有内容会被替换；缺少的文件夹会自动创建。',
      input_schema: inputOf({ file_path: '文件路径，相对于工作区', content: '文件的全部内容' }),
      run(input) {
        const file = locate(workspace, required(input, 'file_path'));
        save(file, required(input, 'content'));
        return `已写入 ${input.file_path}`;
      },
    },
    {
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
        save(file, edited(fs.readFileSync(file), input));
        return `已修改 ${input.file_path}`;
      },
    },
    {
      name: 'ls',
      description: '列出文件夹的内容；名称以 / 结尾的是文件夹。',
      input_schema: inputOf({ 'path?': '文件夹路径，默认是工作区' }),
      run: (input) => listFolder(locate(workspace, String(input.path ?? '.'))),
    },
    {
      name: 'grep',
      description: `用正则表达式在文本文件中逐行查找，返回“文件:行号:内容”，最多 ${MOST_HITS} 条。`,
      input_schema: inputOf({
        pattern: 'JavaScript 正则表达式',
        'path?': '在哪个文件或文件夹里找，默认是工作区',
        'glob?': '只看匹配的文件，例如 **/*.csv',
      }),
      run: (input) => search(workspace, input),
    },
  ];
}

/** In place, so that a script stays executable. */
function save(file: string, text: string): void {
  fs.mkdirSync(path.dirname(file), { recursive: true });
  fs.writeFileSync(file, text);
}

/** Programs on a Chinese Windows write texts in an encoding of their own. */
function textIn(bytes: Buffer): string {
  if (bytes.includes(0)) throw new Error('这不是文本文件');
  return isUtf8(bytes) ? bytes.toString('utf8') : new TextDecoder('gb18030').decode(bytes);
}

function readPart(text: string, from: number): string {
  const lines = text.split('\n');
  const last = Math.min(lines.length, from - 1 + LINES_READ);
  let end = from; // one line at least, however long it is
  for (let chars = lines[from - 1]?.length ?? 0; end < last; end++) {
    chars += lines[end]!.length;
    if (chars > CHARS_READ) break;
  }
  const part = lines.slice(from - 1, end).join('\n');
  return end < lines.length ? `${part}\n…（共 ${lines.length} 行，下一段从第 ${end + 1} 行开始）` : part;
}

function edited(bytes: Buffer, input: ToolInput): string {
  const text = textIn(bytes);
  if (!isUtf8(bytes)) throw new Error('这个文件不是 UTF-8 编码，直接修改会弄坏它。可以用 write 另存一份，并告诉用户');
  // the model ends lines in one way, whatever the file does
  const withEnds = (part: string) => (text.includes('\r\n') ? part.replace(/\r?\n/g, '\r\n') : part);
  const before = withEnds(required(input, 'old_string'));
  const after = withEnds(required(input, 'new_string'));
  const places = before ? text.split(before) : [];
  if (places.length < 2) throw new Error('文件里没有这段原文，请先读取文件再修改');
  if (places.length > 2 && input.replace_all !== true) {
    throw new Error(`这段原文出现了 ${places.length - 1} 次，请多带一些上下文，或把 replace_all 设为 true`);
  }
  return places.join(after);
}

function listFolder(folder: string): string {
  const entries = fs.readdirSync(folder, { withFileTypes: true });
  const names = entries.map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name));
  return names.sort().join('\n') || '（空文件夹）';
}

async function search(workspace: Workspace, input: ToolInput): Promise<string> {
  const pattern = new RegExp(required(input, 'pattern'));
  const root = locate(workspace, String(input.path ?? '.'));
  const hits: string[] = [];
  const breathe = breather(); // a run that shows no sign of life for long is ended
  for (const file of filesBelow(root, (folder) => isClosed(workspace, folder))) {
    await breathe();
    const name = path.relative(workspace.folder, file);
    const below = path.relative(root, file) || path.basename(file); // the path may name a single file
    if (input.glob && !path.matchesGlob(below, String(input.glob))) continue;
    for (const [index, line] of linesOf(file).entries()) {
      if (pattern.test(line)) hits.push(`${name}:${index + 1}:${cutUnits(line.trim(), 300, '…')}`);
      if (hits.length === MOST_HITS) return `${hits.join('\n')}\n…（只列出前 ${MOST_HITS} 条）`;
    }
  }
  return hits.join('\n') || '没有找到';
}

/** None of a file that holds no text, or can't be read because another program has it open. */
function linesOf(file: string): string[] {
  try {
    return textIn(fs.readFileSync(file)).split('\n');
  } catch {
    return [];
  }
}

/** Links are not followed: they could lead out of the workspace. */
function* filesBelow(place: string, isClosed: (folder: string) => boolean): Generator<string> {
  const stat = fs.statSync(place);
  if (stat.isFile()) yield place;
  if (!stat.isDirectory()) return;
  for (const entry of entriesOf(place)) {
    const inner = path.join(place, entry.name);
    if (entry.isDirectory() && !PASSED_OVER.has(entry.name) && !isClosed(inner)) yield* filesBelow(inner, isClosed);
    if (entry.isFile() && (fs.statSync(inner, { throwIfNoEntry: false })?.size ?? 0) <= LARGEST_SEARCHED) yield inner;
  }
}
