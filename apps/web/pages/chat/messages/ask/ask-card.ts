/*
 * Puts a question to the user and sends back the answer or the wish to skip it. Clicks, typing and
 * page-wide keys all become actions; `act` runs them through the reducer, redraws, and starts a
 * request when the new state says that one is under way. A failed request comes back as another
 * action, while a successful one changes nothing here: the card stays until it is resolved, closed
 * or destroyed. The drawing functions below work from question and state alone.
 */
import { html, nothing, render, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';
import type { AskAnswer } from '#contracts/chat';
import { refocus } from '../../controls/refocus.ts';
import {
  type AskAction,
  type AskPanelState,
  answerPayload,
  initialState,
  keyToAction,
  type PanelOption,
  type PanelQuestion,
  reduce,
} from './chat-askpanel.ts';

interface AskPanelOptions {
  question: PanelQuestion;
  /** Like `onSkip`, fails with an error whose message the card shows. */
  onSubmit(answer: AskAnswer, question: PanelQuestion): Promise<void>;
  onSkip(question: PanelQuestion): Promise<void>;
  /**
   * Told of a CLOSE action only, before the card is taken down; `resolved` and `destroy` do not
   * call it.
   */
  onClose?(question: PanelQuestion): void;
}

export interface AskPanelController {
  question: PanelQuestion;
  getState(): AskPanelState;
  render(): void;
  setError(message: string): void;
  /** Moves the focus to where the answer is typed or sent. */
  focus(): void;
  /** The question is settled. */
  resolved(): void;
  destroy(): void;
}

type Act = (action: AskAction) => void;

/** Shows a question in `host` and listens to the keys of the whole page until the question is settled or put away. */
export function mountAskPanel(host: HTMLElement, options: AskPanelOptions): AskPanelController {
  const { question, onSubmit, onSkip } = options;
  // Replaced by the reducer's result on each action, so the closures below read the current one.
  let state = initialState(question);
  let mounted = true;

  // A request may fail after the card was destroyed; the check keeps that late error from drawing
  // into the emptied host.
  const draw = () => void (mounted && render(panelHtml(question, state, act), host));
  const destroy = () => {
    // Makes a second call harmless, as when `resolved` follows `destroy`.
    if (!mounted) return;
    mounted = false;
    // The capture flag has to match the one used when adding, or the listener would stay on the
    // page.
    document.removeEventListener('keydown', press, true);
    render(nothing, host);
    host.hidden = true;
    refocus();
  };
  const act: Act = (action) => {
    // Remembered from before the reducer runs, so that a request starts only on the step from not
    // submitting to submitting. A second Enter during a request sends nothing.
    const { submitting } = state;
    state = reduce(question, state, action);
    if (action.type === 'CLOSE') options.onClose?.(question);
    if (state.closed) return destroy();
    // The field already shows what was typed, so typing causes no redraw.
    if (action.type !== 'TEXT') draw();
    if (submitting || !state.submitting) return;
    if (action.type === 'SKIP') post(onSkip(question), '跳过失败');
    else post(onSubmit(answerPayload(question, state), question), '提交失败');
  };
  // The error's own message comes first; the fixed text stands in when that is empty.
  const post = (sent: Promise<void>, failure: string) =>
    sent.catch((fault: Error) => act({ type: 'ERROR', message: fault.message || failure }));
  const press = (event: KeyboardEvent) => {
    const field = host.querySelector('input');
    // The last argument tells the key mapping whether the key was pressed in the card's own field.
    const action = isOthers(event, field) ? undefined : keyToAction(event.key, state, event.target === field);
    if (!action) return;
    // Reached only by keys that became an action; the others keep their usual effect.
    event.preventDefault();
    act(action);
    // Runs after `act` has redrawn, so `.cursor` is already on the new option. A single choice
    // leads on to the text field, if there is one; a multiple choice stays in the list.
    if (action.type === 'TOGGLE' && field && !question.multiSelect) field.focus();
    else if (action.type === 'TOGGLE' || action.type === 'MOVE') host.querySelector<HTMLElement>('.cursor')?.focus();
  };

  document.addEventListener('keydown', press, true); // before the composer, which empties itself on Enter
  host.hidden = false;
  draw();
  return {
    question,
    // Gives a copy, so assigning to its fields does not alter the panel's state.
    getState: () => ({ ...state }),
    render: draw,
    setError: (message) => act({ type: 'ERROR', message }),
    // The first match in the document wins: the field if there is one, otherwise the confirm
    // button.
    focus: () => host.querySelector<HTMLElement>('input, .ask-confirm')?.focus(),
    resolved: () => act({ type: 'RESOLVED' }),
    destroy,
  };
}

/** Keys of an input method, shortcuts, and what another field, button or dialog does with a key of its own. */
function isOthers(event: KeyboardEvent, field: HTMLElement | null): boolean {
  const { target, key } = event;
  if (event.isComposing || event.ctrlKey || event.altKey || event.metaKey) return true;
  if (!(target instanceof HTMLElement) || target === field) return false;
  if (target.closest('dialog, [popover]')) return true;
  // An empty field elsewhere lets its keys through, so options can be chosen from an empty
  // composer. Once it holds text it keeps them all but Escape.
  if ('value' in target && target.matches('input, textarea, select')) return target.value !== '' && key !== 'Escape';
  // Enter on a focused button or link is its own click. Options are excepted because Enter on them
  // is the card's to interpret.
  return key === 'Enter' && target.closest('button:not([role="option"]), a, summary') !== null;
}

/**
 * The default `act` does nothing, so the card can be drawn from a state without being mounted.
 */
export function panelHtml(question: PanelQuestion, state: AskPanelState, act: Act = () => {}): TemplateResult {
  const { header, options, allowFreeText, multiSelect } = question;
  return html`<div class="ask-card" role="dialog" aria-label="需要你确认">
    ${header ? html`<div class="ask-header">${header}</div>` : nothing}
    <div class="ask-question">${question.question}</div>
    ${
      options.length
        ? html`<div class="ask-options" role="listbox" aria-label="选项" aria-multiselectable=${multiSelect}>
          ${options.map((option, index) => optionHtml(option, index, state, act))}
        </div>`
        : nothing
    }
    ${allowFreeText ? fieldHtml(state, act) : nothing}
    ${state.error ? html`<div class="ask-error" role="alert">${state.error}</div>` : nothing}
    ${footHtml(question, state, act)}
  </div>`;
}

/**
 * `index` is the zero-based position that cursor and selection use; the number printed is the
 * option's own `index` field.
 */
function optionHtml(option: PanelOption, index: number, state: AskPanelState, act: Act): TemplateResult {
  return html`<button
    type="button"
    class="ask-option ${index === state.cursor ? 'cursor' : ''}"
    role="option"
    aria-selected=${state.selected.includes(index)}
    @click=${() => act({ type: 'TOGGLE', index })}
  >
    <span class="ask-number">${option.index}</span>
    <span class="ask-text">
      <span class="ask-label">${option.label}</span>
      ${index === 0 ? html`<span class="ask-first">（推荐先看这个）</span>` : nothing}
      ${option.description ? html`<span class="ask-description">${option.description}</span>` : nothing}
    </span>
  </button>`;
}

/**
 * `live` compares with what the field really holds. Typing is not redrawn, so after 'ab' a state
 * reset to '' would look unchanged to lit and the field would keep 'ab'.
 */
function fieldHtml({ text }: AskPanelState, act: Act): TemplateResult {
  return html`<input
    type="text"
    class="ask-field"
    placeholder="输入你的答案（可补充说明）"
    aria-label="输入你的答案"
    autocomplete="off"
    .value=${live(text)}
    @input=${(event: Event) => act({ type: 'TEXT', text: (event.target as HTMLInputElement).value })}
  />`;
}

/**
 * On page 1 of 3 the main button reads '下一题', on page 3 of 3 '确认'; both send the same action. Both
 * buttons are disabled during a request.
 */
function footHtml({ page }: PanelQuestion, { submitting }: AskPanelState, act: Act): TemplateResult {
  return html`<div class="ask-foot">
    <span class="ask-pager" aria-label="第 ${page.index} 题，共 ${page.total} 题">‹ ${page.index}/${page.total} ›</span>
    <button type="button" class="quiet" ?disabled=${submitting} @click=${() => act({ type: 'SKIP' })}>跳过</button>
    <button
      type="button"
      class="primary ask-confirm"
      ?disabled=${submitting}
      @click=${() => act({ type: 'SUBMIT' })}
    >${page.index < page.total ? '下一题' : '确认'}</button>
  </div>`;
}
