import type { SessionArtifactRow } from '#contracts/sessions';
import { sessionArtifacts } from '../../data/chat/sessions.ts';
import { S } from '../chat-state.ts';
import type { TriggerItem, TriggerProvider } from './chat-trigger.ts';

// The user points the agent at a file of an earlier turn. A mention is plain text and reaches the agent as it stands.

export const MENTION_MAX = 12;
export const MENTION_EMPTY = '本会话还没有成果';
export const MENTION_FAILED = '读取本会话成果失败，稍后再试试';
/** How long a list serves while its user goes on typing. */
export const MENTION_CACHE_MS = 15_000;

const ICONS: Record<string, string> = {
  json: '{ }',
  csv: '▦',
  image: '🖼',
  pdf: 'PDF',
  archive: 'ZIP',
  office: 'DOC',
};

type Artifact = Partial<Pick<SessionArtifactRow, 'id' | 'name' | 'kind' | 'relPath'>>;

interface MentionItem extends TriggerItem {
  relPath: string;
}

export function mentionIcon(kind = ''): string {
  const known = kind.toLowerCase();
  return Object.hasOwn(ICONS, known) ? ICONS[known]! : '📄';
}

export function mentionNameOf({ name, relPath = '' }: Artifact): string {
  return name || relPath.split('/').at(-1) || '成果';
}

export function mentionInsertText(relPath: string): string {
  return relPath.trim() && `@${relPath.trim()} `;
}

/** The newest files whose name or path holds the query. One that several turns have written is offered once. */
export function filterMentions<Row extends Artifact>(list: Row[], query: string): Row[] {
  const wanted = query.trim().toLowerCase();
  const found = new Map<string, Row>();
  for (const row of list) {
    const place = row.relPath?.trim().toLowerCase();
    if (!place || found.has(place)) continue;
    if ([mentionNameOf(row).toLowerCase(), place].some((text) => text.includes(wanted))) found.set(place, row);
  }
  return [...found.values()].slice(0, MENTION_MAX);
}

export function mentionItems(list: Artifact[]): MentionItem[] {
  return list.map((row) => ({
    id: row.id || row.relPath || '',
    label: mentionNameOf(row),
    sub: row.relPath,
    icon: mentionIcon(row.kind),
    relPath: row.relPath ?? '',
  }));
}

/** Puts the mention in the place of what was typed. What stands behind the caret stays. */
export function insertMention(input: HTMLTextAreaElement, relPath: string, start: number, end: number): boolean {
  const text = mentionInsertText(relPath);
  if (text) input.setRangeText(text, start, end, 'end');
  return text !== '';
}

/** The first row is selected at once: `@` and Enter mention the newest file. */
export function createMentionProvider(now = Date.now): TriggerProvider<MentionItem> {
  let kept = { sessionId: '', at: 0, list: [] as SessionArtifactRow[] };
  return {
    async load(query) {
      const { sessionId } = S;
      if (!sessionId) return { items: [], emptyText: MENTION_EMPTY };
      // A bare `@` asks anew: the last turn may have added files.
      if (!query.trim() || kept.sessionId !== sessionId || now() - kept.at > MENTION_CACHE_MS) {
        const reply = await sessionArtifacts(sessionId);
        kept = { sessionId, at: now(), list: reply.data?.artifacts ?? [] };
        if (!reply.ok) return { items: [], emptyText: MENTION_FAILED };
      }
      return { items: mentionItems(filterMentions(kept.list, query)), emptyText: MENTION_EMPTY };
    },
    pick: ({ relPath }, { input, start, end }) => insertMention(input, relPath, start, end),
  };
}
