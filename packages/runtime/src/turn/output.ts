import { stripVTControlCharacters } from 'node:util';
import { parseRecord, splitLines, textOf } from '#common';
import type { AgentLine } from '#contracts/agent-runtime';
import type { Unchecked } from '#contracts/call';
import type { TurnEvent } from '#contracts/turns';
import type { LiveTeam } from '../agent-team/live.ts';
import { boundedToolResult, boundToolInput } from './bounds.ts';

/** What one run of the agent runtime has said so far. */
export interface RunOutput {
  /** Takes a piece of the run's standard output. */
  write(chunk: Uint8Array): void;
  answer(): string;
  /** Until when an open tool call may take, given the limits of the tools; 0 when none is open. */
  busyUntil(limits: Map<string, number>): number;
  /** Gives open tool calls their whole time again. */
  countAnew(): void;
}

interface ToolCall {
  name: string;
  at: number;
  open: boolean;
}

/** Turns the agent runtime's output, one JSON object a line, into events. Anything else in it is skipped. */
export function readOutput(emit: (event: TurnEvent) => void, team: LiveTeam): RunOutput {
  let answer = '';
  const calls = new Map<string, ToolCall>();

  const take = (line: Unchecked<AgentLine>) => {
    const callId = textOf(line.callId);
    switch (line.type as AgentLine['type']) {
      case 'session': {
        const sessionId = textOf(line.sessionId);
        if (sessionId) emit({ kind: 'session', sessionId });
        break;
      }
      case 'thinking':
        emit({ kind: 'thinking' });
        break;
      case 'tool_call': {
        // a tool of a mounted server is known by its own name
        const name = textOf(line.tool).replace(/^mcp__[^_]+__/, '');
        calls.set(callId, { name, at: Date.now(), open: true });
        team.toolCalled(callId, name, line.input);
        emit({ kind: 'tool', name, callId, input: boundToolInput(line.input) });
        break;
      }
      case 'tool_result': {
        const call = calls.get(callId);
        if (call) call.open = false;
        const { result, truncated } = boundedToolResult(line.result);
        team.toolAnswered(callId, result);
        const status = line.status === 'error' ? 'error' : 'completed';
        emit({ kind: 'tool_result', name: call?.name ?? '', callId, status, result, resultTruncated: truncated });
        break;
      }
      case 'text': {
        const text = typeof line.text === 'string' ? line.text : '';
        answer += text;
        emit({ kind: 'text', text });
        break;
      }
      case 'final':
        if (typeof line.text === 'string') answer ||= line.text;
        break;
      case 'status':
        if (line.phase === 'turn_end') emit({ kind: 'turn_end' });
        break;
    }
  };

  const lines = splitLines((line) => {
    const record = parseRecord(line);
    if (record) take(record);
  });
  return {
    write: lines.write,
    answer: () => answer,
    busyUntil: (limits) =>
      Math.max(
        0,
        ...[...calls.values()].filter(({ open }) => open).map(({ name, at }) => at + (limits.get(name) ?? 0)),
      ),
    countAnew() {
      for (const call of calls.values()) call.at = Date.now();
    },
  };
}

/** The answer in what the agent runtime writes without `--json`: plain text, and its reasoning after that. */
export function extractAnswer(output: string): string {
  const [answer = ''] = stripVTControlCharacters(output).replaceAll('\r', '').split('dsh: reasoning:');
  return answer.trim();
}
