/*
 * Builds the read-only system page of the console. Entering the page loads the market's health,
 * and a good answer is both drawn here and handed to the state that the console shares. The review
 * rules and the list of endpoints are constants, but they are drawn inside the same callback and
 * so appear together with the health data.
 */
import { html, type TemplateResult } from 'lit';
import type { MarketHealth } from '#contracts/market-apps';
import { statTiles, type View } from '#kit';
import { loadHealth } from '../../calls/apps.ts';
import { takeHealth } from '../known.ts';
import { card, head, loaded } from '../parts.ts';
import { FROZEN_ENDPOINTS, RULES } from './rules.ts';

const COMPATIBLE =
  '新增字段只追加；页面 URL、Cookie（qz_admin / qz_dev / qz_user）、状态机、五关、KEY、SSO、下载与运行全部不变。';

/** What this market is, and what holds for everybody who works with it. */
export function pageSystem(): View {
  const health = loaded('加载系统信息…', async (signal) => {
    const reply = await loadHealth({ signal });
    // A failed reply is returned without touching the shared health, and the page's own loader
    // deals with it.
    if (reply.ok) takeHealth(reply.data);
    return reply;
  });
  return {
    id: 'system',
    label: '系统信息',
    // `void` drops the promise: entering does not wait for the answer, and `draw` goes through
    // `health.shown` meanwhile.
    enter: () => void health.load(),
    draw: () => html`
      ${head('系统信息', '只读健康检查与兼容清单；不显示服务器路径、密钥、环境变量值', health.load)}
      ${health.shown(
        (now) => html`
          ${card({ title: '运行状态', hint: '来自 GET /market/api/v1/health', content: running(now) })}
          ${card({
            title: '审核规则（只读）',
            hint: '本单未改规则',
            content: html`<ul class="lines">${RULES.map(([name, text]) => html`<li><b>${name}</b><span class="grow">${text}</span></li>`)}</ul>`,
          })}
          ${card({
            title: '客户端兼容',
            hint: '本单冻结的接口清单',
            content: html`
              <ul class="chips">${FROZEN_ENDPOINTS.map((endpoint) => html`<li><code class="tag">${endpoint}</code></li>`)}</ul>
              <p class="hint">${COMPATIBLE}</p>`,
          })}`,
      )}`,
  };
}

function running(health: MarketHealth): TemplateResult {
  // For addresses outside this console's hash routes. They open in a new tab, so the console stays
  // where it is, and `noreferrer` withholds both the referrer and `window.opener`. The `#/` links
  // below stay in this tab.
  const away = (href: string, label: string) =>
    html`<a class="button" href=${href} target="_blank" rel="noreferrer">${label} ↗</a>`;
  return html`
    ${statTiles([
      { label: '服务名', value: health.service },
      { label: '市场版本', value: health.version },
      { label: 'contractsVersion', value: health.contractsVersion },
      { label: '环境 ID', value: health.environmentId },
      { label: '信任根状态', value: health.trust },
      { label: '写操作状态', value: health.writes },
      { label: '应用数', value: health.apps },
      { label: '制品数', value: health.artifacts },
    ])}
    <p class="row links">
      ${away('/market/api/v1/health', '健康检查 JSON')}
      <a class="button" href="#/keys">应用 KEY（全工程）</a>
      <a class="button" href="#/data">数据审批</a>
      ${away('/market/', '市场门面')}
      ${away('/market/dev/', '开发者入口')}
    </p>`;
}
