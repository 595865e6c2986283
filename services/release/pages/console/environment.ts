import { releaseServiceHealth } from '#contracts/releases';
import { ask } from './ask.ts';

/** Names the deployment and what it offers; null when it does not answer. Anybody may ask. */
export async function askEnvironment(nothingYet: string): Promise<string | null> {
  const reply = await ask(releaseServiceHealth);
  if (!reply.ok) return null;
  const { environmentId, current } = reply.data;
  return `${environmentId} · ${current ? `当前 ${current}` : nothingYet}`;
}

export const ASKING = '连接中…';
