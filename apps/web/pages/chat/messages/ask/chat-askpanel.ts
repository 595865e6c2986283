/*
 * Holds the question panel's logic as pure functions that touch neither the DOM nor the network.
 * `normalizeQuestion` fills the gaps of a loosely typed question, `initialState` begins a state
 * for it, and `reduce` gives the next state for an action, which `keyToAction` can derive from a
 * key. `answerPayload` and `selectionLabel` turn the choice into data and into words. Options
 * count from 0 in the state, but from 1 in the payload and the words.
 */
import type { AskAnswer, AskOption, AskQuestion } from '#contracts/chat';

/** A question as the panel shows it. */
export interface PanelQuestion {
  id: string;
  status: string;
  header: string;
  question: string;
  options: PanelOption[];
  allowFreeText: boolean;
  multiSelect: boolean;
  page: { index: number; total: number };
}

export interface PanelOption extends AskOption {
  /** Counted from 1. */
  index: number;
}

/** `cursor` and `selected` count the options from 0. */
export interface AskPanelState {
  qid: string;
  cursor: number;
  /**
   * Ascending and without duplicates, as `toggle` keeps it; in single choice it holds one entry at
   * most.
   */
  selected: number[];
  text: string;
  /** An answer or a skip is on its way to the gateway. */
  submitting: boolean;
  error: string;
  /** Put away by the user, or settled. */
  closed: boolean;
}

export type AskAction =
  | { type: 'OPEN' | 'SUBMIT' | 'SKIP' | 'RESOLVED' | 'CLOSE' }
  | { type: 'TOGGLE'; index: number }
  | { type: 'MOVE'; delta: number }
  | { type: 'TEXT'; text: string }
  | { type: 'ERROR'; message: string };

const MOST_OPTIONS = 9; // one for each digit key

/** Nothing for an input without a question text. */
export function normalizeQuestion(asked: Partial<AskQuestion> | null | undefined): PanelQuestion | undefined {
  const question = asked?.question?.trim();
  if (!asked || !question) return undefined;
  // `|| 1` catches a missing, zero or non-numeric total, and the maximum catches a negative one.
  const total = Math.max(1, Number(asked.page?.total) || 1);
  // The page index is held between 1 and the total, so page 5 of 3 becomes 3. Free text is allowed
  // unless it is refused by an explicit `false`.
  return {
    id: asked.id ?? '',
    status: asked.status ?? 'waiting',
    header: asked.header?.trim() ?? '',
    question,
    options: (asked.options ?? []).slice(0, MOST_OPTIONS).map(panelOption),
    allowFreeText: asked.allowFreeText !== false,
    multiSelect: asked.multiSelect === true,
    page: { total, index: Math.min(total, Math.max(1, Number(asked.page?.index) || 1)) },
  };
}

function panelOption(option: Partial<AskOption>, at: number): PanelOption {
  const label = option.label?.trim() || `选项 ${at + 1}`;
  const description = option.description?.trim() ?? '';
  // The label is never empty here, so the value falls back to something that can be read.
  return { index: at + 1, label, description, value: option.value?.trim() || label };
}

export function initialState(question: PanelQuestion): AskPanelState {
  return { qid: question.id, cursor: 0, selected: [], text: '', submitting: false, error: '', closed: false };
}

/** The panel's next state. An action that doesn't fit the state changes nothing. */
export function reduce(question: PanelQuestion, state: AskPanelState, action: AskAction): AskPanelState {
  // These four come before the `submitting` check because they must work while a request is under
  // way: RESOLVED and ERROR are what end it. ERROR leaves the choice and the text alone, so the
  // user can send them again.
  switch (action.type) {
    case 'OPEN':
      return initialState(question);
    case 'RESOLVED':
      return { ...state, submitting: false, closed: true };
    case 'CLOSE':
      return { ...state, closed: true };
    case 'ERROR':
      return { ...state, submitting: false, error: action.message || '提交失败，请重试' };
  }
  // While an answer or a skip is on its way, the choice stays as it was sent and no second request
  // is begun.
  if (state.submitting) return state;
  switch (action.type) {
    case 'TOGGLE':
      return state.closed || !question.options[action.index] ? state : toggle(question, state, action.index);
    case 'MOVE': {
      const last = question.options.length - 1;
      // The outer maximum must be 0: without options `last` is -1, and the cursor still ends at 0.
      return { ...state, cursor: Math.max(0, Math.min(last, state.cursor + action.delta)) };
    }
    case 'TEXT':
      return { ...state, text: action.text };
    case 'SKIP':
      return { ...state, submitting: true, error: '' };
    case 'SUBMIT':
      if (state.selected.length || state.text.trim()) return { ...state, submitting: true, error: '' };
      return { ...state, error: question.allowFreeText ? '先选一项，或输入你的答案' : '先选一项' };
  }
}

function toggle(question: PanelQuestion, state: AskPanelState, index: number): AskPanelState {
  // If filtering removes nothing, the option was not chosen yet and is added; otherwise `others`
  // is already the result. With [0, 2], toggling 1 gives [0, 1, 2] and toggling 2 gives [0].
  const others = state.selected.filter((other) => other !== index);
  const added = others.length === state.selected.length ? [...others, index].sort((a, b) => a - b) : others;
  return { ...state, cursor: index, selected: question.multiSelect ? added : [index], error: '' };
}

/** What a key does. `typing`: the user is in the panel's text field, which takes most keys itself. */
export function keyToAction(key: string, state: AskPanelState, typing: boolean): AskAction | undefined {
  if (state.closed) return undefined;
  // Escape and Enter are tested before `typing`, so they also work from the text field, while
  // digits and arrows are left to it.
  if (key === 'Escape') return { type: 'CLOSE' };
  if (key === 'Enter') return { type: 'SUBMIT' };
  if (typing) return undefined;
  // Key 3 gives index 2. A digit beyond the last option still yields an action, which `reduce`
  // ignores.
  if (/^[1-9]$/.test(key)) return { type: 'TOGGLE', index: Number(key) - 1 };
  if (key === 'ArrowDown') return { type: 'MOVE', delta: 1 };
  return key === 'ArrowUp' ? { type: 'MOVE', delta: -1 } : undefined;
}

/** What was chosen, in words. `selected` counts from 0. */
export function selectionLabel(
  question: { options: { label: string }[] },
  choice: { selected: number[]; text: string },
): string {
  // Drops indexes that have no option, which is what lets the next line use `!`.
  const chosen = choice.selected.filter((index) => question.options[index]);
  const options = chosen.map((index) => `${index + 1}) ${question.options[index]!.label}`).join('、');
  const text = choice.text.trim();
  if (options && text) return `${options}；补充：${text}`;
  return options || text || '（未作答）';
}

export function answerPayload(question: PanelQuestion, { selected, text }: AskPanelState): AskAnswer {
  return { qid: question.id, optionIndexes: selected.map((index) => index + 1), text: text.trim() };
}
