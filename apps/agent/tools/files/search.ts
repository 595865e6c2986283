import fs from 'node:fs';
import path from 'node:path';
import { breather } from '#common/breather';
import { cutUnits } from '#common/text';
import {
  entriesOf,
  inputOf,
  isClosed,
  locate,
  partOf,
  required,
  type Tool,
  type ToolInput,
  type Workspace,
} from '../tool.ts';
import { linesOf } from './text-file.ts';

const MOST_HITS = 200;
const MOST_UNREAD_NAMED = 10;
/** Folders full of files that nobody looks for. */
const PASSED_OVER = ['node_modules', '.git'];
const PICTURE = /\.(png|jpe?g|gif|webp|bmp|ico)$/i;

export function searchTool(workspace: Workspace): Tool {
  return {
    name: 'grep',
    description: `用正则表达式在文本文件中逐行查找，返回“文件:行号:内容”，最多 ${MOST_HITS} 条。不看 ${PASSED_OVER.join(' 和 ')}。`,
    input_schema: inputOf({
      pattern: 'JavaScript 正则表达式',
      'path?': '在哪个文件或文件夹里找，默认是工作区',
      'glob?': '只看匹配的文件，例如 **/*.csv',
    }),
    run: (input) => search(workspace, input),
  };
}

async function search(workspace: Workspace, input: ToolInput): Promise<string> {
  const pattern = new RegExp(required(input, 'pattern'));
  const root = locate(workspace, String(input.path ?? '.'));
  const hits: string[] = [];
  const unread: string[] = [];
  const breathe = breather(); // a run that shows no sign of life for long is ended
  for (const file of filesBelow(root, workspace)) {
    await breathe();
    const name = path.relative(workspace.folder, file).replaceAll(path.sep, '/'); // as all other tools write paths
    const below = path.relative(root, file) || path.basename(file); // the path may name a single file
    if (input.glob && !path.matchesGlob(below, String(input.glob))) continue;
    try {
      for await (const hit of hitsIn(file, pattern, breathe)) {
        hits.push(`${name}:${hit}`);
        if (hits.length === MOST_HITS) return `${hits.join('\n')}\n…（只列出前 ${MOST_HITS} 条）`;
      }
    } catch {
      unread.push(name);
    }
  }
  return `${hits.join('\n') || '没有找到'}${unread.length ? `\n${describeUnread(unread)}` : ''}`;
}

async function* hitsIn(file: string, pattern: RegExp, breathe: () => unknown): AsyncGenerator<string> {
  let before = 0;
  for (const lines of linesOf(file)) {
    for (const [index, line] of lines.entries()) {
      if (pattern.test(line)) yield `${before + index + 1}:${cutUnits(line.trim(), 300, '…')}`;
    }
    before += lines.length;
    await breathe();
  }
}

/** Nobody should take "not found" for an answer about a file that was never looked at. */
function describeUnread(names: string[]): string {
  const some = names.slice(0, MOST_UNREAD_NAMED).join('、');
  return `（有 ${names.length} 个文件不是文本或打不开，没有查看：${some}${names.length > MOST_UNREAD_NAMED ? '……' : ''}）`;
}

/** Links are not followed: they could lead out of the workspace. */
function* filesBelow(place: string, workspace: Workspace): Generator<string> {
  const stat = fs.statSync(place);
  if (stat.isFile()) yield place;
  if (!stat.isDirectory()) return;
  const here = partOf(workspace, place);
  for (const entry of entriesOf(place)) {
    const inner = path.join(place, entry.name);
    if (entry.isDirectory() && !PASSED_OVER.includes(entry.name) && !isClosed(here, inner))
      yield* filesBelow(inner, here);
    if (entry.isFile() && !PICTURE.test(inner) && !isClosed(here, inner)) yield inner;
  }
}
