import { recordsIn } from '#common/text';
import type { MessageBlock } from '#contracts/agent-runtime';
import type { Message } from './question.ts';

// Model endpoints refuse a whole conversation for one block that they don't like, and so every later turn of it.

/** What somebody said without the blocks that are refused: texts without a word, and thoughts that led to nothing. */
export function acceptable(role: Message['role'], content: MessageBlock[]): MessageBlock[] {
  const said = content.filter(hasWords).map((block) => {
    return block.type === 'tool_result' ? { ...block, content: recordsIn(block.content).filter(hasWords) } : block;
  });
  const end = role === 'assistant' ? said.findLastIndex(({ type }) => !type.endsWith('thinking')) + 1 : said.length;
  return said.slice(0, end);
}

function hasWords({ type, text }: Partial<MessageBlock>): boolean {
  return type !== 'text' || Boolean(text?.trim());
}

/** The conversation for a question without tools: calls and their results are accepted only where there are tools. */
export function withoutCalls(messages: Message[]): Message[] {
  const told = (block: MessageBlock): MessageBlock => {
    if (block.type === 'tool_use') return text(`（调用了 ${block.name}：${JSON.stringify(block.input)}）`);
    if (block.type !== 'tool_result') return block;
    const results = recordsIn(block.content).map((part) => part.text);
    return text(`（结果：${results.join('\n')}）`);
  };
  return messages.map(({ role, content }) => ({ role, content: content.map(told) }));
}

/** The conversation for a model that answers without thinking. */
export function withoutThoughts(messages: Message[]): Message[] {
  return messages.map(({ role, content }) => ({
    role,
    content: content.filter(({ type }) => !type.endsWith('thinking')),
  }));
}

/** Whoever translates a question passes a list on as its JSON text, with every quote and line break escaped. */
export function withPlainResults(messages: Message[]): Message[] {
  const plain = (block: MessageBlock): MessageBlock => {
    const parts = recordsIn(block.content);
    const isText = block.type === 'tool_result' && parts.every(({ type }) => type === 'text');
    return isText ? { ...block, content: parts.map((part) => part.text).join('\n') } : block;
  };
  return messages.map(({ role, content }) => ({ role, content: content.map(plain) }));
}

function text(words: string): MessageBlock {
  return { type: 'text', text: words };
}
