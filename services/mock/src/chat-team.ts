import type { TeamControl, TraceStep } from '#contracts/chat';
import type { MessageStatus, PastMember, TurnTeam } from '#contracts/sessions';
import type { TeamMember } from '#contracts/turns';
import { readWorkspaceDir } from '#profile';
import {
  type AgentDispatch,
  agentsFromTrace,
  readRecentSessions,
  sessionsRootOf,
  structureFromSessions,
} from '#runtime';

const WINDOW_MS = 30 * 60_000;
const EARLIER_MS = 5000;

const NO_CHILD_ID = '这次派出的子会话 id 没有落进轨迹（结果被截断或来自旧版本），看不到细节。';
const NO_CHILD_FILE = '子会话的落盘已不在本机（被清理/换了 DSH_HOME），只剩派出记录。';

/** Why a page offers no button to cancel a single member of a team. */
export const TEAM_CANCEL = {
  supported: false,
  reason:
    '当前引擎（headless 一次性进程）没有单独取消子智能体的控制通道，成员详情里不提供取消按钮；要中断请用气泡上的「停止」结束整轮。',
} as const;

export function teamControl(): TeamControl {
  return { cancelSupported: TEAM_CANCEL.supported, cancelReason: TEAM_CANCEL.reason };
}

export interface PastTurn {
  sessionId: string;
  turnId: string;
  /** When the turn started; 0 when unknown. */
  at: number;
  trace: TraceStep[];
  turnStatus: MessageStatus | '';
}

/** Rebuilds the sub-agents of a stored turn from its tool steps and from the agent runtime's own session files. */
export function buildTeam(turn: Partial<PastTurn>): TurnTeam {
  const { sessionId = '', turnId = '', at = 0, trace = [], turnStatus = '' } = turn;
  const dispatches = agentsFromTrace(trace);
  const tree = sessionTree(sessionId, at || Date.now());
  const team = teamOf(tree, dispatches);
  const dispatched = new Set(dispatches.map((dispatch) => dispatch.agentId));
  const agents = [
    ...dispatches.map((dispatch) => memberOf(dispatch, sessionId, team.get(dispatch.agentId))),
    ...[...team.values()].filter((member) => !dispatched.has(member.agentId)),
  ];
  return {
    turnId,
    sessionId,
    agents: agents.map((member) => endedWith(turnStatus, member)),
    control: teamControl(),
    source: tree.length ? 'sessions' : 'trace',
    dispatchCount: dispatches.length,
  };
}

/** Where the agent runtime keeps its sessions. */
export function sessionsRoot(): string {
  return sessionsRootOf();
}

/** All sub-agents below a chat session that were at work about the time of the turn, parents first. */
function sessionTree(sessionId: string, since: number): TeamMember[] {
  const workspace = readWorkspaceDir();
  const sessions = readRecentSessions({
    sessionsRoot: sessionsRoot(),
    cwd: workspace,
    sinceMs: since,
    windowMs: WINDOW_MS,
  });
  const recent = sessions.filter(({ createdAt }) => !createdAt || createdAt >= since - EARLIER_MS);
  return structureFromSessions({ sessions: recent, rootSessionId: sessionId, workspace });
}

/** The part of the tree that this turn dispatched, directly or through its sub-agents. */
function teamOf(tree: TeamMember[], dispatches: AgentDispatch[]): Map<string, TeamMember> {
  const own = new Set(dispatches.map((dispatch) => dispatch.agentId));
  const team = new Map<string, TeamMember>();
  for (const member of tree) {
    if (own.has(member.agentId) || team.has(member.parentId)) team.set(member.agentId, member);
  }
  return team;
}

function memberOf(dispatch: AgentDispatch, sessionId: string, found: TeamMember | undefined): PastMember {
  const { agentId, callId, name, role, prompt, t } = dispatch;
  if (found) return { ...found, callId, prompt, name: found.name || name };
  return {
    agentId,
    parentId: sessionId,
    callId,
    name,
    role,
    prompt,
    status: 'done',
    t,
    elapsedMs: 0,
    resultSummary: '',
    files: [],
    error: '',
    depth: 1,
    approvals: [],
    note: agentId ? NO_CHILD_FILE : NO_CHILD_ID,
  };
}

/** A sub-agent that was cut off with its turn never wrote its own end. */
function endedWith(turnStatus: PastTurn['turnStatus'], member: PastMember): PastMember {
  const cutOff = member.status === 'running' && (turnStatus === 'cancelled' || turnStatus === 'failed');
  return cutOff ? { ...member, status: turnStatus } : member;
}
