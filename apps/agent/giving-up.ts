import type { Reply, ToolCall } from './model/reply.ts';
import type { Session } from './session.ts';

/** The model leads the turn nowhere. The message is for the user. */
export class GaveUp extends Error {}

/** So often in a row an unfinished answer is taken up again. Some models never find an end. */
const MOST_BREAKS = 5;
/** So often in a row the same call may have the same result. */
const MOST_REPEATS = 20;

/** Has the model go on with an answer that broke off for the given time in a row, unless that is hopeless. */
export function takeUp(session: Session, reply: Reply, breaks: number): void {
  if (reply.fault || reply.content.some(({ text }) => text?.trim())) {
    if (breaks > MOST_BREAKS) throw reply.fault ?? new GaveUp('模型的回答总是写不完，请把问题拆小一些再问');
    session.tell('回答在这里断开了，请从断开处接着写，不要重复。');
  } else {
    // no success, as it would be with a text that says so
    if (breaks > 1) throw new Error('模型一直没有写出回答，请把问题拆小一些，或换一个模型');
    session.tell('到这里还没有写出回答，也没有调用工具。请少想一些，直接回答。');
  }
}

/** Notices a turn that goes in circles. Nobody watches a scheduled one. */
export function countRepeats(): (call: ToolCall, result: string) => void {
  let last = '';
  let times = 0;
  return ({ name, input }, result) => {
    // no two sub-agents are alike, and yet nobody needs the same one twenty times
    const now = JSON.stringify([name, input, name.startsWith('subagent') || result]);
    times = now === last ? times + 1 : 1;
    last = now;
    if (times < MOST_REPEATS) return;
    throw new GaveUp(`模型连续 ${times} 次做了同样的操作，结果每次都一样。请换个说法，或补充信息再试`);
  };
}
