import { html, nothing, render, type TemplateResult } from 'lit';
import { CONTINUE_TEXT, cleanContinuePaths, clipContinueFrom } from '#contracts/continue-context';
import { clockTime, tellShell } from '../../kit/index.ts';
import { type ArtifactInput, elapsedText, friendlyError, ICON_REGEN } from '../messages/index.ts';
import { type CachedArtifact, remember } from './chat-cache.ts';
import type { RunView } from './chat-run.ts';
import { announce } from './chat-session.ts';
import { S } from './chat-state.ts';

/** How a turn ended, from its `done` event or from the summary of a job that had already ended. */
export interface RunInfo {
  /** The whole answer; the streamed one when absent. */
  answer?: string;
  /** `cancelled` when the user stopped the turn. */
  error?: string | null;
  seq?: number;
  elapsedMs?: number;
  /** The answer is a plan, or the turn was to make one. */
  plan?: boolean;
  artifacts?: ArtifactInput[];
}

/** What the buttons of an ended turn ask for. The entry hears them on the message list and sends. */
export type TurnAction =
  | { do: 'retry' }
  | { do: 'continue' | 'resume'; continueFrom: string; continuePaths: string[] }
  | { do: 'send'; text: string }
  | { do: 'reattach'; view: RunView };

export const TURN_ACTION = 'turn-action';

/** Draws the end of a turn: its answer, how it went, and what the user can do now. */
export function showOutcome(view: RunView, ok: boolean, info: RunInfo): void {
  if (info.artifacts?.length) {
    view.setArtifacts(info.artifacts);
    announce('artifacts-updated', { count: info.artifacts.length });
  }
  const answer = info.answer || view.answer;
  if (answer || ok) view.showAnswer(answer || '（后台任务已结束，没有输出）');
  view.setMark(ok ? 'done' : 'failed');
  if (ok) {
    showSuccess(view, info, Boolean(info.plan && answer));
    remember('bot', answer, '', view.artifacts as CachedArtifact[]);
  } else if (info.error === 'cancelled') showStopped(view, info);
  else showFailure(view, info);
}

function showSuccess(view: RunView, info: RunInfo, isPlan: boolean): void {
  const away = view.mode === 'attach';
  const steps = view.steps().length;
  const time = clockTime();
  view.setTime(`用时 ${elapsedText(info.elapsedMs || view.elapsed())}`);
  if (isPlan) {
    view.setStatus(away ? '计划已出（后台任务，未执行）' : '计划已出 · 等你确认');
    view.meta.textContent = `计划 · ${time}`;
  } else {
    view.setStatus(away ? '已完成（后台任务）' : '已完成');
    view.meta.textContent = steps ? `执行了 ${steps} 步 · ${time}` : time;
  }
  for (const older of document.querySelectorAll('.msg-regenerate')) older.remove(); // only the newest can be made anew
  if (!isPlan && S.lastUserText) {
    addButtons(
      view,
      html`<button type="button" class="msg-regenerate" data-tip="重新生成" aria-label="重新生成"
      @click=${() => ask(view, { do: 'retry' })}>${ICON_REGEN}</button>`,
    );
  }
}

function showStopped(view: RunView, info: RunInfo): void {
  view.setStatus('已停止');
  view.setTime(`用时 ${Math.round((info.elapsedMs || view.elapsed()) / 1000)} 秒`);
  view.meta.textContent = '已停止（服务端子进程已结束）';
  if (!info.plan) addButtons(view, continueButton(view, 'continue'));
}

function showFailure(view: RunView, info: RunInfo): void {
  const error = info.error ?? '';
  const text = `✗ ${friendlyError(error)}`;
  view.setStatus('执行失败');
  view.setTime('');
  view.meta.textContent = text;
  remember('bot', text);
  addButtons(
    view,
    html`<button type="button" class="msg-retry" @click=${() => ask(view, { do: 'retry' })}>重试</button>
      ${info.plan ? nothing : continueButton(view, 'resume')}
      ${
        /missing_api_key|no_api_key/i.test(error)
          ? html`<button type="button" class="msg-gosetup" @click=${goToModelSettings}>去填模型密钥</button>`
          : nothing
      }`,
  );
}

/** The frame page shows its model and key settings. */
export const goToModelSettings = () => tellShell({ type: 'davudov:goto', view: 'model' });

/** The connection to the turn is gone for good; the turn itself may still run. */
export function showBrokenOff(view: RunView, reason: string): void {
  view.setMark('failed');
  view.setStatus('接回失败');
  view.setTime('');
  view.meta.textContent = `✗ ${reason}`;
  const again = () => ask(view, { do: 'reattach', view });
  addButtons(view, html`<button type="button" class="msg-resume" @click=${again}>再试一次</button>`);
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
function continueButton(view: RunView, kind: 'continue' | 'resume'): TemplateResult {
  const { name, text, ready, empty } = CONTINUE[kind];
  const continueFrom = clipContinueFrom(view.answer);
  const written = view.artifacts.filter((artifact) => artifact.source === 'write');
  const continuePaths = cleanContinuePaths(written.map((artifact) => artifact.relPath));
  const possible = continueFrom.trim() !== '' || continuePaths.length > 0;
  return html`<button type="button" class=${name} ?disabled=${!possible} title=${possible ? ready : empty}
    @click=${() => ask(view, { do: kind, continueFrom, continuePaths })}>${text}</button>`;
}

function addButtons(view: RunView, buttons: TemplateResult): void {
  const row = view.bubble.querySelector('.msg-actions');
  if (!row) return;
  const group = document.createElement('span');
  group.className = 'turn-actions';
  row.append(group);
  render(buttons, group);
}

function ask(view: RunView, action: TurnAction): void {
  if (S.busy) return;
  view.bubble.dispatchEvent(new CustomEvent(TURN_ACTION, { bubbles: true, detail: action }));
}
