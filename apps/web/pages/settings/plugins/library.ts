/*
 * Shows the plugins as cards and switches them, singly or many at once. All drawing comes from one
 * shared state, so a step that alters it has to call redraw before the change is seen. A single
 * switch notes its wish, asks the gateway and then drops the wish, after which the card follows
 * the list again; switching many reads the whole list anew at the end. Until startPlugins has
 * mounted the list, redraw does nothing.
 */
import { html } from 'lit';
import type { PluginSummary } from '#contracts/plugins';
import { mount, pageState } from '#kit';
import { $, failed, showDamage } from '../../client/index.ts';
import { pluginLibrary, switchPlugin } from '../../data/client/plugins.ts';
import { ask } from './ask.ts';
import { tell } from './message.ts';
import { pluginCards } from './plugin-card.ts';

const state = {
  plugins: undefined as PluginSummary[] | undefined,
  /** Why there is no list. */
  fault: '',
  /** Switches whose change is on its way, with where they stand. */
  wanted: new Map<string, boolean>(),
  /** All of them are being switched. */
  busy: false,
};
let redraw = () => {};

/** The plugins that take part in a turn. */
export function startPlugins(): void {
  redraw = mount($('pluginList'), draw);
  $('plugEnableAll').addEventListener('click', () => bulk(true, (plugin) => !plugin.enabled));
  // Only tools are meant here: a persona that is on stays on.
  $('plugDisableAll').addEventListener('click', () =>
    bulk(false, (plugin) => plugin.enabled && plugin.kind === 'tool'),
  );
  void loadPlugins();
}

export async function loadPlugins(): Promise<void> {
  const reply = await pluginLibrary();
  state.fault = reply.ok ? '' : failed('读插件清单', reply);
  if (reply.ok) {
    state.plugins = reply.data.items;
    showDamage('plugDamage', reply.data.damage);
  } else {
    // The list read before stays, so its cards remain usable and the fault is told in the message
    // line; draw puts the fault in their place only while there is no list.
    tell(state.fault, 'bad');
  }
  redraw();
}

function draw(): unknown {
  if (!state.plugins && state.fault) return pageState({ state: 'failed', text: state.fault, act: loadPlugins });
  return pluginCards(state.plugins, state.wanted, toggle);
}

async function toggle(plugin: PluginSummary, enabled: boolean): Promise<void> {
  const { id, title, permissions } = plugin;
  if (enabled && permissions.deviceWrite && !(await askForWrites(title))) return redraw(); // the switch goes back
  state.wanted.set(id, enabled);
  redraw();
  const fault = await change(plugin, enabled);
  // Dropped only after change has put the gateway's answer into the list; sooner, a redraw in
  // between would show the old position.
  state.wanted.delete(id);
  redraw();
  if (fault) tell(`操作失败：${fault}`, 'bad');
}

/** Gives why it didn't work; the switch then goes back. */
async function change({ id, title }: PluginSummary, enabled: boolean): Promise<string> {
  const reply = await switchPlugin(id, enabled);
  if (!reply.ok) return reply.status === 0 ? '本机服务未响应' : reply.message || `HTTP ${reply.status}`;
  const now = reply.data.plugin;
  if (now) state.plugins = state.plugins?.map((plugin) => (plugin.id === id ? now : plugin));
  // The gateway can accept the switch and still leave the plugin off; that counts as a fault, with
  // the reason from its answer.
  if (enabled && now && !now.enabled) return `「${title}」没有挂载（${now.reason}）`;
  tell(`${title} 已${enabled ? '启用' : '停用'}，下一轮生效${reply.data.audit ? '' : '（审计写入失败）'}`);
  return '';
}

function askForWrites(title: string): Promise<boolean> {
  return ask({
    title: `启用「${title}」？`,
    content: html`<p>这个插件会让模型能<b>发起设备写操作</b>（启停、设定值），而且仍需在审批中心逐次批准。</p>
      <p class="hint">只在你确认它可信时启用；随时可以在上方停用。</p>`,
    action: '启用',
  });
}

/** Switches many, one after another; one that fails doesn't stop the others. */
async function bulk(enabled: boolean, isMeant: (plugin: PluginSummary) => boolean): Promise<void> {
  if (state.busy || !state.plugins) return;
  const targets = state.plugins.filter(isMeant);
  if (!targets.length) return tell('没有需要变更的插件', '');
  state.busy = true;
  const left: string[] = [];
  for (const { id, title } of targets) {
    const reply = await switchPlugin(id, enabled);
    // A reply that is ok but names no plugin counts as done; one that shows the plugin in the
    // other position counts as failed.
    if (reply.ok && (reply.data.plugin?.enabled ?? enabled) === enabled) continue;
    left.push(`「${title}」切换失败`);
    tell(left.at(-1)!, 'bad');
  }
  // The busy mark is held until the list is fresh, or a second click would pick its targets from
  // the old one.
  await loadPlugins();
  state.busy = false;
  const done = `已${enabled ? '启用' : '停用'} ${targets.length - left.length} 个插件`;
  tell([done, ...left].join('；'), left.length ? 'bad' : 'ok');
}
