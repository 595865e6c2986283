import fs from 'node:fs';
import { breather } from '#common';
import { readSessionBuffer, type SessionFile } from '#runtime';
import { agentSessionsRoot, type SessionFolder, sessionFolders } from '../store/agent-files.ts';
import { type FileSummary, forgetFile, summariseFile } from './agent-summary.ts';

/** A session as the agent runtime's own file tells it. */
export interface EngineSessionRow extends FileSummary {
  sizeKB: number;
  dir: string;
  file: string;
  replayable: true;
  updatedAt: number;
}

/** Sessions further back are not looked for. */
const REACH = 200;

/** The sessions whose files were written last. */
export async function scanDshSessions(limit = 40): Promise<EngineSessionRow[]> {
  const rows: EngineSessionRow[] = [];
  for (const found of (await sessionFiles()).slice(0, limit)) rows.push(await rowOf(found));
  return rows;
}

export async function findAgentSession(id: string): Promise<EngineSessionRow | null> {
  const files = (await sessionFiles()).slice(0, REACH);
  // A folder is named after its session, so the right file is nearly always the first one opened.
  files.sort((a, b) => Number(b.name === id) - Number(a.name === id));
  for (const found of files) {
    const row = await rowOf(found);
    if (row.id === id) return row;
  }
  return null;
}

export async function readAgentSession(row: EngineSessionRow): Promise<SessionFile> {
  return readSessionBuffer(await fs.promises.readFile(row.file));
}

/** Removes a session's folder with everything in it. */
export async function removeAgentSession(row: EngineSessionRow): Promise<void> {
  await fs.promises.rm(row.dir, { recursive: true, force: true });
  forgetFile(row.file);
  if (lastLook) lastLook.files = lastLook.files.filter(({ dir }) => dir !== row.dir);
}

interface FoundFile extends SessionFolder {
  updatedAt: number;
  size: number;
}

async function rowOf({ name, dir, file, updatedAt, size }: FoundFile): Promise<EngineSessionRow> {
  const place = { sizeKB: Math.round(size / 1024), dir, file, replayable: true, updatedAt } as const;
  const summary = await summariseFile(file, updatedAt).catch(() => UNREADABLE);
  return { ...summary, id: summary.id || name, ...place };
}

const UNREADABLE: FileSummary = {
  ...readSessionBuffer(Buffer.alloc(0)).summary,
  title: '（无法解析）',
  frames: 0,
  badFrames: 0,
  lines: 0,
};

/** Looking at more files than this takes longer than an answer may. */
const MANY = 1000;
const LOOK_EVERY_MS = 5000;

let lastLook: { root: string; files: FoundFile[]; endedAt: number } | null = null;
let looking = false;

/**
 * All session files, last written first. Pages ask every few seconds: where there are thousands of files, the answer
 * comes from the last look at them, and the next one goes on behind it.
 */
async function sessionFiles(): Promise<FoundFile[]> {
  const root = agentSessionsRoot();
  const last = lastLook;
  if (last?.root !== root || last.files.length <= MANY) return look(root);
  if (!looking && Date.now() - last.endedAt > LOOK_EVERY_MS) {
    looking = true;
    look(root)
      .catch(() => {}) // the folder went away; the next look will tell
      .finally(() => {
        looking = false;
      });
  }
  return last.files;
}

async function look(root: string): Promise<FoundFile[]> {
  const files: FoundFile[] = [];
  const rest = breather();
  for (const folder of sessionFolders(root)) {
    const stat = fs.statSync(folder.file, { throwIfNoEntry: false });
    if (stat) files.push({ ...folder, updatedAt: stat.mtimeMs, size: stat.size });
    await rest();
  }
  files.sort((a, b) => b.updatedAt - a.updatedAt);
  lastLook = { root, files, endedAt: Date.now() };
  return files;
}
