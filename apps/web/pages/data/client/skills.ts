import type { SkillSummary } from '#contracts/settings';
import type { Reply } from '#kit';
import { askGateway, path } from '../gateway.ts';

/** The texts that can be added to the agent's persona. */
export function skillList(): Promise<Reply<{ skills: SkillSummary[] }>> {
  return askGateway('/skills');
}

/** `text` is null for a skill that is gone; `error` then says so. */
export function skillText(id: string): Promise<Reply<{ text: string | null; error?: string }>> {
  return askGateway(path`/skills/${id}`);
}
