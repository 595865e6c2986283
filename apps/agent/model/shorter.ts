import { cutPoints, isRecord } from '#common/text';
import type { MessageBlock } from '#contracts/agent-runtime';
import type { Message } from './question.ts';

/** What stays of a long text. */
const BEGINNING = 1000;
const MARK = '\n…（太长，后面的已省略；需要时重新获取）';

/**
 * A conversation that outgrew the model, about half as long: of what tools gave and the model wrote, long texts keep
 * their beginning alone, the oldest first. Where that is not enough, the older half of the conversation goes. Null when
 * nothing can be left out. The same conversation always becomes the same shorter one.
 */
export function shorterOf(messages: Message[]): Message[] | null {
  const whole = messages.reduce((sum, message) => sum + sizeOf(message), 0);
  let left = whole;
  const shorter = messages.map((message) => {
    if (left <= whole / 2) return message;
    const short = shortened(message);
    left -= sizeOf(message) - sizeOf(short);
    return short;
  });
  return left < whole ? shorter : newerHalf(messages);
}

function sizeOf(message: Message): number {
  return JSON.stringify(message).length;
}

function shortened({ role, content }: Message): Message {
  return {
    role,
    content: content.map((block) => {
      const said = role === 'user' && block.type === 'text';
      return said || block.type === 'thinking' ? block : (shorten(block) as typeof block);
    }),
  };
}

function shorten(value: unknown): unknown {
  if (typeof value === 'string') return value.length > 2 * BEGINNING ? cutPoints(value, BEGINNING, MARK) : value;
  if (Array.isArray(value)) return value.map(shorten);
  return isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, shorten(inner)]))
    : value;
}

/**
 * It begins with what the user said: results without their calls are refused. Of several messages without an answer
 * between them the last one may be all that is left.
 */
function newerHalf(messages: Message[]): Message[] | null {
  const middle = Math.max(1, messages.length / 2);
  const start = messages.findIndex((message, index) => index >= middle && wordsOf(message).length > 0);
  if (start > 0) return [{ role: 'user', content: [GAP, ...wordsOf(messages[start]!)] }, ...messages.slice(start + 1)];
  const last = wordsOf(messages.at(-1)!);
  return last.length > 1 ? [{ role: 'user', content: [GAP, last.at(-1)!] }] : null;
}

const GAP = { type: 'text', text: '（更早的对话太长，已省略）' };

function wordsOf({ role, content }: Message): MessageBlock[] {
  return role === 'user' ? content.filter(({ type, text }) => type === 'text' && text !== GAP.text) : [];
}
