import fs from 'node:fs';
import path from 'node:path';
import { isInside, realPath, resolveInside } from '#common/paths';
import { isInClosed } from '#contracts/agent-runtime';
import type { ToolDescription } from '../model/question.ts';

export type ToolInput = Record<string, unknown>;

/** Something the model can do. An error that `run` throws is told to the model as the call's result. */
export interface Tool extends ToolDescription {
  run(input: ToolInput): string | Promise<string>;
  /** Tools that there were none of before a call of this one; asked for once it has ended. */
  opened?(): Promise<Tool[]>;
}

export interface Toolbox {
  tools: Tool[];
  /** Each tool server that did not start, and why. The turn goes on without its tools. */
  failures: string[];
  close(): Promise<void>;
}

/** The schema of an input whose members are texts, unless said otherwise; a name ending in "?" may be left out. */
export function inputOf(members: Record<string, string | object>): object {
  const names = Object.keys(members);
  return {
    type: 'object',
    properties: Object.fromEntries(
      names.map((name) => [
        name.replace('?', ''),
        typeof members[name] === 'string' ? text(members[name]) : members[name],
      ]),
    ),
    required: names.filter((name) => !name.endsWith('?')),
  };
}

function text(description: string): object {
  return { type: 'string', description };
}

export function required(input: ToolInput, name: string): string {
  const value = input[name];
  if (typeof value !== 'string') throw new Error(`缺少参数 ${name}（文本）`);
  return value;
}

/** Where the agent works. Without `free` its file tools reach nothing outside, whatever path the model names. */
export interface Workspace {
  folder: string;
  /** The same as the user calls it, where a link leads there. */
  named?: string;
  free: boolean;
  /** Places in it that are none of the agent's business: the program's own, with its keys, and what the system runs. */
  closed: string[];
  /** The agent's own folder for temporary files. It may lie in a closed one. */
  temporary: string;
}

export function locate(workspace: Workspace, name: string): string {
  const { folder, named = folder, free } = workspace;
  const inner = path.isAbsolute(name) && isInside(named, name) ? path.relative(named, name) : name;
  const file = free ? path.resolve(folder, inner) : resolveInside(folder, inner);
  if (!file) throw new Error(`${name} 在工作区之外，当前权限只能访问工作区内的文件`);
  if (isClosed(workspace, file)) throw new Error(`${name} 是系统或客户端自己的文件，当前权限不能访问`);
  return file;
}

/** What a folder holds; nothing when it may not be read, as some of the system's own on a whole drive. */
export function entriesOf(folder: string): fs.Dirent[] {
  try {
    return fs.readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

export function isClosed({ free, closed, temporary }: Workspace, file: string): boolean {
  if (free || closed.length === 0) return false;
  const real = realPath(file);
  if (real === null) return true;
  if (temporary && isInside(temporary, real)) return false;
  // many keep what a hidden name of their home leads to in a folder of their own
  return closed.some((place) => isInClosed(place, real) || isInClosed(place, file));
}

/** The workspace as far as a folder in it goes, which is not closed itself. Among many files, that is asked far faster. */
export function partOf(workspace: Workspace, folder: string): Workspace {
  const real = realPath(folder);
  return { ...workspace, closed: workspace.closed.filter((place) => !real || isInside(real, place)) };
}
