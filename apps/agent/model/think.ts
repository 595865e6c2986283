import { isDeepStrictEqual } from 'node:util';
import type { Session } from '../session.ts';
import { nameForModel } from '../tools/names.ts';
import type { Tool } from '../tools/tool.ts';
import { askModel } from './ask.ts';
import { inPlainWords } from './plain-tools.ts';
import type { Endpoint, Message, Question } from './question.ts';
import { ModelError } from './refusals.ts';
import type { Reply, ReplyListener } from './reply.ts';
import { shorterOf } from './shorter.ts';
import { withoutCalls, withoutThoughts, withPlainResults } from './wording.ts';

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
/** So little, in characters, is not what makes a question too long. */
const SHORT_QUESTION = 2000;
const NO_ROOM = '模型服务一次能读的内容太少，连助手的说明和工具都放不下：请在模型服务上调大（至少 16K，建议 32K）';

/**
 * Has the model say its next words. Of a conversation that it has no room for, something is left out; for good only if
 * it then answers, since the refusal may have had another reason.
 */
export async function think(mind: Mind, goesOn = false): Promise<Reply> {
  const { session, endpoint } = mind;
  let messages: Message[] | null = session.messages;
  for (let cuts = 0; ; cuts++) {
    try {
      const reply = await ask(mind, messages, goesOn);
      if (cuts) session.shorten(cuts);
      session.answer(reply, endpoint.model);
      return reply;
    } catch (error) {
      if (!(error instanceof ModelError) || (error.kind !== 'too_long' && error.kind !== 'content')) throw error;
      // two refusals in a row: what is not accepted may stand further back
      messages = error.kind === 'too_long' || session.refusedBefore ? shorterOf(messages) : null;
      if (messages) continue;
      const short = JSON.stringify(session.messages).length < SHORT_QUESTION;
      session.withdraw(); // or every later question is refused as well
      throw error.kind === 'too_long' && short ? new ModelError(NO_ROOM, 'final') : error;
    }
  }
}

/** Asks, and asks again without what the endpoint refuses besides the conversation itself. */
async function ask(mind: Mind, messages: Message[], goesOn: boolean): Promise<Reply> {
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
      const told = endpoint.unthinking ? withoutThoughts(messages) : messages;
      const reply = await askModel(endpoint, { system, ...offer(mind.tools, told) }, hearing, goesOn);
      endpoint.doors.keep();
      return reply;
    } catch (error) {
      if (!(error instanceof ModelError) || !adapt(mind, error)) throw error;
    }
  }
}

/** False when nothing can be done about a refusal here. */
function adapt(mind: Mind, { kind, tool }: ModelError): boolean {
  const { endpoint } = mind;
  switch (kind) {
    case 'key':
    case 'address':
      return endpoint.doors.goOn(kind);
    case 'thoughts':
      if (endpoint.unthinking) return false;
      endpoint.unthinking = true;
      return true;
    case 'tool':
      return changeTools(mind, tool);
    case 'too_long':
      if (endpoint.maxTokens <= SHORT_ANSWER_TOKENS) return false;
      endpoint.maxTokens = SHORT_ANSWER_TOKENS; // some models write no more, others take its room from the conversation
      return true;
    default:
      return false;
  }
}

/** Leaves out the tool that is refused; where none is named, all of them are described more plainly. */
function changeTools(mind: Mind, refused: string | undefined): boolean {
  const { tools } = mind;
  const others = tools.filter(({ name }, place) => refused !== String(place) && refused !== nameForModel(name));
  const changed = refused === undefined ? tools.map(inPlainWords) : others;
  const schemas = (list: Tool[]) => list.map(({ input_schema }) => input_schema);
  if (isDeepStrictEqual(schemas(changed), schemas(tools))) return false;
  mind.tools = changed;
  return true;
}

function offer(tools: Tool[], messages: Message[]): Pick<Question, 'tools' | 'messages'> {
  if (!tools.length) return { messages: withoutCalls(messages) };
  const described = tools.map(({ name, description, input_schema }) => {
    return { name: nameForModel(name), description, input_schema };
  });
  return { tools: described, messages: withPlainResults(messages) };
}
