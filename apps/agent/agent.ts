import { cutMiddle, describeError } from '#common/text';
import { countRepeats, takeUp } from './giving-up.ts';
import { showLife } from './model/ask.ts';
import type { Reply, ReplyListener, ToolCall } from './model/reply.ts';
import { type Mind, think } from './model/think.ts';
import { nameForModel } from './tools/names.ts';
import type { Tool } from './tools/tool.ts';

export interface Agent extends Mind {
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
  const noteResult = countRepeats();
  let answer = '';
  let breaks = 0;
  for (;;) {
    const reply = await think(agent, breaks > 0);
    answer += textOf(reply);
    for (const call of reply.calls) noteResult(call, await act(agent, call));
    const unfinished = reply.stopReason === 'max_tokens' || !textOf(reply).trim(); // some models end once they have thought
    if (reply.fault || (unfinished && reply.calls.length === 0)) {
      takeUp(agent.session, reply, ++breaks);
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

function textOf(reply: Reply): string {
  return reply.content.map((block) => block.text ?? '').join('');
}

async function act(agent: Agent, asked: ToolCall): Promise<string> {
  const { session, tools, listener } = agent;
  const tool = tools.find(({ name }) => nameForModel(name) === asked.name);
  const call = { ...asked, name: tool?.name ?? asked.name };
  listener.call(call);
  session.record({ type: 'tool/call', data: { callId: call.id, name: call.name, arguments: call.input ?? {} } });
  let text: string;
  let failed = false;
  try {
    text = await showLife(listener, () => run(tool, call)); // every tool has a time limit of its own
  } catch (error) {
    text = describeError(error);
    failed = true;
  }
  const opened = await tool?.opened?.();
  if (opened?.length) agent.tools = [...agent.tools, ...opened];
  text = cutMiddle(text, RESULT_CHARS, '\n…（结果过长，中间已省略）\n');
  if (!text.trim()) text = '（没有输出）';
  session.result(call.id, text, failed);
  listener.result(call, text, failed);
  return text;
}

async function run(tool: Tool | undefined, { name, input }: ToolCall): Promise<string> {
  if (!tool) throw new Error(`没有名为 ${name} 的工具`);
  if (!input) throw new Error('参数不完整：内容太长被截断，请分几次完成');
  return tool.run(input);
}
