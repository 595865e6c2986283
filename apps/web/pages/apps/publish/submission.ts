import { html, render } from 'lit';
import type { Adoption, AppListItem } from '#contracts/apps';
import { type Control, dialog, failureText, form, type Layer, type Reply } from '#kit';
import { AUDIENCE_TEXT, displayName } from '../../cards/app-words.ts';
import { signIn } from '../../cards/sign-in.ts';
import { appAdoption, submitApp } from '../../data/apps/publishing.ts';
import { marketRoot } from '../../data/client/services.ts';
import { capabilitiesOf } from '../card-facts.ts';
import { loadStatuses } from '../list.ts';
import { appNamed } from '../state.ts';
import { loadAccount, loadSession, publisher, resyncSession } from './session.ts';
import { openSsoNotice } from './session-notice.ts';
import { openLogin } from './switch-account.ts';

const NOTE_MIN = 4;
/** How long a good message stands before the form goes. */
const READ_MS = 1400;

/** The app whose form opens again once there is a session to publish in. */
let pending = '';

/** Asks for the note with which the adopted version of an app goes to its review. */
export async function openSubmit(name: string): Promise<void> {
  const app = appNamed(name);
  if (!app?.adopted) {
    dialog({
      title: '提交发布申请',
      content: () => '这个应用还没纳管：请先在右栏「纳管到我的应用」，再回来提交。',
    });
    return;
  }
  if (!publisher.account.known) await loadAccount();
  if (!publisher.account.currentUser) return startClientLogin();
  if (!publisher.session.loggedIn) await loadSession();
  const { loggedIn, reason, message } = publisher.session;
  if (!loggedIn) return explain(name, reason || 'need_login', message);
  const reply = await appAdoption(name);
  submissionForm(app, (reply.ok && reply.data?.adopted) || app.adopted);
}

/** The account bar's way to try again. */
export async function retrySession(): Promise<void> {
  await resyncSession();
  const name = takePending();
  if (name && publisher.session.loggedIn) await openSubmit(name);
}

function takePending(): string {
  const name = pending;
  pending = '';
  return name;
}

/** The market's account page comes back to this view, which then starts afresh. */
function startClientLogin(): void {
  signIn('apps', marketRoot(publisher.session.marketBase));
}

/** Says why the app can't be published now, and does what the user chooses to do about it. */
async function explain(name: string, reason: string, message: string): Promise<void> {
  switch (await openSsoNotice(reason, message)) {
    case 'retry':
      await resyncSession();
      if (publisher.session.loggedIn) await openSubmit(name);
      break;
    case 'login':
      pending = name;
      startClientLogin();
      break;
    case 'switch':
      pending = name;
      if (await openLogin()) await openSubmit(takePending());
  }
}

function submissionForm(app: AppListItem, adoption: Partial<Adoption> | NonNullable<AppListItem['adopted']>): void {
  const audience = 'audience' in adoption ? String(adoption.audience) : '';
  const version = String(adoption.version ?? '');
  const inner = form({
    fields: [
      { name: 'version', label: '版本号（来自纳管，只读）', value: version, disabled: true },
      {
        name: 'note',
        label: '更新说明（必填，至少 4 个字）',
        kind: 'area',
        placeholder: '这版改了什么，写给审核人和使用者看',
        check: (note) => (note.trim().length < NOTE_MIN ? '更新说明至少 4 个字，写清楚这版改了什么。' : ''),
        wide: true,
      },
      {
        name: 'audience',
        label: '受众（来自纳管）',
        value: AUDIENCE_TEXT[audience] ?? AUDIENCE_TEXT.self,
        disabled: true,
        hint: '受众在纳管时确定；如需变更，请回右栏重新纳管再提交（提交只带更新说明）。',
      },
      { name: 'scope', label: '数据范围（只读摘要）', control: scopeSummary(app), wide: true },
      { name: 'noSecrets', label: '已确认：应用内无明文凭据（AppToken / KEY / 密码）', kind: 'tick', wide: true },
      { name: 'offline', label: '已确认：运行时无外网依赖（现场离线可用）', kind: 'tick', wide: true },
    ],
    check: ({ noSecrets, offline }) => (noSecrets && offline ? '' : '请先勾选两条自检确认（无明文凭据、无外网依赖）。'),
    submit: '提交送审',
    busy: '正在打包并提交送审…',
    back: () => html`<button type="button" @click=${() => shown.close()}>取消</button>`,
    async send({ note }, _button, { say }) {
      const reply = await submitApp(app.name, note);
      if (!reply.ok) return refused(app.name, reply, shown);
      const { appId = app.name, version: sent = version } = reply.data ?? {};
      say(`已送审：${appId}@${sent}`, 'ok');
      void loadStatuses([app.name]).then(loadSession);
      await new Promise((next) => setTimeout(next, READ_MS)); // until then the button stays as it is
      return '';
    },
    done: () => shown.close(),
  });
  const shown: Layer = dialog({
    title: '提交发布申请',
    subtitle: `${displayName(app)} · ${app.name}`,
    content: () => inner.element,
    foot: null,
    focus: '[name="note"]',
  });
}

/** Reasons that have to do with who publishes, not with the app: trying the form again would not help. */
const SESSION_REASONS = [
  ...['need_login', 'user_session_expired', 'unauthorized'],
  ...['dev_pending', 'dev_rejected', 'dev_disabled', 'market_unreachable', 'market_bad_response'],
];

function refused(name: string, reply: Reply<unknown>, shown: Layer): string {
  const reason = String(reply.body?.reason ?? '');
  if (SESSION_REASONS.includes(reason)) {
    pending = reply.status === 401 ? name : '';
    shown.close();
    void explain(name, reason, reply.message);
    return '';
  }
  if (reason === 'not_adopted' && !reply.message) {
    return '这个应用还没纳管：请先回右栏「纳管到我的应用」，再回来提交。';
  }
  return failureText(reply, '提交失败', '网关不可达，稍后再试。');
}

/** What the app calls and which devices it is for, as its manifest says. */
function scopeSummary(app: AppListItem): Control<null> {
  const element = document.createElement('div');
  const capabilities = capabilitiesOf(app);
  const devices = Array.isArray(app.manifest?.devices) ? app.manifest.devices.map(String) : [];
  const codes = capabilities.map((id, index) => html`${index ? '、' : ''}<code>${id}</code>`);
  const named = `${devices.slice(0, 3).join('、')}${devices.length > 3 ? ' 等' : ''}`;
  render(
    html`<p>能力清单：${codes.length ? html`${codes}（${codes.length} 项）` : '无（纯展示，不调用能力）'}</p>
      <p>设备范围：${devices.length ? `${devices.length} 台（${named}）` : '0 台（不绑定设备）'}</p>`,
    element,
  );
  return { element, value: null, clear() {} };
}
