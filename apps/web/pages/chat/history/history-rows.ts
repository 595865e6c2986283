import type { ReplayMessage } from '#contracts/sessions';
import type { HistoryRow } from '../records.ts';
import type { ChatCacheEntry } from './chat-cache.ts';

/** The error of a turn that went down with the gateway or the agent runtime. */
export const CUT_OFF = '上一次运行被中断';

/** The error of a question that never reached the gateway. */
export const UNHEARD = 'unheard';

/** What the agent runtime wrote for the model alone. */
const INTERNAL = /system-reminder|current runtime context/i;

/** Puts the questions that the gateway has never heard between the stored ones, where they were asked. */
export function withUnheard(stored: ReplayMessage[], cached: ChatCacheEntry[]): ReplayMessage[] {
  const messages = [...stored];
  for (const { text, at = 0, unheard } of stored.length ? cached : []) {
    const later = stored.filter((message) => message.role === 'user' && (message.at ?? 0) >= at);
    if (!unheard || later.some((message) => compared(message.text) === compared(text))) continue; // asked again since
    const next = later[0] ? messages.indexOf(later[0]) : messages.length;
    const failure = { status: 'failed', error: UNHEARD, ...(unheard.plan ? ({ plan: true } as const) : {}) } as const;
    messages.splice(
      next,
      0,
      { role: 'user', text, attachments: [], at },
      { role: 'assistant', text: '', trace: [], at, ...failure },
    );
  }
  return messages;
}

export function mergeHistory(messages: ReplayMessage[]): HistoryRow[] {
  const rows: HistoryRow[] = [];
  for (const message of messages) {
    if (INTERNAL.test(message.text)) continue;
    const row = rowOf(message);
    const last = rows.at(-1);
    if (last && isRepeat(last, row)) continue;
    if (last && continuesAnswer(last, row)) appendAnswer(last, row);
    else if (row.text || row.atts.length || row.arts.length || row.status !== 'ok') rows.push(row);
  }
  return rows;
}

function rowOf(message: ReplayMessage): HistoryRow {
  const user = message.role === 'user' ? message : null;
  const answer = message.role === 'user' ? null : message;
  return {
    role: user ? 'user' : 'bot',
    text: message.text.trim(),
    atts: (user?.attachments ?? []).map(({ name, kind, sizeLabel, path }) => ({
      name,
      kind,
      sizeLabel,
      path,
      relPath: path.split(/[\\/]/).at(-1) ?? '',
    })),
    arts: (answer?.artifacts ?? []).filter((artifact) => artifact.id),
    status: message.status ?? 'ok',
    plan: answer?.plan === true,
    error: message.error ?? '',
    turnIds: answer?.turnId ? [answer.turnId] : [],
    trace: answer?.trace ?? [],
    source: user?.source ?? '',
    goal: user?.goal,
    at: message.at ?? 0,
  };
}

/** A question that an earlier retry stored a second time. */
function isRepeat(last: HistoryRow, row: HistoryRow): boolean {
  return last.role === 'user' && row.role === 'user' && last.text === row.text && row.atts.length === 0;
}

function continuesAnswer(last: HistoryRow, row: HistoryRow): boolean {
  const plainAnswer = ({ role, status, plan }: HistoryRow) => role === 'bot' && status === 'ok' && !plan;
  return plainAnswer(last) && plainAnswer(row) && row.text !== '';
}

function appendAnswer(last: HistoryRow, row: HistoryRow): void {
  last.text = [last.text, row.text].filter(Boolean).join('\n\n');
  last.turnIds.push(...row.turnIds);
  if (row.trace.length) last.trace = row.trace;
  last.arts.push(...row.arts.filter((artifact) => !last.arts.some((held) => held.id === artifact.id)));
}

/** To look for a question in the history: the gateway stores a long text shortened, and with other white space. */
export function compared(text: string): string {
  return text.replace(/\s+/g, '').slice(0, 5000);
}
