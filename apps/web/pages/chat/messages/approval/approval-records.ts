import { asRecord, cutUnits, isAbsent, isRecord, parseJson, textOf } from '#common/text';

/** A held write, as a tool's result tells of it. */
export interface ApprovalCard {
  approvalId: string;
  title: string;
  /** Device, property and value that the write aims at; may be empty. */
  target: string;
  message: string;
  reason?: string;
  appId?: string;
  /** The tool step that told of it. */
  name?: string;
  seq?: number;
  /** The sub-agent that asked for the write, and how far its ticket is. */
  agentName?: string;
  agentId?: string;
  status?: string;
}

const UNNAMED = '写操作';
const SEARCH_DEPTH = 4;
const WRAPPED_DEPTH = 3;
const MESSAGE_MAX = 160;

/** One card for each ticket that a turn's tools mention, in the order in which they do. */
export function approvalsFromSteps(steps: unknown): ApprovalCard[] {
  const cards = (Array.isArray(steps) ? steps : []).filter(isRecord).flatMap(({ name, seq, result }) => {
    const card = parseApproval(result);
    return card ? { ...card, name: textOf(name), seq: seq as number } : [];
  });
  return dedupeApprovals(cards);
}

export function dedupeApprovals<Card extends { approvalId: string }>(cards: Card[]): Card[] {
  const known = new Map<string, Card>();
  for (const card of cards) {
    const approvalId = textOf(card?.approvalId);
    if (approvalId && !known.has(approvalId)) known.set(approvalId, { ...card, approvalId });
  }
  return [...known.values()];
}

/** Finds the held write in a tool's result, however runtime and tool server have wrapped it; null when there is none. */
export function parseApproval(result: unknown): ApprovalCard | null {
  const text = resultText(result);
  if (!/^(\{.*\}|\[.*\])$/s.test(text)) return cardInProse(text);
  const value = parseJson(text);
  const held = heldWriteIn(value);
  if (held) return cardOf(held);
  const inner = wrappedText(value);
  return inner && inner !== text ? parseApproval(inner) : null;
}

function resultText(result: unknown): string {
  if (typeof result === 'string') return result.trim();
  try {
    return isAbsent(result) ? '' : (JSON.stringify(result) ?? '');
  } catch {
    return '';
  }
}

function heldWriteIn(value: unknown, depth = 0): Record<string, unknown> | undefined {
  if (value === null || typeof value !== 'object' || depth > SEARCH_DEPTH) return undefined;
  if (isRecord(value) && value.requiresApproval === true) return value;
  for (const inner of Object.values(value)) {
    const found = heldWriteIn(inner, depth + 1);
    if (found) return found;
  }
  return undefined;
}

/** The text inside `[{ type: 'text', text }]`, `{ content: […] }` or `{ text }`. */
function wrappedText(value: unknown, depth = 0): string {
  if (typeof value === 'string') return value;
  if (depth > WRAPPED_DEPTH) return '';
  if (Array.isArray(value)) {
    for (const item of value) {
      const text = wrappedText(item, depth + 1);
      if (text) return text;
    }
    return '';
  }
  const { text, content } = asRecord(value);
  if (typeof text === 'string') return text;
  return Array.isArray(content) ? wrappedText(content, depth + 1) : '';
}

function cardOf(held: Record<string, unknown>): ApprovalCard | null {
  const approvalId = textOf(held.approvalId);
  if (!approvalId) return null;
  const { title, id } = asRecord(held.capability);
  return {
    approvalId,
    title: textOf(title) || textOf(id) || textOf(held.capabilityId) || UNNAMED,
    target: targetOf(held.requested),
    message: textOf(held.message),
    reason: textOf(held.reason),
    appId: textOf(held.appId),
  };
}

function targetOf(requested: unknown): string {
  if (!isRecord(requested)) return '';
  const { deviceCode, code, value } = requested;
  const named = [deviceCode, code, value].filter((part) => !isAbsent(part)).map((part) => String(part).trim());
  const parts = [...new Set(named)].filter(Boolean);
  const plain = Object.entries(requested).filter(([, part]) => !isAbsent(part) && typeof part !== 'object');
  return (parts.length ? parts : plain.slice(0, 3).map(([key, part]) => `${key}=${part}`)).join(' · ');
}

/** Some tool servers tell of a held write in a sentence. Without a ticket's id in it there is no card. */
function cardInProse(text: string): ApprovalCard | null {
  const approvalId = /需要审批|进入审批/.test(text) && /\bap_[A-Za-z0-9]{4,}\b/.exec(text)?.[0];
  if (!approvalId) return null;
  const message = cutUnits(text, MESSAGE_MAX, '…');
  return { approvalId, title: UNNAMED, target: targetInProse(text), message, reason: 'approval_required', appId: '' };
}

function targetInProse(text: string): string {
  const place = /设备\s*([^\s，,；;]+).{0,40}?属性\s*([^\s，,；;]+)/s.exec(text);
  if (!place) return '';
  const value = /目标值\s*([^\s，,；;。]+)/.exec(text);
  return [place[1], place[2], value?.[1]].filter(Boolean).join(' · ');
}
