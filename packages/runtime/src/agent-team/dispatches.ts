import { asRecord, isRecord, parseJson, recordsIn, textOf } from '#common';
import type { AgentRole, ApprovalReference, TurnEvent } from '#contracts/turns';
import { clipText, oneLine } from './text.ts';

/** The agent runtime's tools that hand work to a sub-agent. */
export const SUBAGENT_TOOLS: readonly string[] = ['subagent', 'subagent_fork'];

/** One piece of work handed to a sub-agent, as the turn's tool calls tell it. */
export interface AgentDispatch {
  callId: string;
  tool: string;
  role: AgentRole;
  name: string;
  prompt: string;
  /** The sub-agent's session; empty until the call's result names it. */
  agentId: string;
  /** Milliseconds since the turn started. */
  t: number;
}

export function roleOfTool(tool: string): AgentRole {
  return tool === 'subagent_fork' ? 'fork' : 'subagent';
}

export function dispatchOf(tool: string, callId: string, input: unknown, t: number): AgentDispatch {
  const given = asRecord(input);
  return {
    callId,
    tool,
    role: roleOfTool(tool),
    name: oneLine(given.description || given.name, 80),
    prompt: clipText(given.prompt || given.task),
    agentId: '',
    t,
  };
}

export function childIdFromResult(result: unknown): string {
  const text = typeof result === 'string' ? result : (JSON.stringify(result) ?? '');
  return /started subagent ([A-Za-z0-9][A-Za-z0-9_-]{3,})/.exec(text)?.[1] ?? '';
}

/** The dispatches among a turn's events. */
export function agentsFromEvents(events: TurnEvent[]): AgentDispatch[] {
  const dispatches = new Map<string, AgentDispatch>();
  for (const event of events) {
    if (event.kind === 'tool' && SUBAGENT_TOOLS.includes(event.name)) {
      dispatches.set(event.callId || `t${dispatches.size}`, dispatchOf(event.name, event.callId, event.input, 0));
    } else if (event.kind === 'tool_result') {
      const dispatch = dispatches.get(event.callId);
      if (dispatch) dispatch.agentId = childIdFromResult(event.result);
    }
  }
  return [...dispatches.values()];
}

/** The dispatches among the stored steps of a turn. */
export function agentsFromTrace(trace: unknown): AgentDispatch[] {
  return recordsIn(trace)
    .filter((step) => SUBAGENT_TOOLS.includes(String(step.name)))
    .map((step) => ({
      ...dispatchOf(String(step.name), textOf(step.callId), step.input, Number(step.t) || 0),
      agentId: childIdFromResult(step.result),
    }));
}

/** The held write that a tool's result speaks of, in JSON or in words; null when it speaks of none. */
export function approvalFromText(result: string): ApprovalReference | null {
  const text = result.trim();
  if (/^\{[\s\S]*\}$|^\[[\s\S]*\]$/.test(text)) {
    const held = findHeldWrite(parseJson(text), 4);
    if (!held) return null;
    const capability = asRecord(held.capability);
    const title = capability.title || capability.id || held.capabilityId || '写操作';
    return { approvalId: String(held.approvalId), title: oneLine(title, 40), status: '' };
  }
  const approvalId = /需要审批|进入审批/.test(text) && /\bap_[A-Za-z0-9]{4,}\b/.exec(text)?.[0];
  return approvalId ? { approvalId, title: '写操作', status: '' } : null;
}

function findHeldWrite(node: unknown, levels: number): Record<string, unknown> | null {
  if (isRecord(node) && node.requiresApproval === true && node.approvalId) return node;
  if (node === null || typeof node !== 'object' || levels === 0) return null;
  for (const inner of Object.values(node)) {
    const found = findHeldWrite(inner, levels - 1);
    if (found) return found;
  }
  return null;
}
