/*
 * Reads the gateway's health and the current model into one state and shows them as a list of
 * facts. Each load draws twice, first with the health and then with the model, so a slow answer
 * about the model doesn't hold up the rest.
 */
import { html } from 'lit';
import type { ChatHealth } from '#contracts/chat';
import { clockSeconds, facts, failureText, mount, pageState } from '#kit';
import { $, badge } from '../client/index.ts';
import { chatHealth } from '../data/chat/chat.ts';
import { modelList } from '../data/client/models.ts';

const SILENT = '本机服务未响应';
const state = { health: undefined as ChatHealth | undefined, model: '…', fault: '' };
let redraw = () => {};

export function startRuntimeState(): void {
  redraw = mount($('statusKv'), draw);
  void loadRuntimeState();
}

/** Whether the gateway has answered since the page was opened. */
export function hasConnected(): boolean {
  return state.health !== undefined;
}

export async function loadRuntimeState(): Promise<void> {
  const asked = modelList(); // slower: the gateway asks the model's vendor
  const reply = await chatHealth();
  const { ok, data } = reply;
  state.fault = ok ? '' : failureText(reply, '读取失败', SILENT);
  // Not cleared on a failure: the last facts stay on the page, the badge alone tells the fault,
  // and hasConnected remains true.
  if (ok) state.health = data;
  redraw();
  badge(state.fault || `已连接 · ${clockSeconds()}`, ok ? 'ok' : 'bad');
  // An answer without a current model empties the name; the dots stand only until the first one.
  state.model = (await asked).data?.current ?? '';
  redraw();
}

function draw() {
  if (!state.health && state.fault) {
    return pageState({
      state: 'failed',
      text: state.fault,
      more: state.fault === SILENT ? '确认客户端已启动，再重试。' : '',
      act: () => location.reload(),
    });
  }
  if (!state.health) return pageState({ state: 'loading' });
  const { runtime, dshBundled, dshSource, apiKeyConfigured, tools } = state.health;
  return facts([
    ['运行时', `${runtime || '—'} · ${dshBundled ? '随包' : dshSource || '—'}`],
    [
      '模型密钥',
      apiKeyConfigured ? html`<span class="said ok">已配置</span>` : html`<span class="said bad">未配置</span>`,
    ],
    ['工具', `${tools.length} 个（${tools.join('、')}）`],
    ['当前模型', state.model],
  ]);
}
