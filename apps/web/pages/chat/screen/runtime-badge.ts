/*
 * Asks for the chat's health once and draws the answer into `badge`. A failed reply becomes `null`
 * and reads as unreachable; a missing key is reported before readiness, even if tools are listed.
 */
import { html, render } from 'lit';
import type { ChatHealth } from '#contracts/chat';
import { chatHealth } from '../../data/chat/chat.ts';
import { $ } from '../messages/index.ts';

/** Says in the page's header whether the agent can work. */
export async function showRuntimeState(): Promise<void> {
  const reply = await chatHealth();
  const badge = $('badge');
  badge?.replaceChildren();
  if (badge) render(stateText(reply.ok ? reply.data : null), badge);
}

function stateText(state: ChatHealth | null): unknown {
  if (!state) return '运行时不可达';
  if (!state.apiKeyConfigured) return html`<a href="model.html">缺 DEEPSEEK_API_KEY</a>`;
  return `运行时就绪 · ${state.tools.length} 个工具`;
}
