/*
 * Works out from the shared state what the user should look at, and draws it as a list with
 * buttons. attentionItems builds the entries and renderAttention shows them, or nothing when there
 * are none. The buttons change a filter in state and switch the view or redraw, except the retry,
 * which loads again.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { exactTime, type Tone } from '#kit';
import { load } from '../load.ts';
import { setView } from '../navigation.ts';
import { type RequestFilter, redraw, state } from '../state.ts';

const DAY_MS = 86_400_000;

interface AttentionItem {
  tone: Tone;
  text: string;
  /** The button, where there is something to do about it here. */
  action?: string;
  act?: () => void;
}

/** What needs doing next, the most urgent first. */
export function attentionItems(now = Date.now()): AttentionItem[] {
  const { reqNotice, requests, vms } = state;
  const rejected = requests.filter(({ status }) => status === 'rejected').length;
  // A createdAt that cannot be parsed gives NaN and is never late. The text below calls the last
  // of these the earliest, which holds only while state.requests runs from newest to oldest.
  const waiting = requests.filter(
    ({ status, createdAt }) => status === 'pending' && now - Date.parse(createdAt) > DAY_MS,
  );
  // Any status but running counts, an unknown one too, the same split that the stopped filter of
  // the cards uses.
  const stopped = vms.filter(({ status }) => status !== 'running').length;
  const unbound = vms.filter(({ appId }) => !appId).length;
  // The order written here is the order on the page. A condition that does not hold leaves false
  // in its place, which the filter at the end removes.
  const items: (AttentionItem | false)[] = [
    reqNotice !== '' && { tone: 'bad', text: reqNotice, action: '重试', act: () => void load() },
    rejected > 0 && {
      tone: 'bad',
      text: `${rejected} 张申请被驳回，可修改规格/用途后重新提交，或废弃关单`,
      action: '去处理',
      act: () => openRequests('closed'),
    },
    waiting.length > 0 && {
      tone: 'warn',
      text: `${waiting.length} 张申请等待审批超过 24 小时（最早 ${exactTime(waiting.at(-1)!.createdAt)}）`,
      action: '查看在途',
      act: () => openRequests('pending'),
    },
    stopped > 0 && {
      tone: 'warn',
      text: `${stopped} 个环境已停止，绑定应用暂时不可访问`,
      action: '只看已停止',
      act: showStopped,
    },
    unbound > 0 && { tone: 'plain', text: `${unbound} 个环境未绑定应用，部署与发布指针不可用` },
  ];
  return items.filter((item) => item !== false);
}

/**
 * The filter is set before the view changes, so that the requests are first drawn with it.
 */
function openRequests(filter: RequestFilter): void {
  state.reqFilter = filter;
  setView('requests');
}

function showStopped(): void {
  state.envFilter = 'stopped';
  redraw();
}

export function renderAttention(): TemplateResult | typeof nothing {
  const items = attentionItems();
  if (!items.length) return nothing;
  return html`
    <section class="card attention" aria-label="需要关注">
      <header class="row"><h2>需要关注</h2><span class="hint">${items.length} 项</span></header>
      <ul>
        ${items.map(
          ({ tone, text, action, act }) => html`
            <li>
              <span class="state ${tone}"><i class="mark"></i></span><span class="grow">${text}</span>
              ${action ? html`<button type="button" class="small" @click=${act}>${action}</button>` : nothing}
            </li>`,
        )}
      </ul>
    </section>`;
}
