import type { Session } from '../session.ts';
import { nameForModel } from '../tools/names.ts';
import type { Tool } from '../tools/tool.ts';
import { askModel } from './ask.ts';
import type { Endpoint, Message, Question } from './question.ts';
import { ModelError } from './refusals.ts';
import type { Reply, ReplyListener } from './reply.ts';
import { shorterOf } from './room.ts';
import { withoutCalls } from './wording.ts';

/** What an agent thinks with. */
export interface Mind {
  session: Session;
  endpoint: Endpoint;
  system: string;
  tools: Tool[];
  listener: ReplyListener;
}

/** What every model can write in one answer. */
const SHORT_ANSWER_TOKENS = 8192;

/**
 * Has the model say its next words. Of a conversation that it has no room for, something is left out; for good only if
 * it then answers, since the refusal may have had another reason.
 */
export async function think(mind: Mind): Promise<Reply> {
  const { session, endpoint } = mind;
  let messages: Message[] | null = session.messages;
  for (let cuts = 0; ; cuts++) {
    try {
      const reply = await ask(mind, messages);
      if (cuts) session.shorten(cuts);
      session.answer(reply, endpoint.model);
      return reply;
    } catch (error) {
      if (!(error instanceof ModelError) || error.kind !== 'too_long') throw error;
      messages = shorterOf(messages);
      if (messages) continue;
      session.withdraw();
      throw error;
    }
  }
}

/** Asks, and asks again without what the endpoint refuses besides the conversation itself. */
async function ask(mind: Mind, messages: Message[]): Promise<Reply> {
  const { session, endpoint, system, listener } = mind;
  const hearing: ReplyListener = {
    text(piece) {
      session.hear(piece);
      listener.text(piece);
    },
    thinking: () => listener.thinking(),
    alive: () => listener.alive(),
  };
  for (;;) {
    try {
      return await askModel(endpoint, { system, ...offer(mind.tools, messages) }, hearing);
    } catch (error) {
      if (!(error instanceof ModelError) || !adapt(mind, error)) throw error;
    }
  }
}

/** False when nothing can be done about a refusal here. */
function adapt(mind: Mind, { kind, tool = -1 }: ModelError): boolean {
  if (kind === 'tool' && mind.tools[tool]) {
    mind.tools = mind.tools.toSpliced(tool, 1); // one that its server describes in an odd way; the others stay
    return true;
  }
  if (kind !== 'too_long' || mind.endpoint.maxTokens <= SHORT_ANSWER_TOKENS) return false;
  mind.endpoint.maxTokens = SHORT_ANSWER_TOKENS; // some models write no more, others take its room from the conversation
  return true;
}

function offer(tools: Tool[], messages: Message[]): Pick<Question, 'tools' | 'messages'> {
  if (!tools.length) return { messages: withoutCalls(messages) };
  const described = tools.map(({ name, description, input_schema }) => {
    return { name: nameForModel(name), description, input_schema };
  });
  return { tools: described, messages };
}
