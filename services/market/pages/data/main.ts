// Where an administrator decides which data people's apps may read.
import { html, nothing, type TemplateResult } from 'lit';
import type { DataRequest } from '#contracts/data-service';
import { consoleBar, form, mount, request, type TableAnswer, type Tone, toast, whileBusy } from '#kit';
import { listDataRequests } from '../calls/keys.ts';
import { askInOwnWay, whyNot } from '../calls/market.ts';
import { enterConsole, leaveConsole } from '../calls/people.ts';
import { dataRequestRows } from '../shared/data-access.ts';
import { requestTable } from './requests.ts';
import { token } from './token.ts';

// Sets how the shared market calls are sent from this page; it has to come before the first load.
// The token is read at every call, so one just stored or forgotten counts from the next request
// on. Without a token no such header is sent.
askInOwnWay({
  send(address, options) {
    const given = token.get();
    return request(address, { ...options, headers: given ? { 'x-market-token': given } : {} });
  },
  noAnswer: (why) => `网络不可达：${why || '请求失败'}`,
});

const HINT = '通过写入授权台账（只读）；驳回只改申请单状态。所有决定都写审计。';

/**
 * Everything `render` draws from, apart from the forms and the table, which keep their own state.
 * Changing it shows nothing until `redraw` runs.
 */
const state = {
  /** Who works here; null when nobody does who may, undefined until that is known. */
  name: undefined as string | null | undefined,
  count: null as number | null,
  message: { text: '', tone: 'plain' as Tone },
};

const signIn = form({
  fields: [
    { name: 'username', label: '账号', placeholder: 'ops / admin 或你的账号', autocomplete: 'username' },
    {
      name: 'password',
      label: '密码',
      kind: 'password',
      placeholder: '账号密码',
      autocomplete: 'current-password',
    },
  ],
  submit: '登录并审批',
  // Both must be given before anything is sent.
  check: ({ username, password }) => (username && password ? '' : '先填账号和密码'),
  async send(values, _button, self) {
    const reply = await enterConsole(values);
    if (!reply.ok) return whyNot(reply, '登录失败');
    // Cleared after a successful log-in; a refused one returns earlier and leaves the password for
    // correction.
    self.set({ password: '' });
    say('已登录，正在加载申请…', 'ok');
    // Awaited, so the form stays at work until the requests have been read with the new session.
    await table.load();
  },
  note: () => html`<p class="hint">登录后本页直接审批，不需要输入任何令牌；登录会话 8 小时，仅存 HttpOnly Cookie。</p>`,
});

const tokenForm = form({
  fields: [
    {
      name: 'token',
      label: 'X-Market-Token',
      kind: 'password',
      value: token.get(),
      placeholder: '与市场管理员令牌一致',
    },
  ],
  submit: '加载申请',
  async send(values) {
    // Stored before the load, because the load picks the token up from there. An empty value leads
    // to requests without the header.
    token.set(values.token);
    await table.load();
  },
  note: () => html`
    <p class="hint">令牌只存本页 sessionStorage，关闭标签页即清除；不写 localStorage、不放进 URL，也不会写入日志。</p>`,
});

/**
 * Reading counts as allowed while `name` is still undefined, so the table does not claim a refusal
 * before the first answer.
 */
const table = requestTable({ load, mayRead: () => state.name !== null });
/**
 * The order matters: `render` needs the forms and the table, and `load` ends in `say`, which needs
 * `redraw`. Starting the load earlier could reach `redraw` before it exists.
 */
const redraw = mount(document.body, render);
void table.load();

async function load(signal: AbortSignal): Promise<TableAnswer<DataRequest>> {
  const reply = await listDataRequests(signal);
  // An aborted load leaves name, count and message as they are, so it cannot overwrite a newer
  // answer.
  if (signal.aborted) return [];
  // Not being allowed is not treated as a failed load: `name` becomes null, which brings up the
  // log-in, and the table gets no rows instead of an error text.
  if (reply.status === 401 || reply.status === 403) {
    Object.assign(state, { name: null, count: null });
    say(reply.message || '请先用管理员账号登录', 'bad');
    return [];
  }
  if (!reply.ok) {
    const text = whyNot(reply, '加载失败');
    say(text, 'bad');
    toast(text, 'bad');
    // A string tells the table why it has no rows. The name and count from an earlier load are
    // kept.
    return text;
  }
  const rows = dataRequestRows<DataRequest>(reply);
  const { actor, user, count, data } = reply.body;
  // `??` lets a count of 0 stand; the number of rows is used only if neither count is there. For
  // the name, `||` skips empty strings as well.
  Object.assign(state, { name: actor || user || '管理员', count: data?.count ?? count ?? rows.length });
  say('已加载', 'ok');
  toast(`已加载 ${rows.length} 条数据申请`, 'ok');
  return rows;
}

/** Beside the log-in, or beside the name of whoever is signed in. */
function say(text: string, tone: Tone): void {
  // Kept in both places, since the log-in form and the identity card are never drawn together and
  // either may be the one on screen.
  state.message = { text, tone };
  signIn.say(text, tone);
  redraw();
}

async function signOut(): Promise<void> {
  // The log-out goes first, while a stored token can still be sent with it. The reload then drops
  // the rows and the typed text held in memory.
  await leaveConsole();
  token.forget();
  location.reload();
}

/**
 * The three values of `name` pick the upper section: null draws the log-in, a name draws the
 * identity card, and undefined draws neither, so the log-in does not flash up before the first
 * answer.
 */
function render(): TemplateResult {
  return html`
    ${consoleBar({
      title: '数据申请审批',
      subtitle: 'Tarnello',
      more: html`
        <a href="/market/keys/">应用 KEY</a>
        <a href="/market/console/">返回管理控制台</a>`,
      person: state.name && [
        html`<span class="cut">${state.name}</span>`,
        html`<button type="button" class="small quiet" @click=${whileBusy(signOut)}>退出登录</button>`,
      ],
    })}
    <main class="page">
      <header><h1>数据申请审批</h1><p class="hint">审批通过即写入数据服务授权台账；驳回不写台账</p></header>
      ${state.name === null ? entrance() : state.name ? identity(state.name) : nothing}
      <section aria-label="数据申请">
        <header class="page-head">
          <h2>数据申请</h2>
          <span>${state.count === null ? '—' : `共 ${state.count} 条`}</span>
          <span class="hint grow">${HINT}</span>
          <button type="button" @click=${whileBusy(table.load)}>刷新</button>
        </header>
        ${table.element}
      </section>
    </main>
    <footer class="hint">Tarnello 应用市场 · 数据申请审批</footer>
  `;
}

/**
 * Both forms are made once for the page, so their elements are placed here again at each redraw
 * with their input intact.
 */
function entrance(): TemplateResult {
  return html`
    <section class="card" aria-label="管理员登录">
      <h2>管理员登录 <span class="hint">用应用市场的运维 / 管理员账号</span></h2>
      ${signIn.element}
      <details>
        <summary>用管理员令牌（高级，脚本 / 无账号时）</summary>
        ${tokenForm.element}
      </details>
    </section>`;
}

/**
 * The message needs a place here because the log-in form, which also shows it, is gone once a name
 * is known.
 */
function identity(name: string): TemplateResult {
  const { text, tone } = state.message;
  return html`
    <section class="card page-head" aria-label="当前管理员">
      <div class="grow"><strong>已登录：${name}</strong><p class="hint">${HINT}</p></div>
      <span class="message ${tone}" role="status">${text}</span>
    </section>`;
}
