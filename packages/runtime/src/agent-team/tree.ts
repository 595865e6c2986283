/*
 * Turns a flat list of session summaries into the team below one root session, and answers simple
 * questions about such a team. The walk goes depth first from the root, turning each session it
 * reaches into a member with workspace-relative paths. Limits on depth, members, files and
 * approvals keep the result small however much the sessions hold.
 */
import path from 'node:path';
import { isInside } from '#common';
import type { AgentStatus, TeamMember } from '#contracts/turns';
import type { ChildSessionSummary } from './sessions.ts';
import { oneLine } from './text.ts';

/**
 * teamCounts builds its keys from this list, and its cast keeps the type checker from noticing a
 * status left out here.
 */
export const AGENT_STATUSES: readonly AgentStatus[] = ['running', 'done', 'failed', 'cancelled'];
export const AGENT_FILES_MAX = 20;
export const AGENT_MAX_MEMBERS = 50;
/** One level more than the settings allow. */
export const AGENT_MAX_DEPTH = 6;
const APPROVALS_MAX = 10;

/** The sub-agents below a session: every member follows its parent, and siblings follow in the order of their creation. */
export function structureFromSessions({
  sessions,
  rootSessionId,
  workspace,
}: {
  sessions: ChildSessionSummary[];
  rootSessionId: string;
  workspace: string;
}): TeamMember[] {
  const children = Map.groupBy(
    sessions.filter((session) => session.id && session.parentId),
    (session) => session.parentId,
  );
  // Doubles as the record of sessions already placed; a Map keeps insertion order, which gives the
  // order of the result.
  const members = new Map<string, TeamMember>();
  const placeBelow = (parentId: string, level: number) => {
    if (level > AGENT_MAX_DEPTH) return;
    for (const session of (children.get(parentId) ?? []).toSorted((a, b) => a.createdAt - b.createdAt)) {
      // Parent links come from files and may form a loop, so an id is placed once and the root
      // never becomes its own member.
      const known = session.id === rootSessionId || members.has(session.id);
      // The limit spans the whole tree, so descendants of an early sibling can use up the places
      // of later ones.
      if (known || members.size >= AGENT_MAX_MEMBERS) continue;
      // Entered before descending, so that a parent precedes its children and a loop back to it is
      // recognized.
      members.set(session.id, memberOf(session, level, workspace));
      placeBelow(session.id, level + 1);
    }
  };
  placeBelow(rootSessionId, 1);
  return [...members.values()];
}

function memberOf(session: ChildSessionSummary, level: number, workspace: string): TeamMember {
  // Made relative before duplicates are removed, so a.txt and /work/a.txt count as one file in
  // /work.
  const files = session.files.map((file) => relPathInside(workspace, file)).filter(Boolean);
  return {
    agentId: session.id,
    parentId: session.parentId,
    name: oneLine(session.label, 80) || oneLine(session.resultSummary.split('\n')[0], 60) || '子智能体',
    role: session.provider === 'fork' ? 'fork' : 'subagent',
    status: session.status,
    t: session.startedAt,
    elapsedMs: Math.max(0, session.lastTime - session.startedAt),
    resultSummary: session.resultSummary,
    files: [...new Set(files)].slice(0, AGENT_FILES_MAX),
    error: session.error,
    depth: session.depth || level,
    approvals: session.approvals.slice(0, APPROVALS_MAX),
  };
}

/** A path as the pages may see it: relative to the workspace; empty for one that lies elsewhere. */
export function relPathInside(workspace: string, file: string): string {
  const folder = workspace.trim();
  const target = file.trim();
  if (!folder || !target) return '';
  // Resolved first, so ../x is judged by where it leads; an absolute target ignores the folder.
  const absolute = path.resolve(folder, target);
  return isInside(folder, absolute) ? path.relative(path.resolve(folder), absolute).replaceAll(path.sep, '/') : '';
}

export function hasRunningAgents(members: Pick<TeamMember, 'status'>[]): boolean {
  return members.some((member) => member.status === 'running');
}

/**
 * A status nobody has still gets a 0, and a file named by two members counts once.
 */
export function teamCounts(members: Pick<TeamMember, 'status' | 'files'>[]) {
  const of = (status: AgentStatus) => members.filter((member) => member.status === status).length;
  return {
    total: members.length,
    ...(Object.fromEntries(AGENT_STATUSES.map((status) => [status, of(status)])) as Record<AgentStatus, number>),
    files: new Set(members.flatMap((member) => member.files)).size,
  };
}
