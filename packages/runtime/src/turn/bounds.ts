import { cutUnits, isRecord } from '#common';

// Events are a summary for people. A whole file that a tool wrote must neither travel in one nor stay in memory.

export const TOOL_INPUT_STRING_MAX = 300;
export const TOOL_INPUT_JSON_MAX = 2048;
export const TOOL_RESULT_MAX = 4096;
export const TOOL_TRUNC_MARK = '…[truncated]';

const MEMBERS_MAX = 50;
const KEY_MAX = 80;
const SHRUNK_TEXT = 40;

type Bounded<T = unknown> = { value: T; truncated: boolean };

/** A tool's input as a record whose JSON text keeps to `maxChars`; `_truncated` tells that something was cut. */
export function boundToolInput(input: unknown, maxChars = TOOL_INPUT_JSON_MAX): Record<string, unknown> {
  if (input === undefined || input === null) return {};
  const budget = Math.max(200, Number(maxChars) || TOOL_INPUT_JSON_MAX);
  const { value: record, truncated } = boundMembers(isRecord(input) ? input : { value: input }, 0);
  let cut = truncated;
  for (let steps = 0; steps < 500 && jsonOf(record).length + (cut ? 20 : 0) > budget; steps++) {
    if (!shrinkToolInput(record)) break;
    cut = true;
  }
  if (cut) record._truncated = true;
  return jsonOf(record).length > budget ? asOneText(record, budget) : record;
}

function boundToolValue(value: unknown, depth: number): Bounded {
  if (typeof value === 'string') {
    return { value: cutUnits(value, TOOL_INPUT_STRING_MAX), truncated: value.length > TOOL_INPUT_STRING_MAX };
  }
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return { value, truncated: false };
  if (typeof value === 'bigint') return { value: String(value), truncated: false };
  if (typeof value !== 'object') return { value: '', truncated: true };
  if (depth >= 2) return { value: cutUnits(jsonOf(value), TOOL_INPUT_STRING_MAX), truncated: true };
  if (!Array.isArray(value)) return boundMembers(value as Record<string, unknown>, depth + 1);
  const items = value.slice(0, MEMBERS_MAX).map((item) => boundToolValue(item, depth + 1));
  return {
    value: items.map((item) => item.value),
    truncated: value.length > MEMBERS_MAX || items.some((item) => item.truncated),
  };
}

function boundMembers(record: Record<string, unknown>, depth: number): Bounded<Record<string, unknown>> {
  const members = Object.entries(record);
  const kept = members
    .slice(0, MEMBERS_MAX)
    .map(([key, value]) => [cutUnits(key, KEY_MAX), boundToolValue(value, depth)] as const);
  return {
    value: Object.fromEntries(kept.map(([key, { value }]) => [key, value])),
    truncated: members.length > MEMBERS_MAX || kept.some(([, { truncated }]) => truncated),
  };
}

/** Takes away the part that will be missed least. False when nothing is left to take. */
function shrinkToolInput(record: Record<string, unknown>): boolean {
  const { list, text } = largestParts(record);
  if (list) {
    list.pop();
    return true;
  }
  if (text) {
    const value = text.owner[text.key] as string;
    text.owner[text.key] = cutUnits(value, Math.max(SHRUNK_TEXT, Math.floor(value.length / 2)));
    return true;
  }
  const keys = Object.keys(record);
  if (keys.length < 2) return false;
  delete record[keys.at(-1)!];
  return true;
}

interface Parts {
  /** The first list with more than one item. */
  list?: unknown[];
  /** The longest text that stands in a record and can still be cut. */
  text?: { owner: Record<string, unknown>; key: string; length: number };
}

function largestParts(node: unknown, found: Parts = {}): Parts {
  if (Array.isArray(node)) {
    if (node.length > 1) found.list ??= node;
    for (const item of node) largestParts(item, found);
  } else if (isRecord(node)) {
    for (const [key, value] of Object.entries(node)) {
      if (typeof value !== 'string') largestParts(value, found);
      else if (value.length > (found.text?.length ?? SHRUNK_TEXT)) {
        found.text = { owner: node, key, length: value.length };
      }
    }
  }
  return found;
}

/** The last resort: whatever the input was, as one text. */
function asOneText(record: Record<string, unknown>, budget: number): Record<string, unknown> {
  const folded = { _truncated: true, _text: jsonOf(record) };
  while (jsonOf(folded).length > budget) folded._text = cutUnits(folded._text, Math.floor(folded._text.length / 2));
  return folded;
}

/** A tool's result as a text of at most `maxChars`. */
export function boundedToolResult(result: unknown, maxChars = TOOL_RESULT_MAX): { result: string; truncated: boolean } {
  const budget = Math.max(32, Number(maxChars) || TOOL_RESULT_MAX);
  const text = typeof result === 'string' ? result : result === undefined ? '' : jsonOf(result) || String(result);
  if (text.length <= budget) return { result: text, truncated: false };
  return { result: cutUnits(text, budget - TOOL_TRUNC_MARK.length, TOOL_TRUNC_MARK), truncated: true };
}

export function boundToolResult(result: unknown, maxChars = TOOL_RESULT_MAX): string {
  return boundedToolResult(result, maxChars).result;
}

/** JSON text, or none for a value that has no such form. */
function jsonOf(value: unknown): string {
  try {
    return JSON.stringify(value) ?? '';
  } catch {
    return '';
  }
}
