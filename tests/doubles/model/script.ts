/*
 * Lets a test write the model's answers into the conversation itself. `modelScript` turns them
 * into text for a user message, and `nextSteps` finds that text again and picks the answer whose
 * turn it is by counting the answers already given. No position is stored, as the messages alone
 * decide it. Refusals are the exception: the same question may be repeated unchanged, so
 * `nextRefusal` counts the askings in a map that the caller keeps.
 */
import { blocksOf, type ModelBlock, type ModelRequest } from './rules.ts';

export type ModelStep =
  | string
  | { text: string; times: number }
  | { tool: string; input?: unknown }
  | { thinking: string }
  | { held: string }
  | { wait: number }
  | { hang: true }
  | { break: true }
  | { fail: string }
  | { stop: string }
  | { error: number; times?: number; message?: string; retryAfter?: number };

export function modelScript(...answers: (ModelStep | ModelStep[])[]): string {
  return `MODEL:${JSON.stringify(answers)}`;
}

/** The refusal whose turn it is when the same question comes again and again. */
export function nextRefusal(
  steps: ModelStep[],
  body: ModelRequest['body'],
  asked: Map<string, number>,
): Refusal | undefined {
  const question = JSON.stringify(body.messages);
  let before = asked.get(question) ?? 0;
  asked.set(question, before + 1);
  // Each refusal uses up its `times`, and one without `times` never runs out. With `times` of 2
  // and then 1, askings one and two get the first, the third gets the second, and the fourth gets
  // none.
  return steps.filter(isRefusal).find(({ times = Number.POSITIVE_INFINITY }) => {
    before -= times;
    return before < 0;
  });
}

type Refusal = Extract<ModelStep, { error: number }>;

function isRefusal(step: ModelStep): step is Refusal {
  return typeof step === 'object' && 'error' in step;
}

function textOf(block: ModelBlock): string {
  return block.text ?? '';
}

function isScript(text: string): boolean {
  return text.includes(MARK);
}

export function nextSteps(messages: ModelRequest['body']['messages']): ModelStep[] {
  // Assistant messages leave an empty list, which keeps the indexes equal to those of `messages`
  // and ignores scripts that the model quotes.
  const said = messages.map(({ role, content }) => (role === 'user' ? blocksOf(content).map(textOf) : []));
  const asked = said.findLastIndex((texts) => texts.some(isScript));
  const script = said[asked]?.findLastIndex(isScript) ?? 0;
  const answers = asked < 0 ? [] : answersOf(scriptIn(said[asked]![script]!));
  // an answer of which nothing stays was given too, when the user's side went on speaking after it
  const lost = (said[asked]?.length ?? 1) - 1 - script;
  const given = messages.slice(asked + 1).filter(({ role }) => role === 'assistant').length + lost;
  return (
    answers[given] ??
    said
      .at(-1)!
      .join('')
      .match(/.{1,8}/gsu) ?? ['OK']
  );
}

/** An entry that only refuses belongs to the answer after it. */
function answersOf(script: (ModelStep | ModelStep[])[]): ModelStep[][] {
  const answers: ModelStep[][] = [];
  let steps: ModelStep[] = [];
  for (const entry of script) {
    steps.push(...[entry].flat());
    // An entry of refusals alone is carried on, so `{ error: 500 }` followed by `'hi'` makes one
    // answer of two steps. Refusals left over at the end form an answer of their own.
    if (steps.every(isRefusal)) continue;
    answers.push(steps);
    steps = [];
  }
  return steps.length ? [...answers, steps] : answers;
}

const MARK = 'MODEL:[';

/** The last script of a message: earlier ones belong to quoted messages. */
function scriptIn(text: string): (ModelStep | ModelStep[])[] {
  let found = [];
  for (let at = text.indexOf(MARK); at >= 0; at = text.indexOf(MARK, at)) {
    const start = at + MARK.length - 1;
    // The search goes on behind the list, so a script quoted within a string of this one is not
    // taken for a later one.
    at = endOfList(text, start);
    found = JSON.parse(text.slice(start, at));
  }
  return found;
}

function endOfList(text: string, start: number): number {
  let depth = 0;
  // Strings are matched whole, so brackets inside them do not change the depth.
  for (const token of text.slice(start).matchAll(/"(?:[^"\\]|\\.)*"|[[\]]/g)) {
    if (token[0] === '[') depth++;
    if (token[0] === ']' && --depth === 0) return start + token.index + 1;
  }
  throw new Error(`the script has no end: ${text.slice(start, start + 80)}`);
}
