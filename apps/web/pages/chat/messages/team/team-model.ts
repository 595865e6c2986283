import { asRecord, cutPoints, cutUnits, numberOf, recordsIn, textOf } from '#common/text';
import type { TeamControl } from '#contracts/chat';

/** One sub-agent of a turn as the page keeps it, whatever told of it: an event, the stored steps or the gateway. */
export interface TeamMember {
  /** Its session; empty while only the call that dispatched it is known. */
  agentId: string;
  callId: string;
  parentId: string;
  name: string;
  /** `fork` knows the conversation that it came from. */
  role: string;
  prompt: string;
  status: TeamStatus;
  /** When it was first seen. Compared with other members' only, never shown. */
  t: number;
  /** 0 when nobody said. */
  elapsedMs: number;
  resultSummary: string;
  /** Relative to the workspace. */
  files: string[];
  error: string;
  approvals: MemberApproval[];
  /** Why there is no more to tell. */
  note: string;
}

/** The sub-agents of a turn. */
export interface Team {
  agents: TeamMember[];
  /** Whether single members can be cancelled, once the gateway has said so. */
  control: TeamControl | undefined;
  /** The turn is over. */
  final: boolean;
  /** The reader's own choice; without one the card is open while the turn runs. */
  expanded: boolean | undefined;
}

export type TeamStatus = 'running' | 'done' | 'failed' | 'cancelled';

interface MemberApproval {
  approvalId: string;
  title: string;
  status: string;
}

export const TEAM_PROMPT_MAX = 512;
export const TEAM_RESULT_MAX = 512;
export const TEAM_MAX_MEMBERS = 50;
const ID_MAX = 80;
const FILES_MAX = 20;
const APPROVALS_MAX = 10;
const PATH_MAX = 260;

export const TEAM_STATUS_TEXT: Record<TeamStatus, string> = {
  running: '运行中',
  done: '完成',
  failed: '失败',
  cancelled: '已取消',
};

/** Makes any record a member. What is missing or of another type becomes its default. */
export function normalizeMember(value: unknown): TeamMember {
  const record = asRecord(value);
  const id = (name: string) => cutUnits(textOf(record[name]), ID_MAX);
  const status = textOf(record.status);
  return {
    agentId: id('agentId'),
    callId: id('callId'),
    parentId: id('parentId'),
    name: oneLine(record.name),
    role: cutUnits(textOf(record.role), 20) || 'subagent',
    prompt: clip(record.prompt, TEAM_PROMPT_MAX),
    status: Object.hasOwn(TEAM_STATUS_TEXT, status) ? (status as TeamStatus) : 'running',
    t: positive(record.t),
    elapsedMs: positive(record.elapsedMs),
    resultSummary: clip(record.resultSummary),
    files: filesOf(record.files),
    error: clip(record.error),
    approvals: approvalsOf(record.approvals),
    note: clip(record.note, 200),
  };
}

/** Makes any list one of members; whatever is no list has none. */
export function membersIn(list: unknown): TeamMember[] {
  return Array.isArray(list) ? list.map(normalizeMember) : [];
}

function filesOf(value: unknown): string[] {
  const paths = Array.isArray(value) ? value.map(safeRelPath).filter(Boolean) : [];
  return [...new Set(paths)].slice(0, FILES_MAX);
}

function approvalsOf(value: unknown): MemberApproval[] {
  const held = recordsIn(value).filter((record) => textOf(record.approvalId));
  return held.slice(0, APPROVALS_MAX).map(({ approvalId, title, status }) => ({
    approvalId: textOf(approvalId),
    title: oneLine(title, 40) || '写操作',
    status: textOf(status),
  }));
}

function positive(value: unknown): number {
  return Math.max(0, numberOf(value)) || 0;
}

/** A text of at most `max` characters; a longer one ends in "…". */
export function clip(value: unknown, max = TEAM_RESULT_MAX): string {
  const text = String(value ?? '')
    .replace(/\r\n?/g, '\n')
    .trim();
  const limit = Math.max(8, max || TEAM_RESULT_MAX);
  return cutPoints(text, limit) === text ? text : cutPoints(text, limit - 1, '…');
}

export function oneLine(value: unknown, max = 80): string {
  return clip(String(value ?? '').replace(/\s+/g, ' '), max || 80);
}

/** A path as it may be shown, with forward slashes; empty for one that leads out of the workspace. */
export function safeRelPath(value: unknown): string {
  const path = String(value ?? '').trim();
  const refused = path.length > PATH_MAX || path.includes('\0') || /^(?:[/\\]|[a-z]:|\.\.)/i.test(path);
  return refused ? '' : path.replaceAll('\\', '/');
}

/** Tells members apart. One that is known by its call alone stays another than the session that the call started. */
export function memberKey({ agentId, callId }: TeamMember): string {
  return agentId || `call:${callId}`;
}

/** The list with what a record says of a member, old or new. Beyond the most that a list holds, newcomers are dropped. */
export function mergeMember(list: unknown, record: unknown): TeamMember[] {
  const members = membersIn(list);
  const member = normalizeMember(record);
  if (!member.agentId && !member.callId) return members;
  const at = members.findIndex((known) => memberKey(known) === memberKey(member));
  if (at >= 0) members[at] = merged(members[at]!, member);
  else if (members.length < TEAM_MAX_MEMBERS) members.push(member);
  return members;
}

/** Records may come late and hold less than those before: no end is taken back, and nothing known is lost. */
function merged(old: TeamMember, next: TeamMember): TeamMember {
  return {
    ...next,
    status: next.status === 'running' ? old.status : next.status,
    name: next.name || old.name,
    prompt: next.prompt || old.prompt,
    resultSummary: next.resultSummary || old.resultSummary,
    files: next.files.length ? next.files : old.files,
    approvals: next.approvals.length ? next.approvals : old.approvals,
    elapsedMs: next.elapsedMs || old.elapsedMs,
    t: old.t || next.t,
  };
}

export function mergeMembers(list: unknown, records: unknown): TeamMember[] {
  return membersIn(records).reduce<TeamMember[]>(mergeMember, membersIn(list));
}

/** The members that a turn's events tell of. */
export function membersFromEvents(events: unknown): TeamMember[] {
  return mergeMembers(
    [],
    recordsIn(events).filter(({ kind }) => kind === 'agent'),
  );
}

/** The members that a stored turn dispatched. Its steps know no outcome, but the turn is over. */
export function membersFromTrace(trace: unknown): TeamMember[] {
  return recordsIn(trace).flatMap((step) => {
    if (step.name !== 'subagent' && step.name !== 'subagent_fork') return [];
    const input = asRecord(step.input);
    return normalizeMember({
      agentId: /started subagent ([a-z0-9][\w-]{3,})/i.exec(textOf(step.result))?.[1],
      callId: step.callId,
      name: textOf(input.description) || input.name,
      role: step.name === 'subagent_fork' ? 'fork' : 'subagent',
      prompt: textOf(input.prompt) || input.task,
      status: step.status === 'error' ? 'failed' : 'done',
      t: step.t,
    });
  });
}

const MAX_DEPTH = 6;

/** Parents before those that they dispatched; members of one generation by the time when they were first seen. */
export function orderMembers(list: unknown): TeamMember[] {
  const members = membersIn(list);
  const byId = new Map<string, TeamMember>();
  for (const member of members) if (member.agentId && !byId.has(member.agentId)) byId.set(member.agentId, member);
  const depth = new Map(members.map((member) => [member, depthOf(member, byId)]));
  return members.toSorted((a, b) => depth.get(a)! - depth.get(b)! || a.t - b.t);
}

function depthOf(member: TeamMember, byId: Map<string, TeamMember>): number {
  const met = new Set<string>();
  let parent = byId.get(member.parentId);
  while (parent && met.size < MAX_DEPTH && !met.has(parent.agentId)) {
    met.add(parent.agentId);
    parent = byId.get(parent.parentId);
  }
  return met.size;
}
