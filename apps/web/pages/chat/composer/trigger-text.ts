export type TriggerKind = 'mention' | 'command';

export const TRIGGER_CHAR: Record<TriggerKind, string> = { mention: '@', command: '/' };

/** What the user types to open a menu: `start` is the place of the trigger character, `end` that of the caret. */
export interface TriggerHit {
  kind: TriggerKind;
  query: string;
  start: number;
  end: number;
}

const WORD_START = /[\s，。、；：！？（）「」『』《》【】…—～·]/;

/** Whether a word begins there. Behind ASCII punctuation none does: addresses and paths hold the same characters. */
export function isWordStart(text: string, at: number): boolean {
  const place = clamp(at, text, 0);
  return place === 0 || WORD_START.test(text[place - 1]!);
}

/** Finds the trigger that the caret's word begins with. */
export function parseTrigger(text: string, caret: number): TriggerHit | null {
  const end = clamp(caret, text, text.length);
  for (let start = end - 1; start >= 0 && !/\s/.test(text[start]!); start--) {
    const kind = text[start] === TRIGGER_CHAR.mention ? 'mention' : text[start] === TRIGGER_CHAR.command && 'command';
    if (!kind || !isWordStart(text, start)) continue;
    const query = text.slice(start + 1, end);
    return kind === 'command' && query.startsWith('/') ? null : { kind, query, start, end };
  }
  return null;
}

function clamp(at: number, text: string, otherwise: number): number {
  return Number.isNaN(at) ? otherwise : Math.min(Math.max(at, 0), text.length);
}
