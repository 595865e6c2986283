// Where people sign in to the one account that every part of the system shares, or ask for it.
import { html, nothing, type TemplateResult } from 'lit';
import type { AccountContact } from '#contracts/market-people';
import { form, mount, pageState, tabs, toast } from '#kit';
import { askInOwnWay, whyNot } from '../calls/market.ts';
import { issueCode, loadContact, loadMyApps, register, signIn, signOut } from '../calls/people.ts';
import { readVisit } from './address.ts';
import { contactView } from './contact.ts';
import { accountLine, type MyApps, myApps } from './my-apps.ts';
import { changeOwnPassword } from './password.ts';

type View = 'waiting' | 'failed' | 'sign-in' | 'register' | 'forgot' | 'apps';

/**
 * Read once, while the address is still whole. start() strips it later, but enter() goes on using
 * this copy, so the way onward survives a logout or a switch.
 */
const visit = readVisit(new URL(location.href));
const state = {
  view: 'waiting' as View,
  mine: null as MyApps | null,
  fault: '',
  contact: 'loading' as AccountContact | null | undefined | 'loading',
  /** The client's page that leads back there, once more than its address. */
  clientPage: visit.clear ? '' : visit.clientPage,
};

const signInForm = form({
  fields: [
    {
      name: 'identifier',
      label: '邮箱或账号',
      placeholder: '请输入邮箱或账号',
      required: '请输入邮箱或账号',
      autocomplete: 'username',
    },
    {
      name: 'password',
      label: '密码',
      kind: 'password',
      reveal: true,
      placeholder: '请输入密码',
      required: '请输入密码',
      autocomplete: 'current-password',
    },
  ],
  submit: '登录',
  busy: '登录中…',
  // A text that comes back is the fault to show. Waiting for approval is told apart before
  // whyNot() is asked, and success brings no text, since enter() picks the next view itself.
  async send({ identifier, password }) {
    const reply = await signIn(identifier, password);
    if (reply.status === 401) return '邮箱/账号或密码不正确';
    if (reply.body?.error === 'pending_approval') return reply.message || '账号还在审批中，等管理员通过后再登录';
    return reply.ok ? enter() : whyNot(reply, '登录失败');
  },
  note: () => html`
    <p class="hint">此账号密码就是登录Tarnello 客户端的账号密码，请妥善保管。</p>
    <div class="row">
      <button type="button" class="quiet small" @click=${forgot}>忘记密码？</button>
      <button type="button" class="quiet small" @click=${() => show('register')}>立即注册</button>
    </div>`,
});

const registerForm = form({
  fields: [
    {
      name: 'email',
      label: '邮箱',
      placeholder: '请输入邮箱，登录时也用它',
      autocomplete: 'email',
      check: (text) => (/^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/.test(text) ? '' : '请输入正确的邮箱，例如 name@company.com'),
    },
    { name: 'name', label: '姓名（可选）', placeholder: '方便管理员核对', maxLength: 40, autocomplete: 'name' },
    {
      name: 'password',
      label: '密码',
      kind: 'password',
      reveal: true,
      placeholder: '至少 8 位',
      autocomplete: 'new-password',
      check: (text) => (text.length < 8 ? '密码至少 8 位' : ''),
    },
    {
      name: 'confirm',
      label: '确认密码',
      kind: 'password',
      reveal: true,
      placeholder: '请再输入一次',
      autocomplete: 'new-password',
      // Reads the other field when the check runs, by which time `registerForm` exists; reading it
      // while the form is being built would throw.
      check: (text) => (text === registerForm.values.password ? '' : '两次输入的密码不一致'),
    },
  ],
  submit: '注册',
  busy: '提交中…',
  async send({ email, name, password }) {
    const reply = await register({ email, name, password });
    if (reply.status === 409) return reply.message || '这个邮箱已经申请过了，等管理员审批或直接登录';
    return reply.ok ? undefined : whyNot(reply, '提交失败');
  },
  // The order counts: show() wipes the messages of both forms, so the good news is said after it.
  // The passwords are emptied first, so that they don't linger in the form that goes out of sight.
  done({ email }) {
    registerForm.set({ password: '', confirm: '' });
    show('sign-in', 'password');
    signInForm.set({ identifier: email });
    signInForm.say('注册申请已提交，等管理员审批；通过后即可用此账号登录Tarnello 客户端。', 'ok');
    if (!state.clientPage) return;
    const page = new URL(state.clientPage);
    page.searchParams.set('registered', '1'); // the client tells how it goes on
    state.clientPage = page.href;
    redraw();
    // show() has already asked for the focus on the password field in the next frame. This request
    // comes later and so runs after it, which leaves the focus on the link back to the client.
    requestAnimationFrame(() => document.querySelector<HTMLElement>('.entry-top a')?.focus());
  },
  note: () => html`
    <p class="hint"><strong>注册是申请</strong>：提交后由管理员审批，通过后才能登录；默认没有任何应用/服务权限。</p>
    <p class="hint">此账号密码也是登录Tarnello 客户端的账号密码，请妥善保管。</p>`,
});

askInOwnWay({ noAnswer: () => '应用市场暂时连不上，请稍后再试' });
window.davudovShell?.setTitleBar({ color: '#f6f9f9', symbolColor: '#12252b' });
document.documentElement.classList.toggle('in-desktop', Boolean(window.davudovShell));
const redraw = mount(document.body, draw);
void start();

async function start(): Promise<void> {
  if (!visit.clear) return enter();
  const ended = await signOut(); // an old session would sign the person straight back in
  if (visit.clear === 'logout' && visit.clientPage) return location.replace(visit.clientPage);
  const rest = new URL(location.href);
  // Otherwise a reload would end the new session again. `?switch=1&denied=env&client=tarnello`
  // becomes `?client=tarnello`, and replaceState() adds no entry to the history.
  for (const name of [visit.clear, 'denied']) rest.searchParams.delete(name);
  history.replaceState(null, '', rest);
  show('sign-in');
  if (visit.clear === 'logout' && !ended.ok) signInForm.say(whyNot(ended, '退出登录失败'), 'bad');
  else if (visit.clear === 'logout') signInForm.say('已退出登录');
  else if (visit.denied === 'env') {
    // Only a `switch` gets this far, because the two branches above take every logout.
    const text = '当前账号没有环境管理权限，请用运维/管理员账号登录（或在市场控制台分配环境权限）。';
    signInForm.say(text, 'bad');
  }
}

/** Leads whoever is signed in to where they wanted to go, and shows the form to the others. */
async function enter(): Promise<void> {
  // The list of apps doubles as the test for a session: 401 means that nobody is signed in, while
  // any other failure gets a view from which enter() can be tried again.
  const reply = await loadMyApps();
  if (reply.status === 401) return show('sign-in');
  if (!reply.ok) {
    state.fault = whyNot(reply, '加载失败');
    return show('failed');
  }
  if (visit.callback) return handOver(visit.callback);
  // With replace(), going back skips this page, which would only send the signed-in person forward
  // again.
  if (visit.redirect) return location.replace(visit.redirect);
  state.mine = reply.data;
  show('apps');
}

/** Sends the browser to the client with a code that it exchanges for this session. */
async function handOver(callback: URL): Promise<void> {
  // Comes before the message, which show() would wipe, and gives a refusal of the code a form to
  // appear in.
  show('sign-in');
  signInForm.say('登录成功，正在返回Tarnello…', 'ok');
  const reply = await issueCode();
  if (!reply.ok) return signInForm.say(whyNot(reply, '生成登录码失败'), 'bad');
  // set() replaces a `code` that the address may already carry, so the client finds just one.
  callback.searchParams.set('code', reply.data.code);
  location.assign(callback);
}

async function leave(): Promise<void> {
  const ended = await signOut();
  if (!ended.ok) return toast(whyNot(ended, '退出失败'), 'bad'); // whoever comes next at this machine would be let in
  show('sign-in');
  signInForm.say('已退出');
}

/**
 * The view appears before the answer does. `loading` lasts only until the first answer; whoever
 * opens the view again sees the earlier contact until the new one arrives. A failed call becomes
 * `undefined`, which contactView() words differently from `null`.
 */
async function forgot(): Promise<void> {
  show('forgot');
  requestAnimationFrame(() => document.querySelector<HTMLElement>('#back-to-sign-in')?.focus());
  const reply = await loadContact();
  state.contact = reply.ok ? reply.data.contact : undefined;
  redraw();
}

/**
 * Wipes old messages, so callers must say theirs after show(), not before. The focus waits for the
 * next frame, because the form of the new view has to be in the page first.
 */
function show(view: View, field: 'identifier' | 'password' = 'identifier'): void {
  state.view = view;
  signInForm.say('');
  registerForm.say('');
  redraw();
  requestAnimationFrame(() => {
    if (view === 'sign-in') signInForm.focus(field);
    if (view === 'register') registerForm.focus('email');
  });
}

/**
 * `mine` outlives leave(), so the footer asks for the view as well; otherwise the sign-in page
 * would still name the last account.
 */
function draw(): TemplateResult {
  const { view, mine, clientPage } = state;
  return html`
    <div class="entry-top" ?hidden=${!clientPage}>
      <a href=${clientPage} aria-label="返回Tarnello客户端">返回Tarnello</a>
      <span>Tarnello 应用中心</span>
    </div>
    <main class="entry-card ${view === 'apps' ? 'wide' : ''}">${content(view)}</main>
    <footer class="entry-foot">${mine && view === 'apps' ? accountLine(mine) : nothing}</footer>
  `;
}

/**
 * `mine` can't be null under `apps`: only enter() shows that view, and it fills the field just
 * before.
 */
function content(view: View): TemplateResult {
  if (view === 'apps') return myApps(state.mine!, () => void changeOwnPassword(), leave);
  return html`
    <header class="entry-head">
      <img src="/market/assets/mark-teal.png" alt="" width="36" height="36">
      <div>
        <h1>Tarnello</h1>
        <p class="hint">应用中心</p>
      </div>
    </header>
    ${view === 'waiting' ? pageState({ state: 'loading' }) : nothing}
    ${view === 'failed' ? pageState({ state: 'failed', text: state.fault, act: enter }) : nothing}
    ${view === 'sign-in' || view === 'register' || view === 'forgot' ? entrance(view) : nothing}
  `;
}

/**
 * `forgot` has no tab of its own and keeps the one for signing in marked.
 */
function entrance(view: 'sign-in' | 'register' | 'forgot'): TemplateResult {
  const choices = [
    { id: 'sign-in', label: '登录' },
    { id: 'register', label: '注册' },
  ] as const;
  return html`
    ${tabs('账号', choices, view === 'register' ? 'register' : 'sign-in', show)}
    ${view === 'sign-in' ? signInForm.element : view === 'register' ? registerForm.element : forgotView()}
  `;
}

function forgotView(): TemplateResult {
  return html`
    <h2>忘记密码</h2>
    <p>内网环境不提供短信/邮件自助重置，请联系项目管理员重置密码。</p>
    <div class="contact" role="status">
      ${state.contact === 'loading' ? '正在获取联系人…' : contactView(state.contact)}
    </div>
    <button type="button" id="back-to-sign-in" @click=${() => show('sign-in', 'password')}>返回登录</button>
  `;
}
