/*
 * Draws the list of apps that an account may use, and a line of text that says whose account it
 * is. Nothing is loaded or remembered here: the data comes in as `MyApps`, and both buttons only
 * call the functions passed in.
 */
import { html, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { GrantedApp, PublicUser } from '#contracts/market-people';
import { orDash } from '#kit';
import { dayOf } from '../shared/texts.ts';
import { actionLink, shapeOf } from '../shared/ways.ts';

export interface MyApps {
  user: PublicUser;
  apps: GrantedApp[];
}

/**
 * Only these roles have a label; accountLine() calls every other one 用户.
 */
const ROLE_LABEL: Partial<Record<string, string>> = { ops: '运维', admin: '管理员' };

/** What the account may use, each with the way to it. */
export function myApps({ apps }: MyApps, changePassword: () => void, leave: () => void): TemplateResult {
  return html`
    <header class="entry-head">
      <h1 class="grow">我能用的应用</h1>
      <span class="hint">共 ${apps.length} 个</span>
      <button type="button" class="small" @click=${changePassword}>修改密码</button>
      <button type="button" class="small" @click=${leave}>退出</button>
    </header>
    ${
      apps.length
        ? html`<ul class="granted">${repeat(apps, ({ appId }) => appId, appRow)}</ul>`
        : html`<p class="empty">管理员还没有给你授权任何应用。请联系项目管理员在「应用中心 · 用户权限」里配置。</p>`
    }
  `;
}

export function accountLine({ user: { email, name, role } }: MyApps): string {
  return `${email} · ${name || '使用者'} · ${ROLE_LABEL[role] ?? '用户'}`;
}

/**
 * An empty name gives way to the id, and an empty type label to the one that shapeOf() finds.
 */
function appRow(app: GrantedApp): TemplateResult {
  const { appId, name, typeLabel, publishedVersion, publishedAt, description } = app;
  return html`
    <li>
      <strong>${name || appId} <span class="tag">${typeLabel || shapeOf(app).label}</span></strong>
      <span class="hint">${appId} · v${orDash(publishedVersion)} · 更新于 ${dayOf(publishedAt)}</span>
      <span>${description}</span>
      ${actionLink(app)}
    </li>
  `;
}
