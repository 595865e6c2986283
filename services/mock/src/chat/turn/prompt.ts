/*
 * Puts together the text that the agent gets for a turn. `buildPrompt` works from the inside out:
 * the quote goes before the message, the plan and then the continuation wrap both, and the list of
 * the session's files comes last. That list is read from the chat store and is left out when the
 * read fails.
 */
import { cutUnits } from '#common';
import { sourceLabel } from '../../chat-artifacts.ts';
import { buildContinueAskMessage, isContinueMode } from '../../chat-continue.ts';
import { buildPlanAskMessage } from '../../chat-plan.ts';
import { PENDING_PREFIX, withChatStore } from '../../store/index.ts';
import type { Turn } from './request.ts';

const FOLLOWUP_MAX_ITEMS = 10;
const FOLLOWUP_MAX_CHARS = 800;

/** All that the model is told: what went before, the approved plan, the quote, the message, the session's files. */
export async function buildPrompt(turn: Turn): Promise<string> {
  const asked = buildPlanAskMessage(quotePrompt(turn.quote, turn.quoteRole) + turn.message, turn.planContext);
  const prompt = isContinueMode(turn.continued.mode) ? buildContinueAskMessage(asked, turn.continued) : asked;
  const files = await buildArtifactContext(turn.sessionId);
  return files ? `${prompt}\n${files}` : prompt;
}

const QUOTED = { assistant: '\n（引用的是助手此前的回答）', user: '\n（引用的是用户此前的消息）', '': '' };

export function quotePrompt(quote: string, role: Turn['quoteRole']): string {
  if (!quote) return '';
  // Each line gets its own mark, so "a\nb" becomes "> a\n> b" and no line passes for the user's
  // own words.
  const lines = quote.split(/\r?\n/).map((line) => `> ${line}`);
  return `用户在引用这条消息：\n${lines.join('\n')}${QUOTED[role]}\n\n`;
}

/** The files that this session has produced lately, by name alone, so that the user can speak of them. */
export async function buildArtifactContext(sessionId: string): Promise<string> {
  if (!sessionId || sessionId.startsWith(PENDING_PREFIX)) return '';
  const newest = { limit: FOLLOWUP_MAX_ITEMS, newest: true, withArtifacts: true };
  const messages = await withChatStore('成果清单', '成果清单读取失败（不影响对话）', (store) =>
    store.getMessages(sessionId, newest),
  );
  // Ten messages may hold more than ten files, hence the second cut, which keeps the last ones.
  const lines = (messages ?? [])
    .flatMap((message) => message.artifacts)
    .filter((artifact) => artifact.id && artifact.relPath)
    .slice(-FOLLOWUP_MAX_ITEMS)
    .map(({ name, relPath, source }, i) => `${i + 1}. ${name}（${relPath}，来源：${sourceLabel(source)}）`);
  if (!lines.length) return '';
  const text = `\n\n【本会话可用成果（仅清单，供引用；不含内容）】\n${lines.join('\n')}`;
  // One unit is kept free for the "…": 799 and 1 make 800.
  return text.length > FOLLOWUP_MAX_CHARS ? cutUnits(text, FOLLOWUP_MAX_CHARS - 1, '…') : text;
}
