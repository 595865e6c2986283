import { html, nothing, render, type TemplateResult } from 'lit';
import { CONTINUE_TEXT, cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import { goToPage } from '../../client/index.ts';
import { S } from '../chat-state.ts';
import type { Sending, SendPayload } from '../records.ts';
import type { ArtifactInput } from './artifacts/artifact-records.ts';
import { ICON_REGEN } from './icons.ts';

interface EndedTurn {
  bubble: HTMLElement;
  jobId: string;
  sending: Sending | undefined;
  answer: string;
  artifacts: ArtifactInput[];
}

/** What the buttons under an ended turn ask for. The entry hears them on the message list. */
export type TurnAction =
  /** To send, with the bubble that makes room for the new answer. */
  | { sending: Sending; instead?: HTMLElement }
  /** To follow again. */
  | { view: EndedTurn };

export const TURN_ACTION = 'turn-action';

/** What can be done about a failed turn that only the history, or the browser, still knows. */
export function offerRetry(bubble: HTMLElement, turn: SendPayload | undefined, failure: string): void {
  const setup = /API Key|密钥/.test(failure) ? setupButton() : nothing;
  addButtons(bubble, html`${retryButton(bubble, turn, '重试这一条')} ${setup}`);
}

/** Has the newest answer made anew. */
export function offerRegenerate(bubble: HTMLElement, turn: SendPayload): void {
  addButtons(
    bubble,
    html`<button type="button" class="msg-regenerate" data-tip="重新生成" aria-label="重新生成"
      @click=${() => askAgain(bubble, turn)}>${ICON_REGEN}</button>`,
  );
}

/** A turn that was stopped can be carried on. */
export function offerContinue(view: EndedTurn): void {
  addButtons(view.bubble, continueButton(view, 'continue'));
}

/** A turn that failed can be tried again, or carried on; `keyless` when only the model's key was missing. */
export function offerWaysOn(view: EndedTurn, isPlan: boolean, keyless: boolean): void {
  addButtons(
    view.bubble,
    html`${retryButton(view.bubble, view.sending?.turn, '重试')}
      ${isPlan ? nothing : continueButton(view, 'resume')}
      ${keyless ? setupButton() : nothing}`,
  );
}

/** A turn that the page lost can be followed again. One that never reached the gateway has nothing to go back to. */
export function offerReturn(view: EndedTurn): void {
  const { bubble, jobId, sending } = view;
  const again = () => ask(bubble, jobId || !sending ? { view } : { sending, instead: bubble });
  addButtons(bubble, html`<button type="button" class="msg-resume" @click=${again}>再试一次</button>`);
}

function retryButton(
  bubble: HTMLElement,
  turn: SendPayload | undefined,
  text: string,
): TemplateResult | typeof nothing {
  if (!turn) return nothing;
  return html`<button type="button" class="msg-retry" @click=${() => askAgain(bubble, turn)}>${text}</button>`;
}

function askAgain(bubble: HTMLElement, turn: SendPayload): void {
  ask(bubble, { sending: { do: 'send', turn }, instead: bubble });
}

function setupButton(): TemplateResult {
  return html`<button type="button" class="msg-gosetup" @click=${() => goToPage('model')}>去填模型密钥</button>`;
}

const CONTINUE = {
  continue: {
    name: 'msg-continue',
    text: CONTINUE_TEXT.stop,
    ready: '带上这一轮已产出的内容接着跑（不是断点恢复，不会重跑已完成的步骤）',
    empty: '这一轮没有已产出的正文、也没有写入文件，没有可接着来的内容；请直接重新描述任务。',
  },
  resume: {
    name: 'msg-resume-cont',
    text: CONTINUE_TEXT.retry,
    ready: '带上这一轮已完成的步骤/已写文件，从失败处接着跑（不是断点恢复）',
    empty: '这一轮没有已写入的文件，无法从失败处接着来；请点「重试」把同一件事重发一次。',
  },
};

/** Goes on from what the turn had produced. Without any of that the button says why it cannot. */
function continueButton(view: EndedTurn, kind: 'continue' | 'resume'): TemplateResult {
  const { name, text, ready, empty } = CONTINUE[kind];
  const continueFrom = clipContinueFrom(view.answer);
  const written = view.artifacts.filter((artifact) => artifact.source === 'write');
  const continuePaths = cleanContinuePaths(written.map((artifact) => artifact.relPath));
  const possible = continueFrom.trim() !== '' || continuePaths.length > 0;
  const sending: Sending = { do: kind, turn: view.sending?.turn, continueFrom, continuePaths };
  const instead = kind === 'resume' ? view.bubble : undefined;
  return html`<button type="button" class=${name} ?disabled=${!possible} title=${possible ? ready : empty}
    @click=${() => ask(view.bubble, { sending, instead })}>${text}</button>`;
}

function addButtons(bubble: HTMLElement, buttons: TemplateResult): void {
  const row = bubble.querySelector('.msg-actions');
  if (!row) return;
  const group = document.createElement('span');
  group.className = 'turn-actions';
  row.append(group);
  render(buttons, group);
}

function ask(bubble: HTMLElement, action: TurnAction): void {
  if (S.busy) return;
  bubble.dispatchEvent(new CustomEvent(TURN_ACTION, { bubbles: true, detail: action }));
}
