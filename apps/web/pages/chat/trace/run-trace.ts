import { html, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';
import { S } from '../chat-state.ts';
import { addNotice, copy } from '../messages/index.ts';
import { downloadMarkdown, traceFileName, traceMarkdown } from './trace-document.ts';

/** What each bubble's turn has done, as JSON text; asked for when somebody wants to see it. */
const TRACE = new WeakMap<HTMLElement, () => string>();

const COPIED_MS = 1500;
const state = { json: '', openedAt: 0, copied: false };
let view: Layer | undefined;

/** Gives a bubble the button that shows its turn's steps as they were recorded. */
export function offerDetails(bubble: HTMLElement, source: () => string): void {
  TRACE.set(bubble, source);
  const actions = bubble.querySelector('.msg-actions');
  if (!actions || actions.querySelector('.msg-trace')) return;
  const button = document.createElement('button');
  Object.assign(button, {
    type: 'button',
    className: 'msg-trace',
    textContent: '执行详情',
    title: '本轮执行详情（name/status/ms/input/result，已脱敏，可复制）',
    ariaLabel: '查看本轮执行详情',
  });
  button.addEventListener('click', () => openTrace(bubble));
  actions.append(button);
}

/** False for a bubble whose steps nobody knows. */
export function openTrace(bubble: HTMLElement): boolean {
  const source = TRACE.get(bubble);
  if (!source) return false;
  closeTrace();
  Object.assign(state, { json: textOf(source), openedAt: Date.now(), copied: false });
  view = layer({ label: '本轮执行详情', class: 'work-view run-trace', focus: '#traceJson', content: viewHtml });
  return true;
}

function textOf(source: () => string): string {
  try {
    return source() || JSON.stringify({ steps: [] }, null, 2);
  } catch (fault) {
    return JSON.stringify({ steps: [], error: String(fault) }, null, 2);
  }
}

export function closeTrace(): void {
  view?.close();
}

/** Saves what is shown. The document names the moment at which the user looked. */
export function exportTrace(): boolean {
  const { json, openedAt } = state;
  const { sessionId, lastUserText: title } = S;
  const at = openedAt || Date.now();
  const name = traceFileName(sessionId, at);
  const saved = downloadMarkdown(name, traceMarkdown(json, { title, sessionId, at }));
  addNotice(saved ? `执行轨迹已导出：${name}` : '导出执行轨迹失败：浏览器不允许下载');
  return saved;
}

async function copyJson(): Promise<void> {
  if (!(await copy(state.json))) return;
  state.copied = true;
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
