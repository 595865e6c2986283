import path from 'node:path';
import { describeError, replaceFile } from '#common';
import { VERDICT_PREFIX } from '#contracts/goal-verdict';
import type { GuardKind, TurnSuccess } from '#contracts/turns';
import { readWorkspaceDir } from '#profile';
import {
  compressPrompt,
  countChars,
  DEFAULT_MODE,
  MODES,
  type ModeId,
  overBudget,
  resolveMode,
  truncateToBudget,
} from '../modes.ts';
import { runAttempts } from './attempts.ts';
import type { TurnOptions } from './options.ts';
import type { Turn } from './queue.ts';

/** Where answers that were too long for their reply mode are saved, in the workspace. */
export const DETAIL_FOLDER = '详细回答';

export interface GuardContext
  extends Pick<TurnOptions, 'mode' | 'appId' | 'permission' | 'dataKey' | 'fileAccess' | 'jobId' | 'onEvent'> {
  /** The turn that gave the answer; the model shortens it within the same one. */
  turn: Turn;
}

/**
 * Holds an answer to the length of its reply mode: the model shortens it, or else it is cut and the whole of it is
 * saved in the workspace, so that the user can read on without asking again.
 */
export async function applyModeGuard(result: TurnSuccess, context: GuardContext): Promise<TurnSuccess> {
  const mode = resolveMode(context.mode) ?? DEFAULT_MODE;
  const { text, verdict } = setVerdictAside(result.answer);
  const { over, chars } = overBudget(text, mode);
  if (!over || !MODES[mode].compress) return result;

  const shortened = setVerdictAside(await askForLess(mode, result.sessionId, context)).text;
  const fits = shortened !== '' && !overBudget(shortened, mode).over;
  const guard: GuardKind = fits ? 'compressed' : 'truncated';
  const kept = fits ? shortened : truncateToBudget(shortened || text, mode);
  const detailPath = fits ? '' : saveDetail(result.answer, result.sessionId);
  if (detailPath) context.onEvent?.({ kind: 'detail_saved', path: detailPath, chars: countChars(result.answer) });

  const answer = verdict ? `${kept}\n${verdict}` : kept;
  if (answer !== result.answer) context.onEvent?.({ kind: 'text_replace', text: answer, mode, guard, detailPath });
  return { ...result, answer, modeGuard: guard, charsBefore: chars, detailPath };
}

/** Has the model shorten its last answer; gives an empty text when that failed. */
async function askForLess(mode: ModeId, sessionId: string, context: GuardContext): Promise<string> {
  const { turn, appId, permission, dataKey, fileAccess, jobId } = context;
  const request = { message: compressPrompt(mode), mode, sessionId, withTools: false };
  // nobody hears of this run: the page would add its text to the answer that it replaces
  const shorter = await runAttempts(turn, { ...request, appId, permission, dataKey, fileAccess, jobId });
  return shorter.ok && shorter.code === 0 && shorter.sessionId === sessionId ? shorter.answer : '';
}

/** Takes off the closing line in which a goal's round says whether the goal is reached: a program reads it. */
function setVerdictAside(answer: string): { text: string; verdict: string } {
  const text = answer.trim();
  const at = text.lastIndexOf(VERDICT_PREFIX);
  const closes = at >= 0 && /^\s*\{[^\n]*\}$/.test(text.slice(at + VERDICT_PREFIX.length));
  return closes ? { text: text.slice(0, at).trim(), verdict: text.slice(at) } : { text, verdict: '' };
}

/** Saves a full answer in the workspace and gives its path there; empty when there was nothing to save or it failed. */
export function saveDetail(text: string, sessionId: string): string {
  const full = text.trim();
  if (!full) return '';
  const stamp = new Date().toISOString().replace(/[:.]/g, '-').slice(0, 19);
  const name = `${stamp}-${sessionId.slice(-6) || 'new'}.md`;
  try {
    replaceFile(path.join(readWorkspaceDir(), DETAIL_FOLDER, name), `${full}\n`);
    return `${DETAIL_FOLDER}/${name}`;
  } catch (error) {
    console.warn('[davudov] 完整回答没有存下来:', describeError(error));
    return '';
  }
}
