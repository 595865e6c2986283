import type { TraceStep } from '#contracts/chat';
import type { ReplayMessage } from '#contracts/sessions';
import { clockTime } from '#kit';
import { stepsFromSnapshot, type TimelineStep } from '../messages/index.ts';

export const TRACE_MAX_ROUNDS = 40;
export const TRACE_MAX_STEPS = 200;

/** One answer of a session, with the steps that led to it. */
export interface TraceRound {
  /** The how-manieth answer of the session, from 1. */
  round: number;
  turnId: string;
  /** 0 when nobody wrote it down. */
  at: number;
  trace: TraceStep[];
  plan: boolean;
  status: string;
  text: string;
}

/** The newest answers of a session. */
export function roundsOf(messages: ReplayMessage[]): TraceRound[] {
  return messages
    .filter((message) => message?.role === 'assistant')
    .map(({ turnId, at, trace, plan, status, text }, index) => ({
      round: index + 1,
      turnId: turnId ?? '',
      at: at ?? 0,
      trace: Array.isArray(trace) ? trace.slice(0, TRACE_MAX_STEPS) : [],
      plan: plan === true,
      status: status ?? '',
      text,
    }))
    .slice(-TRACE_MAX_ROUNDS);
}

export function stepsOfTrace(trace: TraceStep[]): TimelineStep[] {
  return stepsFromSnapshot(trace);
}

/** Why a round has no steps; empty when it has some. */
export function emptyReasonOf({ trace, plan, status, turnId }: TraceRound): string {
  if (trace.length) return '';
  if (plan) return '这一轮是计划轮（只出方案、不调用工具），所以没有执行轨迹。';
  if (status === 'failed' || status === 'cancelled') {
    return '这一轮没有走到工具步骤就结束了（失败/停止），服务端没有可回放的步骤。';
  }
  if (!turnId) return '这条助手消息来自更早的会话记录（没有落库轮次 id），没有执行轨迹。';
  return '这一轮没有调用工具（或属于轨迹记录上线之前的旧会话），因此没有步骤可看。';
}

export function noTraceText(): string {
  return '这个会话还没有助手消息——先发一条消息，跑完之后这里就有执行轨迹了。';
}

export function roundLabelOf({ round, trace }: TraceRound): string {
  return `第 ${round} 轮 · ${trace.length ? `${trace.length} 步` : '无轨迹'}`;
}

export function roundTimeText(at: number): string {
  return at ? clockTime(at) : '';
}
