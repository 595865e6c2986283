import fs from 'node:fs';
import os from 'node:os';
import path from 'node:path';
import { asRecord, installRoot, isRecord, namesIn, textOf } from '#common';
import { sessionDirName } from '#contracts/agent-runtime';
import { blockText, readSessionBuffer, type SessionFile } from '#contracts/session-files';
import type { AgentStatus, ApprovalReference } from '#contracts/turns';
import { approvalFromText } from './dispatches.ts';
import { AGENT_RESULT_MAX, clipText } from './text.ts';

export { sessionDirName };

/** What one session file tells of a sub-agent. Times are epoch milliseconds. */
export interface ChildSessionSummary {
  id: string;
  parentId: string;
  origin: string;
  depth: number;
  cwd: string;
  createdAt: number;
  startedAt: number;
  lastTime: number;
  status: AgentStatus;
  label: string;
  provider: string;
  resultSummary: string;
  error: string;
  /** Written, edited or handed over, as the sub-agent named them. */
  files: string[];
  approvals: ApprovalReference[];
}

export function summarizeSession({ header, events }: Pick<SessionFile, 'header' | 'events'>): ChildSessionSummary {
  const createdAt = Number(header?.createdAt) || 0;
  const times = [createdAt, ...events.map((event) => Number(event.time) || 0)].filter(Boolean);
  const of = (type: string) => events.filter((event) => event.type === type).map((event) => asRecord(event.data));
  const descriptor = of('subagent/descriptor').at(-1) ?? {};
  const answers = of('assistant/message').map((data) => blockText(asRecord(data.message).content));
  const ends = of('turn/end').map((data) => asRecord(data.reason));
  const error =
    ends
      .filter((reason) => reason.kind === 'error')
      .map(errorText)
      .at(-1) ?? '';
  return {
    id: textOf(header?.id),
    parentId: textOf(header?.parentSession),
    origin: textOf(header?.origin),
    depth: Number(header?.delegationDepth) || 0,
    cwd: textOf(header?.cwd),
    createdAt,
    startedAt: times.length ? times.reduce((a, b) => Math.min(a, b)) : 0,
    lastTime: times.length ? times.reduce((a, b) => Math.max(a, b)) : 0,
    status: error ? 'failed' : ends.length ? 'done' : 'running',
    label: textOf(descriptor.label),
    provider: textOf(descriptor.provider),
    resultSummary: clipText(error || answers.findLast((answer) => answer.trim()), AGENT_RESULT_MAX),
    error: clipText(error, AGENT_RESULT_MAX),
    files: of('tool/call').flatMap(filesOfCall),
    approvals: of('tool/result').flatMap(approvalsOfResult),
  };
}

function errorText(reason: Record<string, unknown>): string {
  const error = asRecord(reason.error);
  return textOf(error.message) || textOf(error.code) || '子智能体执行失败';
}

function filesOfCall({ name, arguments: given }: Record<string, unknown>): string[] {
  const input = asRecord(given);
  if (name === 'write' || name === 'edit') return [textOf(input.file_path)].filter(Boolean);
  if (name !== 'present' || !Array.isArray(input.files)) return [];
  return input.files.map((file) => textOf(isRecord(file) ? file.path : file)).filter(Boolean);
}

function approvalsOfResult(data: Record<string, unknown>): ApprovalReference[] {
  const message = asRecord(data.message);
  const approval = message.isError === true ? null : approvalFromText(blockText(message.content));
  return approval ? [approval] : [];
}

/** Where the agent runtime keeps its sessions. */
export function sessionsRootOf({
  dshHome = process.env.DAVUDOV_DSH_HOME,
  root = installRoot(),
  homedir = os.homedir(),
}: {
  dshHome?: string;
  root?: string;
  homedir?: string;
} = {}): string {
  const own = path.join(root, 'dsh-home');
  const home = dshHome?.trim() || (fs.existsSync(own) ? own : path.join(homedir, '.dsh'));
  return path.join(home, 'sessions');
}

/** The name that older releases of the agent runtime gave the folder of a working folder's sessions. */
export function sessionDirNameLegacy(cwd: string): string {
  const folder = cwd.trim();
  return folder && `--${folder.replace(/[:\\/]/g, '-')}--`;
}

export interface RecentSessions {
  sessionsRoot: string;
  /** The working folder of the sessions. */
  cwd: string;
  /** Leaves out what was last written more than `windowMs` before this time; 0 leaves out nothing. */
  sinceMs?: number;
  windowMs?: number;
  /** Only so many sessions are read: those written last. */
  max?: number;
}

/** Reads the sessions of a working folder. One that can't be read is left out. */
export function readRecentSessions({
  sessionsRoot,
  cwd,
  sinceMs = 0,
  windowMs = 12_000,
  max = 120,
}: RecentSessions): ChildSessionSummary[] {
  // a run that works behind a link knows its folder by the name that the link leads to
  const places = [cwd, fs.existsSync(cwd) ? fs.realpathSync(cwd) : cwd];
  const names = [...places.map(sessionDirName), ...places.map(sessionDirNameLegacy)].filter(Boolean);
  const folder = names.map((name) => path.join(sessionsRoot, name)).find((one) => fs.existsSync(one));
  if (!folder) return [];
  return namesIn(folder)
    .flatMap((name) => newestSessionFile(path.join(folder, name)))
    .filter(({ changedAt }) => !sinceMs || changedAt >= sinceMs - windowMs)
    .sort((a, b) => b.changedAt - a.changedAt)
    .slice(0, max)
    .flatMap(({ file }) => {
      try {
        return [summarizeSession(readSessionBuffer(fs.readFileSync(file)))];
      } catch {
        return [];
      }
    });
}

/** The file of one session, in a list that is empty when there is none. */
function newestSessionFile(folder: string): { file: string; changedAt: number }[] {
  return namesIn(folder)
    .filter((name) => /^session\..*jsonl(\.zstd)?$/.test(name))
    .flatMap((name) => {
      const file = path.join(folder, name);
      const changedAt = fs.statSync(file, { throwIfNoEntry: false })?.mtimeMs;
      return changedAt === undefined ? [] : [{ file, changedAt }];
    })
    .sort((a, b) => b.changedAt - a.changedAt)
    .slice(0, 1);
}
