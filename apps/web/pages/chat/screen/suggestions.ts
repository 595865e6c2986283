/*
 * Offers ready-made questions in two places, the empty conversation and the side column, and both
 * send through `sendText` as if the words were a message. The cards take their question from the
 * list below, the side buttons from their own text.
 */
import { html, render } from 'lit';
import { uncoverChat } from '../dock/panel.ts';
import { $, clearAskNotices, clearBubbles } from '../messages/index.ts';
import { sendText } from '../turns/composer.ts';

/**
 * Title and question: the title is only a label, so a click on 出接口文档 sends the longer sentence
 * beside it.
 */
const FIRST_QUESTIONS = [
  ['先看有哪些数据', '站里现在有哪些设备、物模型、能力可以用？'],
  ['做个监控页', '用 03-12 的实时数据做一个水泵监控网页，给我 HTML/JS'],
  ['出接口文档', '把这 5 个能力生成一份接口文档，含请求/响应示例'],
  ['接到鸿蒙页', '鸿蒙页面上显示水位，给一段 ArkTS'],
] as const;

/** What an empty conversation offers; the first turn takes its place. */
export function renderEmptyState(): void {
  clearAskNotices();
  const block = document.createElement('div');
  block.className = 'empty-state';
  render(
    html`<h1>Tarnello · 把物联数据做成应用</h1>
      <p>先让我取数，再让我出方案或代码。Web、CS 客户端、鸿蒙/安卓 APP 都可以。</p>
      <div class="question-cards">
        ${FIRST_QUESTIONS.map(
          ([title, question]) => html`<button type="button" class="card" @click=${() => sendText(question)}>
            <strong>${title}</strong><span>${question}</span>
          </button>`,
        )}
      </div>`,
    block,
  );
  clearBubbles();
  $('msgs')?.append(block);
}

/** The questions beside the chat. */
export function bindSuggestions(): void {
  $('side')?.addEventListener('click', (event) => {
    const button = (event.target as Element).closest('.suggestion');
    if (!button) return;
    uncoverChat();
    // The visible words are the message itself, so rewording such a button changes what is sent.
    sendText(button.textContent.trim());
  });
}
