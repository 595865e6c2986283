import { request } from '#kit';

interface Health {
  environmentId: string;
  current: string | null;
}

/** Names the deployment and what it offers; null when it does not answer. Anybody may ask. */
export async function askEnvironment(nothingYet: string): Promise<string | null> {
  const reply = await request('/release/api/v1/health');
  if (!reply.ok) return null;
  const { environmentId, current }: Health = reply.body;
  return `${environmentId} · ${current ? `当前 ${current}` : nothingYet}`;
}

export const ASKING = '连接中…';
