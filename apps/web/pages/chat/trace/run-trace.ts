/*
 * Turns the recorded steps of one turn into JSON and shows them in a layer, from which they can be
 * copied or exported as Markdown. Opening fills the shared `state`, and the view, `copyJson` and
 * `exportTrace` all read from it, so they work on the same text. Only one layer is tracked at a
 * time.
 */
import { html, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';
import { S } from '../chat-state.ts';
import { addNotice, type Bubble, bubbleOf, copy, traceJson } from '../messages/index.ts';
import { downloadMarkdown, traceFileName, traceMarkdown } from './trace-document.ts';

const COPIED_MS = 1500;
const state = { json: '', openedAt: 0, copied: false };
let view: Layer | undefined;

/** Shows the steps of a message's turn as they were recorded; false where nobody knows them. */
export function openTrace({ run }: Bubble): boolean {
  if (!run) return false;
  // `view` is about to be overwritten, and the earlier layer could no longer be closed through it.
  closeTrace();
  // The JSON is made once, here: steps that arrive later show up only after opening again.
  Object.assign(state, { json: traceJson(run.steps), openedAt: Date.now(), copied: false });
  view = layer({ label: '本轮执行详情', class: 'work-view run-trace', focus: '#traceJson', content: viewHtml });
  return true;
}

globalThis.document?.addEventListener('click', ({ target }) => {
  const bubble = target instanceof Element && target.closest('.msg-trace') && bubbleOf(target);
  if (bubble) openTrace(bubble);
});

export function closeTrace(): void {
  view?.close();
}

/** Saves what is shown. The document names the moment at which the user looked. */
export function exportTrace(): boolean {
  const { json, openedAt } = state;
  const { sessionId, lastUserText: title } = S;
  // 0 means that nothing was opened yet, so the present time stands in. Closing does not reset
  // `state`, so the last steps and their time can still be exported.
  const at = openedAt || Date.now();
  const name = traceFileName(sessionId, at);
  const saved = downloadMarkdown(name, traceMarkdown(json, { title, sessionId, at }));
  addNotice(saved ? `执行轨迹已导出：${name}` : '导出执行轨迹失败：浏览器不允许下载');
  return saved;
}

async function copyJson(): Promise<void> {
  if (!(await copy(state.json))) return;
  state.copied = true;
  // A change to `state` alone draws nothing; the layer has to be told.
  view?.update();
  setTimeout(() => {
    state.copied = false;
    view?.update();
  }, COPIED_MS);
}

function viewHtml(): TemplateResult {
  return html`<header class="work-head">
      <h2 class="grow">本轮执行详情</h2>
      <button type="button" class="small" id="traceExport" title="导出为 Markdown（trace-会话-时间.md，已脱敏）"
        @click=${exportTrace}>导出</button>
      <button type="button" class="small" id="traceCopy" title="复制这段 JSON" @click=${copyJson}>
        ${state.copied ? '已复制' : '复制'}
      </button>
      <button type="button" class="small" id="traceClose" aria-label="关闭（Esc）" @click=${closeTrace}>关闭</button>
    </header>
    <pre class="work-main" id="traceJson" tabindex="0">${state.json}</pre>
    <footer class="hint">
      参数与结果已脱敏（密钥/令牌 → ***，用户目录 → ~）；只用来排查"这一步到底干了什么"。「导出」存成 Markdown，文件名 trace-会话-时间.md。
    </footer>`;
}
