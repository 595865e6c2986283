import os from 'node:os';
import path from 'node:path';
import type { CommandLine } from './command-line.ts';
import { askModel, type Endpoint } from './model.ts';
import { Output } from './output.ts';
import { type Profile, rowConfig } from './profile.ts';
import { Session } from './session.ts';

export async function runTurn(profile: Profile, options: CommandLine): Promise<void> {
  const endpoint = endpointOf(profile);
  const session = await openSession(options.sessionId);
  const output = new Output(options.json);
  output.line({ type: 'session', sessionId: session.id });
  session.ask(options.message);
  const reply = await askModel(
    endpoint,
    {
      system: rowConfig(profile, 'system-prompt', { personaPrefix: '' })!.personaPrefix,
      tools: [],
      messages: session.messages,
    },
    {
      text: (piece) => output.text(piece),
      thinking: () => output.line({ type: 'thinking' }),
      alive: () => output.alive(),
    },
  );
  session.answer(reply, endpoint.model);
  session.record({ type: 'turn/end', data: { reason: { kind: 'completed' } } });
  output.line({ type: 'final', text: output.answer });
  output.line({ type: 'status', phase: 'turn_end' });
}

function endpointOf(profile: Profile): Endpoint {
  const key = process.env.DEEPSEEK_API_KEY?.trim();
  if (!key) throw new Error('MISSING_CREDENTIAL: no API key; set DEEPSEEK_API_KEY');
  const { model } = rowConfig(profile, 'agent-default-model', { model: 'deepseek-flash' })!;
  const url = process.env.DEEPSEEK_BASE_URL?.trim() || 'https://api.deepseek.com/anthropic';
  return { url: url.replace(/\/+$/, ''), key, model, maxTokens: 8192 };
}

async function openSession(id: string): Promise<Session> {
  const home = process.env.DSH_HOME || path.join(os.homedir(), '.dsh');
  if (!id) return Session.create(home, { cwd: process.cwd() });
  const session = await Session.open(home, id);
  if (!session) throw new Error(`session "${id}" does not exist`);
  return session;
}
