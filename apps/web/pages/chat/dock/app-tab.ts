import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { Revision } from '#contracts/apps';
import { clockTime, type Form, layer, mount } from '#kit';
import { appStateInfo } from '../../cards/app-status.ts';
import { displayName } from '../../cards/app-words.ts';
import { leadTo } from '../../client/index.ts';
import { $ } from '../messages/index.ts';
import { byChange, loadAppStatus, onApps, poll, showApp } from './app-list.ts';
import { dock } from './dock-state.ts';
import { setBadge, setTab } from './dock-tabs.ts';
import { keepFit, openFull, previewHtml } from './preview.ts';

const POLL_MS = 4000;

let redraw = () => {};
/** The form in which an app is adopted. It belongs to the app for which it was opened. */
let adoption: { name: string; form: Pick<Form<readonly []>, 'element' | 'redraw'> } | undefined;

export function initAppTab(): void {
  const pane = $('dockPane-app');
  if (!pane) return;
  redraw = mount(pane, appPane);
  keepFit(pane);
  onApps({ redraw: redrawAll, newWork: showNewWork });
  window.setInterval(() => document.hidden || void poll(), POLL_MS);
  void poll();
}

function redrawAll(): void {
  redraw();
  adoption?.form.redraw(); // it names the revision that it is about
}

/** The user sees what the agent has just built, unless he wants to see something else. */
function showNewWork(): void {
  if (dock.pinned || dock.autoSwitched) return;
  dock.autoSwitched = true;
  setTab('app');
}

function appPane(): TemplateResult {
  const { app, adopted } = dock;
  showState();
  return html`<header class="app-head">
      <div class="grow">
        <h3 class="cut" title=${app ? displayName(app) : nothing}>${app ? displayName(app) : '还没有生成应用'}</h3>
        <p class="hint" role="status">${subtitle()}</p>
      </div>
      ${app && !adopted ? menuButton() : nothing}
    </header>
    ${dock.apps.length > 1 ? pickerHtml() : nothing} ${previewHtml()}
    <div class="row">
      ${modeButton('fit', '适应', '整体缩放到栏宽')} ${modeButton('1x', '1:1', '原始宽度，可横向滚动')}
      <button type="button" class="small" title="全屏预览（Esc 退出）" ?disabled=${!app?.entry} @click=${openFull}>全屏</button>
    </div>
    ${historyNotice()} ${revisionBand()} ${app ? actionsHtml() : nothing}
    ${adoption && adoption.name === app?.name ? adoption.form.element : nothing}`;
}

/** The tab says how far the app has come: what the gateway's list knows of it until the market's word is there. */
function showState(): void {
  const { app, status, adopted } = dock;
  if (!app) setBadge('app', { text: '无应用', title: '本会话还没有生成应用', look: 'empty' });
  else {
    const state = status?.state ?? (adopted ? 'adopted' : 'draft');
    const version = status ? status.local?.adopted?.version : adopted?.version;
    const { key, text, title } = appStateInfo(state, { version });
    setBadge('app', { text, title, look: key });
  }
}

function subtitle(): string {
  const { app, latest, adopted, supportsRevs } = dock;
  if (dock.unreachable) return '客户端网关不可达（检查本机 18080）';
  if (!app) return '在本会话里让我做一个应用，它会出现在这里';
  return [
    app.manifest?.type === 'arkts' ? '鸿蒙' : app.type || 'web',
    supportsRevs && latest > 0 && `修订 v${latest}`,
    adopted ? `已纳管 v${adopted.version}` : '未纳管',
    timeOf(app.updatedAt),
  ]
    .filter(Boolean)
    .join(' · ');
}

function timeOf(time: number | string | null): string {
  const at = new Date(time || Number.NaN);
  return Number.isNaN(at.getTime()) ? '—' : clockTime(at);
}

function pickerHtml(): TemplateResult {
  const choose = ({ target }: Event) => {
    const app = dock.apps.find(({ name }) => name === (target as HTMLSelectElement).value);
    if (app) showApp(app);
    redraw();
  };
  return html`<select aria-label="选择应用" @change=${choose}>
    ${repeat(
      byChange(dock.apps),
      ({ name }) => name,
      (app) => html`<option value=${app.name} .selected=${app.name === dock.name}>
        ${displayName(app)} · v${app.latestRev || 0}
      </option>`,
    )}
  </select>`;
}

function modeButton(mode: typeof dock.mode, label: string, tip: string): TemplateResult {
  const choose = () => {
    dock.mode = mode;
    redraw();
  };
  return html`<button type="button" class="small" title=${tip} aria-pressed=${dock.mode === mode} @click=${choose}>
    ${label}
  </button>`;
}

function view(rev: number): void {
  dock.rev = rev;
  redrawAll();
}

function historyNotice(): TemplateResult | typeof nothing {
  const { rev, latest, supportsRevs } = dock;
  if (!supportsRevs || !latest || rev === latest) return nothing;
  return html`<div class="notice warn">
    <span class="grow">正在查看历史修订 v${rev}（只读）。最新是 v${latest}。</span>
    <button type="button" class="small" @click=${() => view(latest)}>回到最新</button>
  </div>`;
}

function revisionBand(): TemplateResult | typeof nothing {
  if (!dock.revisions.length) return nothing;
  const chip = ({ rev, at, summary, frozen }: Revision) => html`<button
    type="button"
    class="small"
    title="${timeOf(at)} · ${summary}${frozen ? ' · 已纳管冻结' : ''}"
    aria-pressed=${rev === dock.rev}
    @click=${() => view(rev)}
  >v${rev}${frozen ? '★' : ''}</button>`;
  return html`<div class="revisions" role="group" aria-label="修订">
    ${repeat(dock.revisions.toReversed(), ({ rev }) => rev, chip)}
  </div>`;
}

function actionsHtml(): TemplateResult {
  const { adopted, latest } = dock;
  const canAdopt = !adopted || latest > (adopted.rev ?? 0);
  return html`<div class="row app-actions">
    ${
      canAdopt
        ? html`<button type="button" class="primary" @click=${openForm}>${adopted ? '纳管新版本' : '纳管到我的应用'}</button>`
        : nothing
    }
    ${adopted ? html`<a href="apps.html" @click=${leadTo('apps')}>已纳管 v${adopted.version} · 去我的应用</a>` : nothing}
  </div>`;
}

async function openForm(): Promise<void> {
  const { adoptionForm } = await import('./adoption-form.ts');
  const { app } = dock;
  if (!app || adoption?.name === app.name) return; // what was typed stays
  const opened = adoptionForm(app, (adopted) => {
    if (adoption?.name === app.name) adoption = undefined;
    if (adopted && dock.name === app.name) {
      dock.adopted = adopted;
      void loadAppStatus({ anew: true });
    }
    redraw();
  });
  adoption = { name: app.name, form: opened };
  redraw();
  requestAnimationFrame(() => opened.focus('version'));
}

function menuButton(): TemplateResult {
  return html`<button type="button" class="icon small quiet" title="应用操作" aria-label="应用操作" aria-haspopup="menu"
    aria-expanded="false" @click=${openMenu}>⋯</button>`;
}

function openMenu({ currentTarget }: Event): void {
  const { app } = dock;
  const pick = (action: 'renameAppDialog' | 'deleteAppDialog') => async () => {
    menu.close();
    const dialogs = await import('./app-dialogs.ts');
    if (app) dialogs[action](app);
  };
  const menu = layer({
    kind: 'menu',
    label: '应用操作',
    at: currentTarget as HTMLElement,
    content: () => html`<button type="button" role="menuitem" @click=${pick('renameAppDialog')}>重命名</button>
      <button type="button" role="menuitem" class="danger" @click=${pick('deleteAppDialog')}>删除</button>`,
  });
}
