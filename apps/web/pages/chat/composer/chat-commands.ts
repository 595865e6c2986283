import { failureText, saveFile, tellShell, toast } from '#kit';
import { exportedSession } from '../../data/chat/sessions.ts';
import { S } from '../chat-state.ts';
import { addMsg } from '../messages/index.ts';
import { switchPlan } from '../plan/chat-plan.ts';
import type { TriggerItem, TriggerProvider } from './chat-trigger.ts';
import { defaultNewSession } from './chat-usage.ts';
import { openModelLayer } from './model-layer.ts';

export * from './model-layer.ts';

type CommandId = 'new-session' | 'stop' | 'export' | 'model' | 'plan' | 'help';

interface Command extends TriggerItem {
  id: CommandId;
  /** What else finds it: English, and the label's sound. */
  keys: string[];
}

/** In the order of the menu. */
export const COMMANDS: readonly Command[] = [
  { id: 'new-session', label: '/新会话', icon: '＋', sub: '开一个新会话（Ctrl+N）', keys: ['new', 'xinhui'] },
  { id: 'stop', label: '/停止', icon: '■', sub: '停止当前这一轮（等价点「停止」）', keys: ['stop', 'tingzhi'] },
  { id: 'export', label: '/导出', icon: '⤓', sub: '把本会话导出为 JSON', keys: ['export', 'daochu'] },
  { id: 'model', label: '/模型', icon: '◎', sub: '切换模型（下一轮生效）', keys: ['model', 'moxing'] },
  { id: 'plan', label: '/计划', icon: '▤', sub: '切换「先看计划」（本会话）', keys: ['plan', 'jihua'] },
  { id: 'help', label: '/帮助', icon: '？', sub: '快捷键说明', keys: ['help', 'bangzhu'] },
];

export const HELP_URL = 'help.html#shortcuts';

/** The commands whose name, id or keys hold the query, with why some can't be used now. */
export function filterCommands(query: string, { busy = false, hasSession = true, planOn = false } = {}): TriggerItem[] {
  const wanted = query.trim().toLowerCase().replace(/^\//, '');
  const matches = ({ label, id, keys }: Command) => [label, id, ...keys].some((name) => name.includes(wanted));
  return COMMANDS.filter(matches).map(({ keys, ...row }) => {
    const reason = missing(row.id, busy, hasSession);
    const state = row.id === 'plan' ? `当前：${planOn ? '开' : '关'}` : '';
    return { ...row, hint: reason || state, disabled: reason !== '' };
  });
}

function missing(id: CommandId, busy: boolean, hasSession: boolean): string {
  if (id === 'stop' && !busy) return '当前没有在跑的任务';
  return id === 'export' && !hasSession ? '还没有会话' : '';
}

/** What belongs to the turns, which the composer doesn't know. */
const hooks = { stop: (): unknown => undefined };

export function setCommandHooks(given: Partial<typeof hooks>): typeof hooks {
  return Object.assign(hooks, given);
}

export function createCommandProvider(): TriggerProvider {
  return {
    // A bare "/" may be the start of a path: Enter still sends it.
    autoSelect: (query) => query.trim() !== '',
    load: (query) => ({
      items: filterCommands(query, {
        busy: S.busy,
        hasSession: S.sessionId !== '',
        planOn: S.chosen.plan,
      }),
      emptyText: '没有匹配的命令',
    }),
    pick({ id }, { input, start, end }) {
      input.setRangeText('', start, end, 'end'); // a command is no part of the message
      void runCommand(id as CommandId);
    },
  };
}

export function runCommand(id: CommandId): unknown {
  switch (id) {
    case 'new-session':
      return defaultNewSession();
    case 'stop':
      return S.busy ? hooks.stop() : toast('当前没有在跑的任务');
    case 'export':
      return exportSession();
    case 'model':
      return openModelLayer();
    case 'plan':
      return togglePlan(S.sessionId);
    case 'help':
      return openShortcutsHelp();
  }
}

/** Whether the session's next messages ask for a plan first. */
export function togglePlan(sessionId: string): boolean {
  const on = switchPlan(sessionId, !S.chosen.plan);
  toast(on ? '已开「先看计划」：这一轮只出计划，确认后才动手' : '已关「先看计划」');
  return on;
}

/** Saves the session as a file. */
export async function exportSession(): Promise<void> {
  const id = S.sessionId;
  if (!id) return void addMsg('bot', '还没有会话可导出。', '导出');
  const reply = await exportedSession(id);
  if (!reply.ok) return toast(`导出失败：${failureText(reply)}`, 'bad');
  saveFile(`${id}.json`, new Blob([JSON.stringify(reply.body, null, 2)], { type: 'application/json' }));
}

/** The frame page has an overlay for them; without a frame they stand in the user guide. */
function openShortcutsHelp(): void {
  if (window.parent !== window) tellShell({ type: 'davudov:shortcuts' });
  else window.open(HELP_URL, '_blank', 'noopener');
}
