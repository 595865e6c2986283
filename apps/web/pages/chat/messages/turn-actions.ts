import { html, nothing, type TemplateResult } from 'lit';
import { CONTINUE_TEXT, cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import { goToPage } from '../../client/index.ts';
import { S } from '../chat-state.ts';
import type { Sending, SendPayload } from '../records.ts';
import type { ArtifactCard } from './artifacts/artifact-records.ts';
import { ICON_REGEN } from './icons.ts';

/** Something that can be done about an ended turn. */
export interface TurnAction {
  kind: 'regenerate' | 'retry' | 'continue' | 'resume' | 'follow' | 'setup';
  text: string;
  tip?: string;
  /** Why it cannot be done. */
  refused?: string;
  /** What is sent. To follow a turn again needs nothing. */
  sending?: Sending;
}

/** Has the newest answer made anew. */
export function regenerate(turn: SendPayload): TurnAction {
  return { kind: 'regenerate', text: '重新生成', sending: { do: 'send', turn } };
}

/** Nobody can ask a question again that isn't known. */
export function retry(turn: SendPayload | undefined, text = '重试'): TurnAction[] {
  return turn ? [{ kind: 'retry', text, sending: { do: 'send', turn } }] : [];
}

/** What can be done about a failed turn that only the history, or the browser, still knows. */
export function retryStored(turn: SendPayload | undefined, failure: string): TurnAction[] {
  return [...retry(turn, '重试这一条'), ...(/API Key|密钥/.test(failure) ? [SETUP] : [])];
}

/** Only the model's key is missing. */
export const SETUP: TurnAction = { kind: 'setup', text: '去填模型密钥' };

/** A turn that the page lost can be followed again. One that never reached the gateway is sent once more. */
export function followAgain(jobId: string, sending: Sending | undefined): TurnAction {
  return { kind: 'follow', text: '再试一次', sending: jobId ? undefined : sending };
}

const CONTINUE = {
  continue: {
    text: CONTINUE_TEXT.stop,
    ready: '带上这一轮已产出的内容接着跑（不是断点恢复，不会重跑已完成的步骤）',
    empty: '这一轮没有已产出的正文、也没有写入文件，没有可接着来的内容；请直接重新描述任务。',
  },
  resume: {
    text: CONTINUE_TEXT.retry,
    ready: '带上这一轮已完成的步骤/已写文件，从失败处接着跑（不是断点恢复）',
    empty: '这一轮没有已写入的文件，无法从失败处接着来；请点「重试」把同一件事重发一次。',
  },
};

/** Goes on from what a stopped or failed turn had produced. Without any of that the button says why it cannot. */
export function goOn(
  kind: 'continue' | 'resume',
  { text: answer, files }: { text: string; files: ArtifactCard[] },
  turn: SendPayload | undefined,
): TurnAction {
  const { text, ready, empty } = CONTINUE[kind];
  const continueFrom = clipContinueFrom(answer);
  const written = files.filter(({ source }) => source === 'write');
  const continuePaths = cleanContinuePaths(written.map(({ relPath }) => relPath));
  const possible = continueFrom.trim() !== '' || continuePaths.length > 0;
  return {
    kind,
    text,
    tip: ready,
    refused: possible ? '' : empty,
    sending: { do: kind, turn, continueFrom, continuePaths },
  };
}

/** The class of each button. */
const NAMES: Record<TurnAction['kind'], string> = {
  regenerate: 'msg-regenerate',
  retry: 'msg-retry',
  continue: 'msg-continue',
  resume: 'msg-resume-cont',
  follow: 'msg-resume',
  setup: 'msg-gosetup',
};

/** Told on the message list, where the entry hears it. */
export const TURN_ACTION = 'turn-action';

export function turnActions(actions: TurnAction[]): TemplateResult | typeof nothing {
  return actions.length ? html`<span class="turn-actions">${actions.map(button)}</span>` : nothing;
}

function button(action: TurnAction): TemplateResult {
  const { kind, text, tip, refused } = action;
  const press = ({ currentTarget }: Event) => {
    if (kind === 'setup') goToPage('model');
    else if (!S.busy) currentTarget!.dispatchEvent(new CustomEvent(TURN_ACTION, { bubbles: true, detail: action }));
  };
  if (kind === 'regenerate') {
    return html`<button type="button" class=${NAMES[kind]} data-tip=${text} aria-label=${text} @click=${press}
      >${ICON_REGEN}</button>`;
  }
  return html`<button type="button" class=${NAMES[kind]} ?disabled=${Boolean(refused)} title=${refused || tip || nothing}
    @click=${press}>${text}</button>`;
}
