/*
 * Opens a drawer with a developer's basic facts, quota form, apps, requests and latest audit
 * entries. All but the audit entries come from the list that the caller passes in, looked up by
 * identifier at each drawing, so a reload of that list shows here too. The audit entries have a
 * load of their own, started once the drawer is set up. Saving a quota reloads both; a decision
 * about the developer reloads the list and closes the drawer.
 */
import { html, type TemplateResult } from 'lit';
import type { AdminAppRow, MarketAuditRecord } from '#contracts/market-admin';
import type { DevApply, Developer } from '#contracts/market-people';
import { dayAndTime, facts, goTo, orDash, pageState } from '#kit';
import { readAudit } from '../../calls/admin.ts';
import { actionLabel } from '../../shared/labels.ts';
import { statusPill } from '../../shared/pills.ts';
import { linkedDrawer } from '../linked-drawer.ts';
import { card, type Loaded, loaded, timeline } from '../parts.ts';
import { decisionButtons, personStatusPill } from '../people/decisions.ts';
import { applyStatusPill } from './applies.ts';
import { quotaForm } from './quota.ts';
import { type Developers, quotaOf } from './records.ts';

const WARNING = '停用后该开发者会话立即失效；已发布应用不受影响。';

/** Everything about one developer. It shows the list's own record, so that it is as fresh as that. */
export function openDeveloper(id: string, people: Loaded<Developers>): void {
  // Searches anew on each call, because a reload replaces the records and a kept one would grow
  // old.
  const find = () => people.value?.devs.find((dev) => dev.id === id);
  const nameOf = (dev: Developer) => dev.name || dev.email;
  // The target is written as `dev:` and the identifier, and 20 entries are enough for a glance.
  const latest = loaded('加载详情…', (signal) => readAudit({ limit: 20, target: `dev:${id}` }, signal));
  let quota: ReturnType<typeof quotaForm> | undefined;
  // Gives the quota form the record to show next, so the search has to come after the reload. It
  // is undefined if the developer is no longer in the list.
  const changed = async () => {
    await Promise.all([people.load(), latest.load()]);
    return find();
  };
  // `shown` is declared below; the arrow function puts off its use until a decision is made, when
  // the drawer exists.
  const after = { warning: WARNING, load: people.load, decided: () => shown.close() };
  const content = ({ devs, applies, apps }: Developers) => {
    const dev = devs.find((one) => one.id === id);
    // The list can be loaded and still lack this identifier, for instance when an old link is
    // opened.
    if (!dev) return pageState({ state: 'empty', text: '开发者不存在' });
    // Made at the first drawing that has the developer, then kept. A new form at each drawing
    // would throw away what somebody is typing; fresh values reach it through `changed` instead.
    quota ??= quotaForm(dev, changed);
    const wishes = applies.filter(({ devId }) => devId === id);
    return html`
      ${basics(dev, decisionButtons(dev, { kind: 'devs', word: '开发者', ...after }))}
      ${card({
        title: '额度与环境',
        hint: '复用 /devs/:id/quota',
        content: quota.draw(wishes.find(({ status }) => status === 'pending')),
      })}
      ${ownApps(apps.filter(({ owner }) => owner?.id === id))}
      ${wishTable(wishes)}
      ${card({ title: '最近操作', hint: '来自审计日志', content: journal(latest) })}`;
  };
  const shown = linkedDrawer('drawer', id, {
    wide: true,
    // Falls back to a general title as long as the list is not loaded or does not hold the
    // developer.
    title: () => {
      const dev = find();
      return dev ? nameOf(dev) : '开发者详情';
    },
    subtitle: id,
    // The list's own state decides what is drawn, so `content` gets its value once there is one.
    content: () => people.shown(content),
  });
  void latest.load();
}

function basics(dev: Developer, decisions: unknown): TemplateResult {
  return card({
    title: '基本信息',
    hint: personStatusPill(dev.status),
    tools: decisions,
    content: html`
      ${facts([
        ['开发者 ID', dev.id],
        ['邮箱', dev.email],
        ['手机号', dev.phone],
        ['注册来源', dev.source === 'user-sso' ? '使用者账号 SSO 开通' : '自助注册'],
        ['注册时间', dayAndTime(dev.createdAt)],
        ['最近登录', dayAndTime(dev.lastLoginAt)],
        ['额度', `${dev.used ?? 0} / ${quotaOf(dev)}`],
        ['环境 ID', dev.envId],
      ])}
      <p class="hint">停用只影响该开发者的上传/送审权限与登录，<b>已发布应用不受影响</b>；启用后旧会话不会复活，需要重新登录。</p>`,
  });
}

function ownApps(apps: readonly AdminAppRow[]): TemplateResult {
  const row = ({ appId, name, latestVersion, status, publishedVersion }: AdminAppRow) => {
    // The identifier is encoded, since a slash or a question mark in it would otherwise change the
    // route.
    const address = `#/apps/${encodeURIComponent(appId)}`;
    // The whole row reacts to a click, and the name is a real link as well, so it can be reached
    // by keyboard or opened in a new tab.
    return html`
      <tr class="leads" @click=${() => goTo(address)}>
        <td><a href=${address}>${name || appId}</a><div class="hint">${appId}</div></td>
        <td>v${orDash(latestVersion)}</td>
        <td>${statusPill(status)}</td>
        <td>${publishedVersion ? `v${publishedVersion}` : '—'}</td>
      </tr>`;
  };
  return card({
    title: '归属应用',
    hint: '按最新版本归属计',
    content: apps.length
      ? tableOf(['应用', '最新版本', '状态', '已上架'], apps.map(row))
      : pageState({ state: 'empty', text: '还没有归属应用' }),
  });
}

/**
 * Takes the requests of this one developer, already picked out, whatever became of them.
 */
function wishTable(wishes: readonly DevApply[]): TemplateResult {
  const row = (wish: DevApply) => html`
    <tr>
      <td>${dayAndTime(wish.createdAt)}</td>
      <td>${wish.wantApps}</td>
      <td>${orDash(wish.reason)}</td>
      <td>${applyStatusPill(wish)}</td>
      <td>${orDash(wish.comment)}</td>
    </tr>`;
  return card({
    title: '申请记录',
    hint: '额度 / 环境申请',
    content: wishes.length
      ? tableOf(['时间', '申请额度', '理由', '状态', '审批意见'], wishes.map(row))
      : pageState({ state: 'empty', text: '没有申请记录' }),
  });
}

/**
 * The titles and the cells of each row are matched by position alone, so both have to change
 * together.
 */
const tableOf = (titles: readonly string[], rows: readonly unknown[]) => html`
  <div class="scrolled">
    <table><thead><tr>${titles.map((title) => html`<th>${title}</th>`)}</tr></thead><tbody>${rows}</tbody></table>
  </div>`;

/**
 * Drawn through `latest`, so a failure to read the audit log stays within this card and leaves the
 * rest of the drawer usable.
 */
function journal(latest: Loaded<{ rows: MarketAuditRecord[] }>): unknown {
  const entry = ({ action, at, actor }: MarketAuditRecord) =>
    html`<div>${actionLabel(action)}<div class="hint">${dayAndTime(at)} · ${actor}</div></div>`;
  return latest.shown(({ rows }) =>
    rows.length ? timeline(rows.map(entry)) : pageState({ state: 'empty', text: '还没有操作记录' }),
  );
}
