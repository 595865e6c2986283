/*
 * Lets a session use its own set of plugins in place of the one from the settings.
 * S.chosen.plugins holds that set, or null while the settings apply; a ticked box or the reset
 * changes it, then the browser's copy, then redraws the panel. S.allPlugins must be loaded before
 * there are rows to tick.
 */
import { html, render } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { PluginSummary } from '#contracts/plugins';
import { store } from '#kit';
import { pluginLibrary } from '../../data/client/plugins.ts';
import { S, sessionKey } from '../chat-state.ts';
import { popup } from '../controls/popup.ts';
import { $ } from '../messages/index.ts';

const storeKey = (sessionId = S.sessionId) => `davudov.plugins.${sessionKey(sessionId)}`;

/** The session's own plugins, as the browser keeps them; null while it follows the settings. */
export function readSessionPlugins(sessionId = S.sessionId): string[] | null {
  const stored = store.getJson<string[]>(storeKey(sessionId));
  return Array.isArray(stored) ? stored : null;
}

/** The session got another name: the plugins that the composer shows go along. */
export function migrateSessionPlugins(from: string, to: string): void {
  // Removed before the write, so the choice survives when both ids lead to the same key.
  store.remove(storeKey(from));
  // An empty list is truthy and is kept: it means no plugins at all. For null the new key is
  // cleared, or a list left there would later be read as the session's own.
  if (S.chosen.plugins) store.setJson(storeKey(to), S.chosen.plugins);
  else store.remove(storeKey(to));
}

/** What the next turn may use. */
function pluginsInUse(): string[] {
  return S.chosen.plugins ?? S.allPlugins.filter(({ enabled }) => enabled).map(({ id }) => id);
}

export function renderSessionPlugins(): void {
  const inUse = pluginsInUse();
  const tools = S.allPlugins.filter(({ kind }) => kind === 'tool');
  const list = $('sessPlugList');
  if (list) {
    const rows = repeat(
      tools,
      ({ id }) => id,
      (plugin) => rowOf(plugin, inUse.includes(plugin.id)),
    );
    render(tools.length ? rows : html`<p class="hint">没有可切换的工具插件</p>`, list);
  }
  const hint = $('sessPlugHint');
  if (hint) hint.textContent = S.chosen.plugins ? '仅本会话' : '跟随全局';
  const label = $('sessPlugLabel');
  // Counts plugins of every kind in use, while the rows above show tools alone.
  if (label) label.textContent = `插件 ${inUse.length}`;
}

function rowOf({ id, title }: PluginSummary, checked: boolean): unknown {
  const change = ({ target }: Event) => usePlugin(id, (target as HTMLInputElement).checked);
  // Bound as a property, because the attribute sets only the starting state and a box once clicked
  // would ignore it.
  return html`<label><input type="checkbox" .checked=${checked} @change=${change}><span>${title}</span></label>`;
}

function usePlugin(id: string, use: boolean): void {
  // The first change copies what the settings enable: with a and b on, unticking b stores just a.
  // From then on the settings no longer reach this session.
  const others = pluginsInUse().filter((used) => used !== id);
  S.chosen.plugins = use ? [...others, id] : others;
  store.setJson(storeKey(), S.chosen.plugins);
  renderSessionPlugins();
}

function followSettings(): void {
  S.chosen.plugins = null;
  store.remove(storeKey());
  renderSessionPlugins();
}

export async function initSessionPlugins(): Promise<void> {
  const [wrap, button, panel] = [$('sessPlugWrap'), $('sessPlugBtn'), $('sessPlugPanel')];
  if (wrap && button && panel) popup(wrap, button, panel);
  $('sessPlugReset')?.addEventListener('click', followSettings);
  button?.addEventListener('click', () => S.allPlugins.length || void loadPlugins()); // the gateway was away at first
  await loadPlugins();
}

async function loadPlugins(): Promise<void> {
  const { data } = await pluginLibrary();
  // Without an answer the list stays empty, which is what makes the next click on the button ask
  // again.
  S.allPlugins = data?.items ?? [];
  renderSessionPlugins();
}
