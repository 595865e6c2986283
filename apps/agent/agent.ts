import { cutPoints, describeError } from '#common/text';
import { classifyError } from '#contracts/agent-failures';
import { askModel, type Endpoint, type Reply, type ReplyListener, showLife, type ToolCall } from './model.ts';
import type { Session } from './session.ts';
import type { Tool } from './tools/tool.ts';

export interface Agent {
  session: Session;
  endpoint: Endpoint;
  system: string;
  tools: Tool[];
  listener: AgentListener;
  /** Asked when the model has nothing more to say: what it should hear next, or null when the work is done. */
  next(): string | null | Promise<string | null>;
}

/** Told what an agent does while it works. */
export interface AgentListener extends ReplyListener {
  /** The text that comes next does not continue the last one. */
  paragraph(): void;
  call(call: ToolCall): void;
  result(call: ToolCall, text: string, failed: boolean): void;
}

/** So often in a row an unfinished answer is taken up again. Some models never find an end. */
const MOST_BREAKS = 5;
/** A result longer than this would crowd out the conversation. */
const RESULT_CHARS = 50_000;

/** Works on a message until the model is done, and gives its last words. */
export async function work(agent: Agent, message: string): Promise<string> {
  const { session } = agent;
  session.ask(message);
  try {
    const answer = await converse(agent);
    session.record({ type: 'turn/end', data: { reason: { kind: 'completed' } } });
    return answer;
  } catch (error) {
    const reason = { kind: 'error' as const, error: { message: describeError(error) } };
    session.record({ type: 'turn/end', data: { reason } });
    throw error;
  }
}

async function converse(agent: Agent): Promise<string> {
  let answer = '';
  let breaks = 0;
  for (;;) {
    const reply = await think(agent);
    answer += textOf(reply);
    for (const call of reply.calls) await act(agent, call);
    if (reply.fault || (reply.stopReason === 'max_tokens' && reply.calls.length === 0)) {
      // without any text it would be cut off at the same place again
      const hopeless = ++breaks > MOST_BREAKS || !textOf(reply);
      if (hopeless) throw reply.fault ?? new Error('the model reached its token limit before it had answered');
      agent.session.tell('回答在这里断开了，请从断开处接着写，不要重复。');
      continue;
    }
    breaks = 0;
    if (reply.calls.length === 0) {
      const news = await agent.next();
      if (news === null) return answer;
      agent.session.tell(news);
    }
    answer = '';
    agent.listener.paragraph();
  }
}

async function think({ session, endpoint, system, tools, listener }: Agent): Promise<Reply> {
  const descriptions = tools.map(({ name, description, input_schema }) => ({ name, description, input_schema }));
  for (;;) {
    try {
      const reply = await askModel(endpoint, { system, tools: descriptions, messages: session.messages }, listener);
      session.answer(reply, endpoint.model);
      return reply;
    } catch (error) {
      const tooLong = classifyError(describeError(error), 1).code === 'context_overflow';
      if (!tooLong || !session.makeRoom()) throw error;
    }
  }
}

function textOf(reply: Reply): string {
  return reply.content.map((block) => block.text ?? '').join('');
}

async function act({ session, tools, listener }: Agent, call: ToolCall): Promise<void> {
  listener.call(call);
  session.record({ type: 'tool/call', data: { callId: call.id, name: call.name, arguments: call.input ?? {} } });
  let text: string;
  let failed = false;
  try {
    text = await showLife(listener, () => run(tools, call)); // every tool has a time limit of its own
  } catch (error) {
    text = describeError(error);
    failed = true;
  }
  text = cutPoints(text, RESULT_CHARS, '\n…（结果过长，已截断）') || '（没有输出）';
  session.result(call.id, text, failed);
  listener.result(call, text, failed);
}

async function run(tools: Tool[], { name, input }: ToolCall): Promise<string> {
  const tool = tools.find((one) => one.name === name);
  if (!tool) throw new Error(`没有名为 ${name} 的工具`);
  if (!input) throw new Error('参数不完整：内容太长被截断，请分几次完成');
  return tool.run(input);
}
