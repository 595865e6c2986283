import { sayAloud } from '#kit';
import { refocus } from '../controls/refocus.ts';
import type { MessageAttachment } from '../records.ts';
import type { ApprovalCard } from './approval/approval-records.ts';
import type { ArtifactCard } from './artifacts/artifact-records.ts';
import { $, followSoon } from './conversation.ts';
import type { MdStream } from './markdown/stream.ts';
import type { Plan } from './plan/plan.ts';
import type { Run } from './steps/run-line.ts';
import type { Team } from './team/team-model.ts';
import type { TurnAction } from './turn-actions.ts';

/**
 * One message of the conversation. Live events, the stored history and a turn that was begun elsewhere all change this
 * record by `change`, and its bubble is drawn from it.
 */
export interface Bubble {
  readonly role: 'user' | 'bot';
  /**
   * An answer runs until its text is complete; from then on this says how its turn ended. `lost`: the page could not
   * follow it, and it may run again.
   */
  status: 'running' | 'ok' | 'failed' | 'cancelled' | 'lost';
  /** When it was said; 0 when nobody knows any more. */
  readonly at: number;
  /** What the user wrote, or the answer as Markdown. */
  text: string;
  /** A line about it: how long the turn took, or why it failed. */
  meta: string;
  readonly attachments: MessageAttachment[];
  /** What the turn did, where that is known. */
  run?: Run;
  /** The writes that it asked for and that are held. */
  approvals: ApprovalCard[];
  /** The answer is a plan to be approved. */
  plan?: Plan;
  /** The system's own remark on the answer. */
  notice: string;
  /** The sub-agents that worked on it. */
  team?: Team;
  /** The files that it made. */
  files: ArtifactCard[];
  /** The reader has unfolded a list of files that is too long to show whole. */
  allFiles: boolean;
  /** Under which id the ended turn is stored; empty where it is not. */
  turnId?: string;
  /** How many files it changed. */
  changes: number;
  /** What the user can do about the ended turn. */
  actions: TurnAction[];
  /** What the user thinks of it. */
  rated?: 'like' | 'dislike';
  /** It stands in for a history that there isn't. */
  placeholder: boolean;

  readonly element: HTMLElement;
  /** Draws the answer of a turn that the page has followed. */
  stream?: MdStream;
  draw(): void;
}

/** The conversation, in its order. */
export const bubbles: Bubble[] = [];

/** Changes a message and draws it anew where that makes a difference. An answer is read aloud once, when it ends. */
export function change(bubble: Bubble, changes: Partial<Bubble>): void {
  const isNews = Object.entries(changes).some(([name, value]) => bubble[name as keyof Bubble] !== value);
  const wasRunning = bubble.status === 'running';
  Object.assign(bubble, changes);
  if (isNews) {
    const isUsed = bubble.element.contains(document.activeElement);
    bubble.draw();
    if (isUsed) refocus(); // the pressed button may be gone
  }
  if (!wasRunning || bubble.status === 'running') return;
  sayAloud(bubble.status === 'ok' ? messageTextOf(bubble) : bubble.meta);
}

/** What a bubble says, as it is laid out, without what stands above its code blocks. */
export function messageTextOf({ element }: Bubble): string {
  const body = element.querySelector<HTMLElement>('.plan-body, .body') ?? element;
  const heads = body.querySelectorAll<HTMLElement>('.code-head');
  for (const head of heads) head.hidden = true; // for this moment only, in which nothing is painted
  const text = body.innerText.trim();
  for (const head of heads) head.hidden = false;
  return text;
}

export function appendBubble(bubble: Bubble): void {
  bubbles.push(bubble);
  $('msgs')?.append(bubble.element);
  followSoon();
}

/** Puts older messages above the conversation. */
export function prependBubbles(older: Bubble[]): void {
  bubbles.unshift(...older);
  $('msgs')?.prepend(...older.map(({ element }) => element));
}

export function removeBubble(bubble: Bubble): void {
  const at = bubbles.indexOf(bubble);
  if (at >= 0) bubbles.splice(at, 1);
  bubble.element.remove();
}

/** Empties the conversation, its notices included. */
export function clearBubbles(): void {
  bubbles.length = 0;
  $('msgs')?.replaceChildren();
}

/** The message in whose bubble an element stands. */
export function bubbleOf(element: unknown): Bubble | undefined {
  return element instanceof Element ? bubbles.find((bubble) => bubble.element.contains(element)) : undefined;
}

/** Scripts beside the page name a message by the element of its bubble. */
export function byElement<More extends unknown[], Result>(act: (bubble: Bubble, ...more: More) => Result) {
  return (element: unknown, ...more: More): Result | undefined => {
    const bubble = bubbleOf(element);
    return bubble && act(bubble, ...more);
  };
}
