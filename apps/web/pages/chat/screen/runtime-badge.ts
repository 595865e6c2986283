import { request } from '#kit';
import { $ } from '../messages/index.ts';
import { MOCK_BASE } from '../turns/chat-api.ts';

/** Says in the page's header whether the agent can work. */
export async function showRuntimeState(): Promise<void> {
  const reply = await request(`${MOCK_BASE()}/chat/health`);
  const badge = $('badge');
  if (badge) badge.textContent = stateText(reply.ok ? reply.data : null);
}

function stateText(state: { apiKeyConfigured?: boolean; tools?: unknown[] } | null): string {
  if (!state?.tools) return '运行时不可达';
  return state.apiKeyConfigured ? `运行时就绪 · ${state.tools.length} 个工具` : '缺 DEEPSEEK_API_KEY';
}
