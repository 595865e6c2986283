/*
 * Opens a drawer on one account and puts its basic facts, approval result, service rights and app
 * grants together. Everything is drawn from the shared `people` data, looked up by id at each
 * draw, so a reload shows up here too. The parts that save something get `people.load` to call
 * afterwards, which refreshes the list behind the drawer as well.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { PublicUser } from '#contracts/market-people';
import { dayAndTime, facts, orDash, pageState } from '#kit';
import { roleLabel } from '../../shared/labels.ts';
import { mayPublish, pill, requestedDevPill, rolePill } from '../../shared/pills.ts';
import { linkedDrawer } from '../linked-drawer.ts';
import { card, type Loaded } from '../parts.ts';
import { type Decisions, decisionButtons, personStatusPill } from '../people/decisions.ts';
import { operatorRole } from '../session.ts';
import { appGrants } from './grants.ts';
import { resetPassword } from './password.ts';
import type { Users } from './records.ts';
import { serviceRights } from './services.ts';

/** Everything about one account, and all that an administrator can give it. */
export function openUser(id: string, people: Loaded<Users>): void {
  // Both editors are made at the first draw that finds the user and are kept for as long as this
  // drawer's closures live. Making them anew at each draw would throw away ticks and choices not
  // yet saved.
  let rights: ReturnType<typeof serviceRights> | undefined;
  let grants: ReturnType<typeof appGrants> | undefined;
  // Gives undefined while nothing is loaded or when the id is unknown; the title then falls back
  // to a general one.
  const find = () => people.value?.users.find((user) => user.id === id);
  const content = ({ users, apps, appsFault }: Users) => {
    // The id comes from the address, so it may belong to nobody; that ends in an empty state
    // before either editor is made.
    const user = users.find((one) => one.id === id);
    if (!user) return pageState({ state: 'empty', text: '使用者不存在' });
    rights ??= serviceRights(user, people.load);
    grants ??= appGrants(user, people.load);
    return html`
      ${basics(user, { load: people.load, decided: () => shown.close() })}
      ${card({
        title: '审批结果',
        hint: '单层审批：运维或管理员任意一人通过即生效（不再需要两人）',
        content: facts([['结果', result(user)]]),
      })}
      ${card({
        title: '服务权限',
        hint: user.builtin ? '内置账号固定全权限，不可修改' : '保存后该账号即可进入对应后台',
        content: rights,
      })}
      ${card({ title: '应用授权', hint: '勾选后保存；未勾选 = 一个都不能用', content: grants.draw(apps, appsFault) })}`;
  };
  // `content` refers to `shown` before this assignment, but reads it only inside the `decided`
  // callback, which runs after somebody has pressed a button.
  const shown = linkedDrawer('drawer', id, {
    wide: true,
    title: () => {
      const user = find();
      return user ? user.name || user.username || user.email : '使用者详情';
    },
    subtitle: id,
    content: () => people.shown(content),
  });
}

/**
 * The `after` callbacks are passed straight to the decision buttons: `load` refreshes the data,
 * `decided` closes the drawer.
 */
function basics(user: PublicUser, after: Pick<Decisions, 'load' | 'decided'>): TemplateResult {
  const approve = `通过（${roleLabel(operatorRole() || 'ops')}）`;
  // Built-in accounts get no decision buttons, in keeping with the label below that says they
  // cannot be deleted or disabled.
  const decisions = user.builtin
    ? nothing
    : decisionButtons(user, { kind: 'users', word: '使用者', approve, ...after });
  // Offered to the `ops` role alone; other operators see no button.
  const reset =
    operatorRole() === 'ops'
      ? html`<button type="button" class="small" @click=${() => resetPassword(user)}>重置密码</button>`
      : nothing;
  // Shown below only where the account has asked to be a developer; without such a request the row
  // has a dash, even if the account may publish.
  const developer = mayPublish(user) ? pill('ok', '已是开发者') : requestedDevPill(user);
  return card({
    title: '基本信息',
    hint: html`${personStatusPill(user.status)} ${rolePill(user.role, user.builtin)}`,
    tools: html`${decisions} ${reset}`,
    content: facts([
      ['账号', user.username],
      ['使用者 ID', user.id],
      ['角色', html`${roleLabel(user.role)} ${user.builtin ? pill('muted', '内置 · 不可删除/停用') : nothing}`],
      ['开发者申请', user.requestedDeveloper ? developer : '—'],
      ['邮箱', user.email],
      ['手机号', user.phone],
      ['注册时间', dayAndTime(user.createdAt)],
      ['最近登录', dayAndTime(user.lastLoginAt)],
    ]),
  });
}

function result({ rejectReason, decidedAt, decidedBy }: PublicUser): TemplateResult | string {
  const when = `${dayAndTime(decidedAt)} · ${decidedBy || '管理员'}`;
  if (rejectReason) return html`<span class="fault">已驳回</span> ${when}<div>理由：${orDash(rejectReason)}</div>`;
  return decidedAt ? html`<span class="done">已通过</span> ${when}` : '待审批（运维或管理员任意一人通过即生效）';
}
