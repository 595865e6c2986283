import { describeError } from '#common';
import type { AgentEvent, AgentStatus, TeamMember } from '#contracts/turns';
import { type AgentDispatch, childIdFromResult, dispatchOf, SUBAGENT_TOOLS } from './dispatches.ts';
import { readRecentSessions } from './sessions.ts';
import { clipText, oneLine } from './text.ts';
import { AGENT_FILES_MAX, structureFromSessions } from './tree.ts';

/** The sub-agents of one run of the agent runtime, which itself reports no more of them than the calls that start them. */
export interface LiveTeam {
  toolCalled(callId: string, tool: string, input: unknown): void;
  toolAnswered(callId: string, result: string): void;
  /** Tells how every sub-agent ended. Those still open count as `unfinished`, when one is given. */
  settleAgents(unfinished?: AgentStatus): void;
}

export interface TeamContext {
  emit(event: AgentEvent): void;
  /** The session of the turn, once it has one. */
  sessionId(): string;
  turnStartedAt: number;
  sessionsRoot: string;
  workspace: string;
}

/** A run's sub-agents write their files while it goes on; the clocks of both may differ a little. */
const WRITTEN_WITHIN_MS = 20_000;
const CREATED_WITHIN_MS = 5000;

export function liveTeam({ emit, sessionId, turnStartedAt, sessionsRoot, workspace }: TeamContext): LiveTeam {
  const startedAt = Date.now();
  const dispatches = new Map<string, AgentDispatch>();
  const sinceTurnStart = () => Date.now() - turnStartedAt;

  const emitAgent = (member: Omit<AgentEvent, 'kind'>) =>
    emit({
      kind: 'agent',
      agentId: member.agentId,
      parentId: member.parentId,
      name: oneLine(member.name, 80),
      role: member.role,
      prompt: clipText(member.prompt),
      status: member.status,
      t: Math.max(0, member.t),
      elapsedMs: member.elapsedMs,
      resultSummary: clipText(member.resultSummary),
      files: member.files.slice(0, AGENT_FILES_MAX),
    });

  const asDispatched = (dispatch: AgentDispatch): Omit<AgentEvent, 'kind'> => ({
    ...dispatch,
    parentId: sessionId(),
    status: 'running',
    elapsedMs: sinceTurnStart() - dispatch.t,
    resultSummary: '',
    files: [],
  });

  const readTeam = (): TeamMember[] => {
    try {
      const found = readRecentSessions({
        sessionsRoot,
        cwd: workspace,
        sinceMs: startedAt,
        windowMs: WRITTEN_WITHIN_MS,
      });
      const sessions = found.filter(({ createdAt }) => !createdAt || createdAt >= startedAt - CREATED_WITHIN_MS);
      return structureFromSessions({ sessions, rootSessionId: sessionId(), workspace });
    } catch (error) {
      console.warn('[davudov] 子智能体结果读取失败:', describeError(error)); // the answer doesn't depend on it
      return [];
    }
  };

  return {
    toolCalled(callId, tool, input) {
      if (SUBAGENT_TOOLS.includes(tool)) dispatches.set(callId, dispatchOf(tool, callId, input, sinceTurnStart()));
    },
    toolAnswered(callId, result) {
      const dispatch = dispatches.get(callId);
      if (!dispatch) return;
      dispatch.agentId = childIdFromResult(result);
      if (dispatch.agentId) emitAgent(asDispatched(dispatch));
      else dispatches.delete(callId);
    },
    settleAgents(unfinished) {
      const dispatched = [...dispatches.values()].filter(({ agentId }) => agentId);
      if (dispatched.length === 0) return;
      const team = readTeam();
      const own = new Set(dispatched.map(({ agentId }) => agentId));
      const settle = (member: Omit<AgentEvent, 'kind'>) =>
        emitAgent({ ...member, status: member.status === 'running' && unfinished ? unfinished : member.status });
      for (const dispatch of dispatched) {
        const member = team.find(({ agentId }) => agentId === dispatch.agentId) ?? asDispatched(dispatch);
        settle({ ...member, prompt: dispatch.prompt, t: dispatch.t });
      }
      for (const member of team) {
        // the team also holds what an earlier turn of this session started
        if (own.has(member.agentId) || !own.has(member.parentId)) continue;
        own.add(member.agentId);
        settle({ ...member, prompt: '', t: member.t - turnStartedAt });
      }
    },
  };
}
