import type { MessageBlock, SessionEvent } from '#contracts/agent-runtime';
import type { Message } from './model/question.ts';
import { shorterOf } from './model/shorter.ts';
import { acceptable } from './model/wording.ts';

/** Stands between results and the next words of the user: some models take them in this order alone. */
const STOPPED = { type: 'text', text: '（到这里停止了）' };

/** What the model is told of a session, put together from its events in a form that endpoints accept. */
export class Conversation {
  messages: Message[];
  /** What was said last was taken back, and the model has said nothing since. */
  withdrawn = false;
  /** The beginning of an answer whose rest has not come yet. */
  #partial = '';

  constructor(begin: Message[] = []) {
    this.messages = begin;
  }

  /** A stopped turn or a damaged file leaves gaps, and the model accepts only calls that have their results. */
  take(event: SessionEvent): void {
    switch (event.type) {
      case 'tool/result': {
        const { callId, message } = event.data;
        if (this.#openCalls().includes(callId)) this.#addResult(callId, message.content, message.isError);
        break;
      }
      case 'assistant/partial':
        this.#partial += event.data.text;
        break;
      case 'assistant/message':
        this.#partial = '';
        this.withdrawn = false;
        this.#closeCalls();
        if (this.messages.length) this.#add('assistant', event.data.message.content);
        break;
      case 'user/message':
      case 'context/message':
        this.#closePartial();
        this.#closeCalls();
        if (this.messages.at(-1)?.content.at(-1)?.type === 'tool_result') this.#add('assistant', [STOPPED]);
        this.#add('user', event.data.content);
        break;
      case 'context/shortened':
        for (let n = 0; n < event.data.times; n++) this.messages = shorterOf(this.messages) ?? this.messages;
        break;
      case 'context/withdrawn':
        this.#partial = '';
        this.withdrawn = true;
        this.messages.at(-1)?.content.pop();
        if (this.messages.at(-1)?.content.length === 0) this.messages.pop();
    }
  }

  /** Whether the user said this last, and the model nothing after it. */
  waitsFor(text: string): boolean {
    this.#closePartial();
    const last = this.messages.at(-1);
    return last?.role === 'user' && last.content.at(-1)?.text === text;
  }

  /** The rest of the answer never came: a stopped one ends there. */
  #closePartial(): void {
    const text = this.#partial;
    this.#partial = '';
    if (!text) return;
    this.#closeCalls();
    this.#add('assistant', [{ type: 'text', text }]);
  }

  #closeCalls(): void {
    for (const callId of this.#openCalls()) {
      this.#addResult(callId, [{ type: 'text', text: '已中断，没有结果' }], true);
    }
  }

  #addResult(callId: string, content: MessageBlock[], isError: boolean): void {
    this.#add('user', [{ type: 'tool_result', tool_use_id: callId, content, is_error: isError }]);
  }

  #openCalls(): string[] {
    const at = this.messages.findLastIndex((message) => message.role === 'assistant');
    const answered = new Set(this.messages.slice(at + 1).flatMap(({ content }) => content.map((b) => b.tool_use_id)));
    const calls = this.messages[at]?.content.filter((block) => block.type === 'tool_use') ?? [];
    return calls.map((call) => String(call.id)).filter((id) => !answered.has(id));
  }

  /** The two sides must alternate, so what one says in a row is one message. */
  #add(role: Message['role'], said: MessageBlock[]): void {
    const content = acceptable(role, said);
    if (content.length === 0) return;
    const last = this.messages.at(-1);
    if (last?.role === role) last.content.push(...content);
    else this.messages.push({ role, content });
  }
}
