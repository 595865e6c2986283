// Where developers look after their apps: what stands where, new versions, reviews, and a wish for more.
import { html, nothing, type TemplateResult } from 'lit';
import type { DevView } from '#contracts/market-people';
import { consoleBar, failureText, latest, mount, whileBusy } from '#kit';
import { loadHealth } from '../calls/apps.ts';
import { enterAsDeveloper, leaveAsDeveloper, loadDeveloper } from '../calls/people.ts';
import { application } from './apply.ts';
import { ownApps, toast } from './apps.ts';
import { ADMINISTRATOR, ENTERING, type Entrance, entranceView, LEFT, refusalOf } from './entrance.ts';
import { openUpload } from './upload.ts';

/**
 * What `render` draws from. It is changed through `change`, which also redraws; a direct
 * assignment would stay invisible until the next drawing.
 */
const state = {
  /** Null while nobody is in; `entrance` says why. */
  view: null as DevView | null,
  entrance: ENTERING,
  environment: '—',
  applying: false,
};

/**
 * Gives a signal to each run of `ensureDevSession`, by which an older run learns that a newer one
 * has begun.
 */
const newest = latest();
const upload = () => openUpload(ensureDevSession, wantMore);
const apps = ownApps({ reload: ensureDevSession, upload });
const wish = application(ensureDevSession);
const redraw = mount(document.body, render);
forgetCode();
// Comes last because it needs `redraw`. `showAuthReason` is a constant further down, which is set
// by the time the first await in `start` is over.
void start();

async function start(): Promise<void> {
  const health = await loadHealth();
  // A failed health request leaves the dash and doesn't keep the developer from getting in.
  change({ environment: health.data?.environmentId || '—' });
  await ensureDevSession();
}

/** Reads what the developer owns, signed in by the account's session where there is none yet or no longer. */
async function ensureDevSession(): Promise<void> {
  const signal = newest();
  let reply = await loadDeveloper();
  // One attempt to sign in through the account, and one more read after it. A second 401 is shown
  // as a refusal, so this can't go round in circles.
  if (reply.status === 401 && !signal.aborted) {
    const entered = await enterAsDeveloper();
    if (!entered.ok) return showAuthReason(refusalOf(entered));
    reply = await loadDeveloper();
  }
  if (signal.aborted) return; // what a newer question brings is newer
  if (!reply.ok) return showAuthReason(refusalOf(reply));
  const view = reply.data;
  // The read can succeed without a developer in it, which means that an administrator's session
  // answered.
  if (!view.dev) return showAuthReason(ADMINISTRATOR);
  // The rows go into the table before the view is set, so the dashboard doesn't appear with an
  // outdated list.
  apps.show(view.apps);
  change({ view });
}

/**
 * Clearing the view is what makes `render` show the entrance instead of the dashboard.
 */
const showAuthReason = (entrance: Entrance) => change({ view: null, entrance });

function retry(): void {
  change({ entrance: ENTERING });
  void ensureDevSession();
}

async function exit(): Promise<void> {
  const reply = await leaveAsDeveloper();
  // The session still stands after a failure, so the dashboard stays as well.
  if (!reply.ok) return toast(failureText(reply, '退出失败', '应用市场不可达，还没有退出'), 'bad');
  showAuthReason(LEFT);
}

/**
 * Opens the application with one app more than the quota, but no fewer than the 2 its form
 * accepts: a quota of 1 gives 2, and 5 gives 6.
 */
function wantMore(quota: number): void {
  wish.want(Math.max(2, quota + 1));
  change({ applying: true });
}

function change(to: Partial<typeof state>): void {
  Object.assign(state, to);
  redraw();
}

/** The account's page brings people back with a code for the client; here it is of no use. */
function forgetCode(): void {
  const address = new URL(location.href);
  if (!address.searchParams.has('code')) return;
  address.searchParams.delete('code');
  // Replaces the address without loading the page and without a step in the history, so going back
  // doesn't bring the code up again.
  history.replaceState(null, '', address);
}

function render(): TemplateResult {
  const { view, entrance, environment } = state;
  return html`
    ${consoleBar({
      title: '开发者应用管理',
      subtitle: 'Tarnello',
      environment: `环境 ${environment}`,
      more: html`
        <a href="/center/#/my">应用中心</a>
        <a href="/market/console/">市场控制台</a>
        <a href="/market/">应用市场</a>`,
      person: view && [
        html`<span class="cut">${view.dev.name || view.dev.email}</span>`,
        html`<button type="button" class="small quiet" @click=${whileBusy(exit)}>退出</button>`,
      ],
    })}
    <main class=${view ? 'page' : 'entry'}>${view ? dashboard(view) : entranceView(entrance, retry)}</main>
    <footer class="hint">Tarnello 应用市场 · 开发者自助入口　|　注册即表示同意应用上架规范；审核不通过会附意见</footer>
  `;
}

/**
 * The button for the quota toggles the application form, which `wantMore` opens too when an upload
 * exceeds the quota.
 */
function dashboard(view: DevView): TemplateResult {
  return html`
    <header class="page-head">
      <div class="grow"><h2>我的应用</h2><p class="hint">${quotaLine(view)}</p></div>
      <button type="button" aria-expanded=${state.applying} @click=${() => change({ applying: !state.applying })}>申请额度 / 环境</button>
      <button type="button" class="primary" @click=${upload}>上传 .vapp</button>
    </header>
    ${state.applying ? wish.view(view.applies ?? []) : nothing}
    <section aria-label="应用列表">
      <h3>应用列表 <span class="hint">上传 = 开发版 → 提交审核 → 市场管理员审核 → 发布到公共市场</span></h3>
      ${apps.element}
    </section>`;
}

/**
 * Missing numbers are filled in: `used` by the length of the list, `quota` by 1. One app and
 * neither number thus reads 已用 1/1, followed by the note that the quota is used up.
 */
function quotaLine({ dev, apps, used = apps.length, quota = 1 }: DevView): string {
  const line = `已用 ${used}/${quota} 个应用 · 环境 ${dev.envId || '公共环境（默认）'}`;
  return used >= quota ? `${line} · 额度已用完，可申请更多` : line;
}
