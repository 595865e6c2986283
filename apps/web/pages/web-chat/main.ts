/*
 * Mounts the chat page and starts it. The redraw function goes to `drawWith`, so that later calls
 * of `change` draw `page` again. The model's settings, the list and the first conversation are
 * then read one after the other. `page` joins the list, the bubbles and the composer, whose
 * questions go to `send` and come back as changes of `state`.
 */
import { html, nothing } from 'lit';
import { mount } from '#kit';
import { $ } from '../client/dom.ts';
import { webChatFault, webChatModel } from '../data/chat/web-chat.ts';
import { sessionList } from './list.ts';
import { loadSessions, openSession } from './sessions.ts';
import { type Bubble, change, drawWith, hint, state, UNKEPT } from './state.ts';
import { retryLast, send } from './turns.ts';

// Only the parameter's presence counts: `?embed=1` and a bare `?embed` both set the class.
document.documentElement.classList.toggle('embedded', new URLSearchParams(location.search).has('embed'));
// Has to come before `start`: until a redraw function is handed over, `change` alters the state
// but draws nothing.
drawWith(mount($('web-chat'), page));
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape' && state.listOpen) showList(false);
});
void start();

async function start(): Promise<void> {
  await loadModel();
  await loadSessions();
  // With no conversation in the list the id is empty, and `openSession` returns without asking the
  // server.
  await openSession(state.sessions[0]?.id ?? '');
}

async function loadModel(): Promise<void> {
  const reply = await webChatModel();
  // `ready` turns true only here. On the other path it stays false, which keeps `send` and
  // `retryLast` from asking and the question cards from showing.
  if (reply.ok && reply.data.configured) {
    const { model, base } = reply.data;
    return change({ ready: true, modelLine: `模型：${model || '默认'} · ${base ?? ''}` });
  }
  change({ modelLine: '未配置模型（服务端 WEB_LLM_BASE / WEB_LLM_KEY）' });
  // Status 0 shows the fault of the request itself; any other failure, like a reply without a
  // configured model, shows the text about the server's settings.
  const isAway = reply.status === 0;
  hint(isAway ? webChatFault(reply, '') : 'Web 版对话尚未启用：先在服务器配置模型地址与密钥。', true);
}

function showList(listOpen: boolean): void {
  change({ listOpen });
  // Focus follows the list: into it when it opens, back to the button that opens it when it
  // closes.
  $(listOpen ? 'new' : 'listButton').focus();
}

function page() {
  const { listOpen, modelLine } = state;
  return html`${sessionList()}
    <div class="mask" ?hidden=${!listOpen} @click=${() => showList(false)}></div>
    <section class="chat">
      <header class="row">
        <button type="button" id="listButton" class="small" title="会话列表" aria-expanded=${listOpen}
          @click=${() => showList(!listOpen)}>会话</button>
        <h1 class="cut">Tarnello · Web 对话</h1>
        <span class="grow cut hint" title=${modelLine}>${modelLine}</span>
        <a class="back" href="/shell.html">返回控制台</a>
      </header>
      <div id="conversation" role="log" aria-live="off" aria-label="对话" tabindex="0">
        ${state.bubbles.length ? state.bubbles.map(bubble) : empty()}
      </div>
      ${composer()}
    </section>`;
}

/** What a model can answer that sees none of the station's data. */
const FIRST_QUESTIONS = [
  ['查故障原因', '潜污泵频繁启停可能有哪些原因？按可能性排序，说明怎么逐一排查。'],
  ['写巡检表', '给地铁站水泵房写一份每日巡检表：检查项、正常范围、异常时怎么办。'],
  ['理交接班要点', '交接班时要说清楚哪些设备情况？给一份可以照着填的模板。'],
  ['看懂系统', '用大白话解释 BAS、FAS、SCADA 各管什么、怎么配合。'],
] as const;

function empty() {
  const card = ([title, question]: (typeof FIRST_QUESTIONS)[number]) => html`
    <button type="button" class="card" ?disabled=${state.sending} @click=${() => send(question)}>
      <strong>${title}</strong><span>${question}</span>
    </button>`;
  return html`
    <div class="first">
      <p>还没有对话。在下面问第一个问题，历史会自动存到服务端。</p>
      ${state.ready ? html`<div class="question-cards">${FIRST_QUESTIONS.map(card)}</div>` : nothing}
    </div>`;
}

/**
 * Only a failed bubble in last place offers the retry, because `retryLast` cuts the bubbles back
 * to the last question. Of four bubbles, only the one at index 3 can have it.
 */
function bubble({ role, text, failed, unkept }: Bubble, at: number) {
  const name = role === 'user' ? '我' : failed ? 'Tarnello · 这一条没成功' : 'Tarnello';
  return html`<article class="bubble ${role} ${failed ? 'failed' : ''}">
    <h2>${name}</h2>
    <div class="text">${text}</div>
    ${unkept ? html`<p class="hint">${UNKEPT}</p>` : nothing}
    ${
      failed && at === state.bubbles.length - 1
        ? html`<button type="button" class="small" ?disabled=${!state.ready || state.sending}
            @click=${retryLast}>重试这一条</button>`
        : nothing
    }
  </article>`;
}

function composer() {
  const submit = (event?: Event) => {
    event?.preventDefault();
    const field = $<HTMLTextAreaElement>('question');
    // The field is emptied only when `send` has taken the question. If it refuses, for instance
    // while an answer is pending, the typed text stays.
    if (send(field.value)) field.value = '';
  };
  const keys = (event: KeyboardEvent) => {
    // Enter alone stays a line break; Ctrl or Cmd with Enter sends, except while an input method
    // is composing.
    if (event.key === 'Enter' && (event.ctrlKey || event.metaKey) && !event.isComposing) submit(event);
  };
  const { text, bad } = state.hint;
  return html`<form class="composer" @submit=${submit}>
    <div class="row">
      <textarea id="question" class="grow" rows="3" placeholder="输入问题，Ctrl+Enter 发送" aria-label="问题"
        @keydown=${keys}></textarea>
      <button class="primary" ?disabled=${!state.ready || state.sending}>发送</button>
    </div>
    <p class="hint ${bad ? 'bad' : ''}" role="status">${text}</p>
  </form>`;
}
