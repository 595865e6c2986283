import type { ChatHealth } from '#contracts/chat';
import { chatHealth } from '../../data/chat.ts';
import { $ } from '../messages/index.ts';

/** Says in the page's header whether the agent can work. */
export async function showRuntimeState(): Promise<void> {
  const reply = await chatHealth();
  const badge = $('badge');
  if (badge) badge.textContent = stateText(reply.ok ? reply.data : null);
}

function stateText(state: ChatHealth | null): string {
  if (!state) return '运行时不可达';
  return state.apiKeyConfigured ? `运行时就绪 · ${state.tools.length} 个工具` : '缺 DEEPSEEK_API_KEY';
}
