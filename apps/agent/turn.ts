import os from 'node:os';
import path from 'node:path';
import { describeError } from '#common/text';
import { classifyError } from '#contracts/agent-failures';
import { type Agent, type AgentListener, work } from './agent.ts';
import type { CommandLine } from './command-line.ts';
import { GaveUp } from './giving-up.ts';
import { showLife } from './model/ask.ts';
import { keptDoors } from './model/doors.ts';
import type { Endpoint, Message } from './model/question.ts';
import { Output } from './output.ts';
import { type Profile, rowConfig } from './profile.ts';
import { Session } from './session.ts';
import { type Goal, goalOver } from './tools/goal.ts';
import type { StartedServer } from './tools/servers/start.ts';
import { type Crew, type Started, subAgents, type Task } from './tools/subagents.ts';
import type { Tool } from './tools/tool.ts';
import { openToolbox } from './tools/toolbox.ts';

/** What the turn's own agent and its sub-agents share. */
interface Turn {
  home: string;
  endpoint: Endpoint;
  system: string;
  tools: Tool[];
  crew: Crew;
  maxDepth: number;
  /** What a sub-agent does is told in its session alone; its starter only sees that something goes on. */
  unheard: AgentListener;
}

/** Answers one message and writes what happens on standard output. */
export async function runTurn(profile: Profile, servers: StartedServer[], options: CommandLine): Promise<void> {
  const home = process.env.DSH_HOME || path.join(os.homedir(), '.dsh');
  const endpoint = endpointOf(profile, home);
  const session = await openSession(home, options.sessionId);
  const output = new Output(options.json);
  session.ask(options.message); // before anything that takes time: the user has said it, even if they stop the turn now
  output.line({ type: 'session', sessionId: session.id });

  const toolbox = await showLife(output, () => openToolbox(profile, servers));
  const team = rowConfig(profile, 'subagent', { maxDepth: 1, maxActiveSubagents: 8 });
  const turn: Turn = {
    home,
    endpoint,
    system: systemText(profile, toolbox.failures),
    tools: toolbox.tools,
    crew: { active: 0, most: team?.maxActiveSubagents ?? 0 },
    maxDepth: team?.maxDepth ?? 0,
    unheard: { paragraph() {}, text() {}, thinking() {}, call() {}, result() {}, alive: () => output.alive() },
  };
  try {
    await work(withGoal(agentOf(turn, session, output), goalOf(profile)), options.message);
    output.end();
  } catch (error) {
    if (error instanceof GaveUp) output.giveUp(error.message);
    else output.fail(classifyError(describeError(error), 1).hint);
    throw error;
  } finally {
    await toolbox.close();
  }
}

/** Thoughts count as well, and so do the files that the model writes. */
const ANSWER_TOKENS = 32_000;

function endpointOf(profile: Profile, home: string): Endpoint {
  const key = process.env.DEEPSEEK_API_KEY?.trim();
  if (!key) throw new Error('MISSING_CREDENTIAL: no API key, DEEPSEEK_API_KEY is empty');
  if (/[^\x21-\x7e]/.test(key)) throw new Error('invalid API key: it holds characters that no key has');
  const url = process.env.DEEPSEEK_BASE_URL?.trim() || 'https://api.deepseek.com/anthropic';
  const { model, maxTokens } = rowConfig(profile, 'agent-default-model', {
    model: 'deepseek-flash',
    maxTokens: ANSWER_TOKENS,
  })!;
  return { doors: keptDoors(home, url), key, model, maxTokens };
}

async function openSession(home: string, id: string): Promise<Session> {
  if (!id) return Session.create(home, { cwd: process.cwd() });
  const session = await Session.open(home, id);
  if (!session) throw new Error(`session "${id}" does not exist`);
  return session;
}

function systemText(profile: Profile, failures: string[]): string {
  const persona = rowConfig(profile, 'system-prompt', { personaPrefix: '' })?.personaPrefix;
  return [
    persona || '你是用户的工作助手，用中文回答，先做事再说明结果。',
    '',
    `工作区：${process.cwd()}（文件路径都相对于它）`,
    `今天：${today()}`,
    ...failures.map((failure) => `没有启动、暂时不可用的工具服务：${failure}`),
  ].join('\n');
}

/** Written by hand: the language data that would do it takes longer to load than the rest of a turn's beginning. */
function today(): string {
  const now = new Date();
  const two = (value: number) => String(value).padStart(2, '0');
  return `${now.getFullYear()}-${two(now.getMonth() + 1)}-${two(now.getDate())}`;
}

/** An agent with its own sub-agents, as far down as the profile allows. */
function agentOf(turn: Turn, session: Session, listener: AgentListener): Agent {
  const depth = session.header.delegationDepth ?? 0;
  const start = ({ label, prompt, known }: Task): Started => {
    const header = { parentSession: session.id, origin: 'subagent', delegationDepth: depth + 1 };
    const child = Session.create(turn.home, { cwd: process.cwd(), ...header }, known ?? []);
    child.record({ type: 'subagent/descriptor', data: { label, provider: known ? 'fork' : 'subagent' } });
    return { id: child.id, answer: work(agentOf(turn, child, turn.unheard), prompt) };
  };
  const team = subAgents(turn.crew, () => untilNow(session.messages), start);
  return {
    session,
    endpoint: turn.endpoint,
    system: turn.system,
    tools: depth < turn.maxDepth ? [...turn.tools, ...team.tools] : turn.tools,
    listener,
    next: team.reports,
  };
}

/** The conversation without the answer that is still being acted on. */
function untilNow(messages: Message[]): Message[] {
  const answer = messages.findLastIndex(({ role }) => role === 'assistant');
  return structuredClone(messages.slice(0, answer));
}

function goalOf(profile: Profile): Goal | null {
  const on = ['tool-goal', 'goal-round-driver'].every((id) => rowConfig(profile, id, {}));
  const goal = on && rowConfig(profile, 'goal', { defaultMaxGoalRounds: 256 });
  return goal ? goalOver(goal.defaultMaxGoalRounds) : null;
}

function withGoal(agent: Agent, goal: Goal | null): Agent {
  if (!goal) return agent;
  return { ...agent, tools: [...agent.tools, ...goal.tools], next: async () => (await agent.next()) ?? goal.next() };
}
