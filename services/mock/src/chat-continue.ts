import { asRecord, isAbsent } from '#common';
import type { Unchecked } from '#contracts/call';
import type { TurnRequest } from '#contracts/chat';
import { CONTINUE_PATHS_MAX, CONTINUE_TEXT, cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import type { FieldFault } from './chat/turn/field-fault.ts';

/** `stop`: go on with a turn that the user stopped. `retry`: take a failed turn up again. Empty: an ordinary turn. */
export type ContinueMode = 'stop' | 'retry' | '';

export interface ContinueContext {
  mode: ContinueMode;
  /** What the earlier turn had answered. */
  from: string;
  /** What it had written. */
  paths: string[];
  truncated: boolean;
  /** Paths that were refused or too many. */
  dropped: number;
  /** An ordinary turn came with a context, which plays no part. */
  ignored: boolean;
}

const NOTHING: ContinueContext = { mode: '', from: '', paths: [], truncated: false, dropped: 0, ignored: false };

/** Checks the fields of a turn request that carry an earlier turn on. */
export function normalizeContinue(body: unknown): ContinueContext | FieldFault {
  const { continueTurn, resume, continueFrom, continuePaths }: Unchecked<TurnRequest> = asRecord(body);
  if (!isFlag(continueTurn)) return { error: 'bad_continue_turn', message: 'continueTurn 只接受 true / false' };
  if (!isFlag(resume)) return { error: 'bad_resume', message: 'resume 只接受 true / false' };
  if (continueTurn && resume) {
    return { error: 'bad_continue_conflict', message: 'continueTurn 与 resume 不能同时为 true' };
  }
  if (typeof (continueFrom ?? '') !== 'string') {
    return { error: 'bad_continue_from', message: 'continueFrom 必须是字符串' };
  }
  const listed = continuePaths ?? [];
  if (!Array.isArray(listed) || listed.some((entry) => typeof entry !== 'string')) {
    return { error: 'bad_continue_paths', message: 'continuePaths 必须是字符串数组' };
  }

  const from = clipContinueFrom(continueFrom);
  const { paths, dropped, truncated } = sanitizePaths(listed);
  const something = from.trim() !== '' || paths.length > 0;
  const mode = continueTurn ? 'stop' : resume ? 'retry' : '';
  if (!mode) return { ...NOTHING, ignored: something };
  if (!something) {
    return { error: 'nothing_to_continue', message: '没有可续跑的上下文：continueFrom 与 continuePaths 都为空' };
  }
  return { mode, from, paths, truncated: truncated || from !== (continueFrom ?? ''), dropped, ignored: false };
}

function isFlag(value: unknown): boolean {
  return isAbsent(value) || typeof value === 'boolean';
}

/** The usable paths, each once, and the number of those that were refused or too many. */
export function sanitizePaths(list: unknown): { paths: string[]; dropped: number; truncated: boolean } {
  const entries = Array.isArray(list) ? list : [];
  const usable = entries.flatMap((entry) => cleanContinuePaths([entry]));
  const distinct = [...new Set(usable)];
  const surplus = Math.max(0, distinct.length - CONTINUE_PATHS_MAX);
  return {
    paths: distinct.slice(0, CONTINUE_PATHS_MAX),
    dropped: entries.length - usable.length + surplus,
    truncated: surplus > 0,
  };
}

export function isContinueMode(mode: string): mode is keyof typeof CONTINUE_TEXT {
  return mode === 'stop' || mode === 'retry';
}

/** What is stored and shown as the user's message of such a turn. */
export function userTextForContinue(mode: ContinueMode): string {
  return isContinueMode(mode) ? CONTINUE_TEXT[mode] : '';
}

const CONTINUE_STOP_HEAD = '上一轮被用户停止。已完成/已产出的内容（节选）：';
const CONTINUE_STOP_FILES = '已写入的文件：';
const CONTINUE_STOP_TAIL = '请接着上文继续，不要重复已完成的步骤；如果已经完成，直接给结论。';
const CONTINUE_RETRY_HEAD = '上一轮执行失败。已完成步骤/已写入文件：';
const CONTINUE_RETRY_TAIL = '请从失败处继续，不要重复已完成的部分；仍失败要说明卡在哪。';

/** Puts before the prompt what the earlier turn had done: each run of the agent starts without knowing it. */
export function buildContinueAskMessage(
  message: string,
  { mode, from, paths }: Pick<ContinueContext, 'mode' | 'from' | 'paths'>,
): string {
  const retry = mode === 'retry';
  const block = [
    retry ? CONTINUE_RETRY_HEAD : CONTINUE_STOP_HEAD,
    from.trim() || '（没有记录到已产出的正文）',
    ...(retry ? [] : [CONTINUE_STOP_FILES]),
    ...(paths.length ? paths.map((path) => `- ${path}`) : ['（没有记录到已写入的文件）']),
    '',
    retry ? CONTINUE_RETRY_TAIL : CONTINUE_STOP_TAIL,
  ].join('\n');
  return message.trim() ? `${block}\n\n${message}` : block;
}
