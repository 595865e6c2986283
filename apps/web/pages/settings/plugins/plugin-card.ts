/*
 * Draws the tiles of the plugin library from the list and the switches under way, keeping no state
 * of its own. A turned switch goes to the caller's toggle, which changes the state and draws
 * again. Only the fold with the details works on the DOM directly, without a redraw.
 */
import { html, nothing } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { PluginSummary } from '#contracts/plugins';
import { switchHead } from '../switch-head.ts';

type Toggle = (plugin: PluginSummary, enabled: boolean) => void;

const SOURCES = { user: '当前账号的选择', config: 'config/plugins.json', default: '清单默认' };

/** One card for each plugin. `wanted` are the switches that wait for the gateway. */
export function pluginCards(
  plugins: PluginSummary[] | undefined,
  wanted: ReadonlyMap<string, boolean>,
  toggle: Toggle,
): unknown {
  // Undefined means that nothing was read yet; an empty array is an answer without plugins and
  // gets its own text.
  if (!plugins) return html`<p class="hint">加载中…</p>`;
  if (!plugins.length) return html`<p class="hint">没有读到插件清单（检查 plugins/ 目录或网关版本）</p>`;
  return html`<div class="tiles">
    ${repeat(
      plugins,
      ({ id }) => id,
      (plugin) => card(plugin, wanted.get(plugin.id), toggle),
    )}
  </div>`;
}

function card(plugin: PluginSummary, wanted: boolean | undefined, toggle: Toggle) {
  const { id, title, summary, enabled, reason } = plugin;
  // Class, tip and reason follow what the gateway last said, and only the switch follows wanted:
  // while a plugin is being turned on, its switch already stands on but the tile still looks off.
  return html`<section class=${enabled ? 'tile' : 'tile off'}>
    ${switchHead({
      id: `plug-${id}`,
      title,
      on: wanted ?? enabled,
      tip: enabled ? '点击停用' : '点击启用',
      waiting: wanted !== undefined,
      turn: (on) => toggle(plugin, on),
    })}
    <p>${summary}</p>
    <p class="badges">${kindBadge(plugin)} ${permBadges(plugin)}</p>
    ${enabled ? nothing : html`<p class="hint">未挂载：${reason || 'not_enabled'}</p>`}
    ${details(plugin)}
  </section>`;
}

function kindBadge({ kind, tools }: PluginSummary) {
  return html`<span class="tag">${kind === 'persona' ? 'persona' : `tool · ${tools.length} 个工具`}</span>`;
}

function permBadges({ permissions: { deviceWrite, data = [] } }: PluginSummary) {
  if (!deviceWrite && !data.length) return html`<span class="tag muted">无外部权限</span>`;
  return html`${deviceWrite ? html`<span class="tag bad">可写设备</span>` : nothing}
    ${data.length ? html`<span class="tag info">读数据</span>` : nothing}`;
}

function details({ id, tools, modes, mcp, source, version }: PluginSummary) {
  // The space at the end of the template parts the names, because the list is drawn without
  // separators.
  const codes = (names: string[]) => names.map((name) => html`<code>${name}</code> `);
  return html`<button type="button" class="quiet small" aria-expanded="false" aria-controls="more-${id}" @click=${openDetails}>
      详情 ▾
    </button>
    <div class="more" id="more-${id}" hidden>
      ${tools.length ? html`<p><b>工具</b>：${codes(tools)}</p>` : nothing}
      ${modes.length ? html`<p><b>模式</b>：${codes(modes)}</p>` : nothing}
      <p><b>进程</b>：${mcp ? html`<code>${mcp}</code>` : '无（纯人设）'}</p>
      <p><b>来源</b>：${SOURCES[source]} · <b>版本</b>：${version}</p>
    </div>`;
}

/**
 * Relies on the markup in details: the block has to stay the button's next element. Label, hidden
 * and aria-expanded are fixed text in that template, so lit doesn't write them again and an open
 * block survives a redraw. A binding inside the button would be lost, since textContent replaces
 * its content.
 */
function openDetails({ currentTarget }: Event): void {
  const button = currentTarget as HTMLElement;
  const block = button.nextElementSibling as HTMLElement;
  block.hidden = !block.hidden;
  button.textContent = block.hidden ? '详情 ▾' : '详情 ▴';
  button.ariaExpanded = String(!block.hidden);
}
