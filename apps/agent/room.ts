import { cutPoints, isRecord } from '#common/text';
import type { Message } from './model.ts';

/** What stays of a long text. */
const BEGINNING = 1000;
const MARK = '\n…（太长，后面的已省略；需要时重新获取）';

/**
 * Makes a conversation that outgrew the model about half as long: of what tools gave and the model wrote, long texts
 * keep their beginning alone, the oldest first. Where that is not enough, the older half of the conversation goes.
 * False when nothing can be left out. The same conversation always becomes the same shorter one.
 */
export function makeRoom(messages: Message[]): boolean {
  const sizes = messages.map(sizeOf);
  const whole = sizes.reduce((sum, size) => sum + size, 0);
  let left = whole;
  for (const [index, message] of messages.entries()) {
    if (left <= whole / 2) return true;
    message.content = message.content.map((block) => {
      const said = message.role === 'user' && block.type === 'text';
      return said || block.type === 'thinking' ? block : (shorten(block) as typeof block);
    });
    left -= sizes[index]! - sizeOf(message);
  }
  return left < whole || dropOlderHalf(messages);
}

function sizeOf(message: Message): number {
  return JSON.stringify(message).length;
}

function shorten(value: unknown): unknown {
  if (typeof value === 'string') return value.length > 2 * BEGINNING ? cutPoints(value, BEGINNING, MARK) : value;
  if (Array.isArray(value)) return value.map(shorten);
  return isRecord(value)
    ? Object.fromEntries(Object.entries(value).map(([name, inner]) => [name, shorten(inner)]))
    : value;
}

/** The rest must begin with a question: results without their calls are refused. */
function dropOlderHalf(messages: Message[]): boolean {
  const isQuestion = ({ role, content }: Message) => role === 'user' && content.every(({ type }) => type === 'text');
  const start = messages.findIndex((message, index) => index >= messages.length / 2 && isQuestion(message));
  if (start < 0) return false;
  messages.splice(0, start);
  messages[0]!.content.unshift({ type: 'text', text: '（更早的对话太长，已省略）' });
  return true;
}
