import fs from 'node:fs';
import path from 'node:path';
import { asRecord, isRecord, numberOf } from '#common';
import type { TokenUsage } from '#contracts/sessions';
import { agentHome } from '#profile';
import { blockText, type SessionRecord } from '#runtime';

/** A session of the agent runtime on disk: a folder of its own with one file in it. */
export interface SessionFolder {
  /** The folder's name, which is the session id as the runtime writes it. */
  name: string;
  dir: string;
  file: string;
}

/** Where the agent runtime that the gateway starts keeps its sessions. */
export function agentSessionsRoot(): string {
  return path.join(agentHome(), 'sessions');
}

/**
 * The sessions under the runtime's sessions folder, which has one folder for each working folder. What cannot be
 * listed is passed over; only the sessions folder itself must be readable when there is one.
 */
export function* sessionFolders(root: string): Generator<SessionFolder> {
  if (!fs.existsSync(root)) return;
  for (const scope of foldersIn(fs.readdirSync(root, { withFileTypes: true }))) {
    for (const name of foldersIn(list(path.join(root, scope)))) {
      const dir = path.join(root, scope, name);
      const file = list(dir).find((entry) => entry.name.startsWith('session.'));
      if (file) yield { name, dir, file: path.join(dir, file.name) };
    }
  }
}

function foldersIn(entries: fs.Dirent[]): string[] {
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

function list(dir: string): fs.Dirent[] {
  try {
    return fs.readdirSync(dir, { withFileTypes: true });
  } catch {
    return [];
  }
}

export type Spoken = { role: 'user'; text: string } | { role: 'assistant'; text: string; usage: unknown };

/** What was said in a session. Steps of the agent that only call tools say nothing. */
export function spokenIn(events: SessionRecord[]): Spoken[] {
  return events.flatMap(({ type, data }): Spoken[] => {
    const { content, message, usage } = asRecord(data);
    if (type === 'user/message') return [{ role: 'user', text: blockText(content) }];
    const text = type === 'assistant/message' ? blockText(asRecord(message).content) : '';
    return text ? [{ role: 'assistant', text, usage: usage ?? null }] : [];
  });
}

/** What an answer of the model took; null for an event that counts no tokens. */
export function tokensUsed({ type, data }: SessionRecord): TokenUsage | null {
  const { usage, message } = asRecord(data);
  const used = isRecord(usage) ? usage : asRecord(message).usage;
  if (type !== 'assistant/message' || !isRecord(used)) return null;
  const [input, output] = [numberOf(used.inputTokens) || 0, numberOf(used.outputTokens) || 0];
  return { input, output, total: numberOf(used.totalTokens) || input + output };
}
