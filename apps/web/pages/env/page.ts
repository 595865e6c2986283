/*
 * Draws the whole page from `state`: head with badge and links, tabs, a notice, and the view that
 * is chosen. Nothing here keeps data of its own; clicks go to `setView`, `load` or the account
 * functions, and what these change shows at the next redraw. Links to the administrators' pages
 * appear only while `adminBase()` gives an address.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { tabs } from '#kit';
import { toSettings } from '../cards/not-set-up.ts';
import { adminBase, goEnvLogin, openAdmin } from './account.ts';
import { renderAttention } from './environments/attention.ts';
import { renderCards } from './environments/cards.ts';
import { counts, renderKpis } from './environments/figures.ts';
import { load } from './load.ts';
import { setView } from './navigation.ts';
import { askButton } from './requests/ask-button.ts';
import { renderRequests } from './requests/list.ts';
import { type EnvView, isWaiting, state } from './state.ts';
import { renderUsage } from './usage.ts';

/**
 * Functions rather than finished templates, so that only the chosen view is rendered. Being a
 * record over `EnvView`, it makes the type check fail when a new view has no entry.
 */
const VIEWS: Record<EnvView, () => unknown> = {
  envs: () => html`${renderKpis()} ${renderAttention()} ${renderCards()} ${foot('宿主、告警、灰度、制品在')}`,
  requests: renderRequests,
  usage: () => html`${renderUsage()} ${foot('全项目宿主、告警、灰度与制品在')}`,
};

/** The whole page, from its state alone. */
export function renderAll(): TemplateResult {
  const { total, pending } = counts();
  // `usage` has no count because there is nothing in it to number. The ids must be those of
  // `EnvView`, since the section below looks up its label by `state.view`.
  const all = [
    { id: 'envs', label: '我的环境', count: total },
    { id: 'requests', label: '申请记录', count: pending },
    { id: 'usage', label: '用量与配额' },
  ] as const;
  return html`
    <header class="page-head">
      <a class="back" href="./shell.html" target="_top">← 返回主界面</a>
      <h1>我的算力</h1>
      ${badge()}
      <span class="row">${adminLink()} ${askButton()}</span>
      <p class="about">
        你的应用运行在哪里、什么版本、是否健康
        <span class="hint">算力申请由环境管理员审批；通过后即可部署 dev / test / staging；对外正式环境仍在环境管理员后台发布</span>
      </p>
    </header>
    ${tabs('我的算力视图', all, state.view, setView)}
    ${notice()}
    <section class="view" role="tabpanel" aria-label=${all.find(({ id }) => id === state.view)!.label}>
      ${VIEWS[state.view]()}
    </section>`;
}

function badge(): TemplateResult {
  const { total, running, pending } = counts();
  // With 3 environments, 2 running and none pending this reads 「3 个环境 · 2 个运行中」; the pending part
  // is left out at zero.
  const text = `${total} 个环境 · ${running} 个运行中${pending ? ` · ${pending} 个待审批` : ''}`;
  // Until the list was read once, zeros would look like a real answer, so a word about loading or
  // failure stands there instead.
  const unread = isWaiting() ? '加载中…' : '暂不可用';
  return html`<span class="tag ${total ? 'ok' : ''}" role="status">${state.listReady ? text : unread}</span>`;
}

function adminLink(): TemplateResult | typeof nothing {
  if (!adminBase()) return nothing;
  const tip = '环境管理员后台（统一账号免密直通，管理全工程宿主、告警、灰度与制品）';
  return html`<a href=${adminBase()} title=${tip} @click=${openAdmin}>环境管理员后台 ↗</a>`;
}

/**
 * The whole sentence goes when there is no link, as it would otherwise end in nothing.
 */
function foot(what: string): TemplateResult | typeof nothing {
  return adminBase() ? html`<p class="hint">${what} ${adminLink()}</p>` : nothing;
}

function notice(): TemplateResult | typeof nothing {
  // The text alone decides whether a notice shows; the flags only add buttons to it, and several
  // can be set together.
  const { text, bad, retry, login, settings } = state.notice;
  if (!text) return nothing;
  return html`
    <div class="notice ${bad ? 'bad' : ''}" role="alert">
      <span class="grow">${text}</span>
      ${settings ? toSettings() : nothing}
      ${retry ? html`<button type="button" class="small" @click=${() => load()}>重试</button>` : nothing}
      ${
        login
          ? html`<button type="button" class="small" title="开发者登录（与应用市场同一账号）" @click=${goEnvLogin}>去登录</button>`
          : nothing
      }
    </div>`;
}
