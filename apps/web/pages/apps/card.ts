/*
 * Draws one app of the list as a card and wires its buttons to preview, rename, deletion,
 * configuration, submission and upgrade. appCard settles the title and the state first, and the
 * state then decides which row of actions is drawn and what its main button does. Whatever the app
 * object itself doesn't hold is read from the shared page object while rendering, so a card shows
 * the moment it was drawn and has to be drawn again after a change. The detail and configuration
 * panels are imported when their button is pressed, and both get loadApps to call after a change.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { AppListItem, AppState } from '#contracts/apps';
import { icon, statusTag, type Tone, whileBusy } from '#kit';
import { appStatusBadge } from '../cards/app-status.ts';
import { displayName } from '../cards/app-words.ts';
import { renameDialog } from '../cards/rename-app.ts';
import { leadTo } from '../client/index.ts';
import { capabilitiesOf, declaresScopes, isNewToMarket, reviewNote, submittedAt } from './card-facts.ts';
import { DELETABLE_STATES, openDelete } from './delete-dialog.ts';
import { fmtTime } from './formats.ts';
import { loadApps } from './list.ts';
import { preview, refreshPreview } from './preview.ts';
import { publisher } from './publish/session.ts';
import { openSubmit } from './publish/submission.ts';
import { page, stateOf } from './state.ts';
import { upgrade } from './upgrade.ts';

/** One app: what it is, how far it has come, and what can be done with it now. */
export function appCard(app: AppListItem): TemplateResult {
  const { name, manifest, hasManifest, files, updatedAt, adopted } = app;
  const title = displayName(app);
  // The test on name keeps the app from counting as its own twin. Two apps titled 水泵 and named
  // pump and pump-2 become 水泵（pump） and 水泵（pump-2）, so the tooltip and the spoken label tell them
  // apart too.
  const hasTwin = page.apps.some((other) => other.name !== name && displayName(other) === title);
  const label = hasTwin ? `${title}（${name}）` : title; // apps of one template are called alike
  // With || an empty description counts as none. An app that has its app.json but no description
  // gets an empty line, and only one without app.json gets the remark.
  const about = String(manifest?.description || (hasManifest ? '' : '（没有 app.json，按散落文件展示）'));
  // An app that isn't adopted is a draft here without stateOf being asked, so what the market says
  // of its name has no effect on the card.
  const state = adopted ? stateOf(name) : 'draft';
  // The whole card shows the app; each control in it does its own work only.
  const open = ({ target }: Event) => (target as Element).closest('button, a') || void preview(name);
  return html`<article class="card app-card" data-app=${name} aria-label=${label} aria-current=${page.current?.name === name} @click=${open}>
    <h3 class="cut" title=${label}>${title}${hasTwin ? html` <span class="hint">${name}</span>` : nothing}</h3>
    <p class="badges">${badges(app)}</p>
    <p class="about" title=${about}>${about}</p>
    <p class="hint">${capabilitiesOf(app).length} 个能力 · ${files} 个文件 · ${fmtTime(updatedAt)}</p>
    ${state === 'returned' ? returnedNote(name) : nothing} ${updateMark(name)}
    <div class="actions">${adopted ? adoptedActions(app, state) : draftActions(app)}</div>
  </article>`;
}

function badges(app: AppListItem): unknown {
  const { name, type, adopted, latestRev, dataKeyId, dataKeySource } = app;
  const mark = (tone: Tone, text: string, tip: string) => html`<span title=${tip}>${statusTag(tone, text)}</span>`;
  const kind = html`<span class="tag type" data-type=${type}>${type}</span>`;
  if (!adopted) return kind;
  // Splits the key warnings below: an app that declares scopes gets either the one for an
  // inherited key or the one for a missing key, never both. An app that declares none gets
  // neither.
  const isInherited = dataKeySource === 'system';
  const missing = '声明了数据范围，但还没有 dataKeyId；点「配置」申请';
  // An adopted version without a rev counts as revision 0, so a latestRev of 1 already brings the
  // mark. With rev 3 and latestRev 3 there is none.
  return html`${kind} ${mark('ok', `v${adopted.version}`, '已纳管版本')}
    ${latestRev > (adopted.rev ?? 0) ? mark('warn', '有新修订', '有更新的修订未纳管') : nothing}
    ${
      declaresScopes(app) && isInherited
        ? mark('warn', '继承工程 KEY', '没有独立应用 KEY，运行时回退工程系统 KEY')
        : nothing
    }
    ${declaresScopes(app) && !isInherited && !dataKeyId ? mark('warn', '缺数据 KEY', missing) : nothing}
    ${appStatusBadge(stateOf(name), {
      version: page.statuses.get(name)?.local?.adopted?.version,
      className: 'badge-type',
    })}`;
}

function returnedNote(name: string): TemplateResult {
  // An app whose status hasn't been loaded is passed on as an empty object, so reviewNote has to
  // cope with every field absent. The shown text may be shorter than whole, which goes into the
  // tooltip.
  const { text, whole } = reviewNote(page.statuses.get(name) ?? {});
  return html`<p class="notice bad" title=${whole}>${text}</p>`;
}

function updateMark(name: string): TemplateResult | typeof nothing {
  const update = page.updates.get(name);
  // An app without an update entry and one whose update check was offline look the same here: no
  // button, and no word of a failure.
  if (!update || update.offline || !update.updateAvailable) return nothing;
  // The preview is refreshed only after the upgrade has resolved; a rejected upgrade skips it.
  // Both steps form one promise, so whileBusy waits for the two together.
  return html`<button type="button" class="small update" @click=${whileBusy(() => upgrade(name).then(() => refreshPreview(name)))}>
    可升级到 ${update.latestVersion} · 点击升级
  </button>`;
}

function draftActions(app: AppListItem): TemplateResult {
  const rename = () =>
    renameDialog(app, { isAdopted: false, about: '只改本机显示名，目录名不变', renamed: () => loadApps() });
  return html`${lookButtons(app)}
    <button type="button" class="small" title="只改本机显示名，目录名不变" @click=${rename}>重命名</button>
    <button type="button" class="small danger" title="只删本机草稿，不影响市场已上架版本" @click=${() => openDelete(app)}>删除</button>
    <span class="hint">未纳管 · 先在右栏「纳管到我的应用」</span>`;
}

/** Whatever the market says of the app, a button keeps its place: it may be on the point of being pressed. */
function adoptedActions(app: AppListItem, state: AppState): TemplateResult {
  // Worked out by exclusion: a state that isn't in this list, a newly added one included, gets the
  // link for going on with the work.
  const isOpen = !['submitted', 'returned', 'published', 'offline'].includes(state);
  const tip = '删除这个从未发布的应用（本地文件 + 市场记录），不可恢复';
  return html`${lookButtons(app)}
    <button type="button" class="small" title="查看 appId、dataKeyId 与数据权限" @click=${() => configure(app)}>${icon('gear')}配置</button>
    ${
      DELETABLE_STATES.includes(state)
        ? html`<button type="button" class="small danger" title=${tip} @click=${() => openDelete(app)}>删除</button>`
        : nothing
    }
    ${isOpen ? html`<a class="button small" href="chat.html" @click=${leadTo('chat')}>继续开发…</a>` : nothing}
    ${state === 'submitted' ? html`<span class="hint">${submissionText(app.name)}</span>` : nothing}
    ${mainAction(app.name, state)}`;
}

function submissionText(name: string): string {
  // A submission whose time isn't known falls back to the plain waiting text.
  const at = submittedAt(page.statuses.get(name) ?? {});
  return at ? `已提交 ${fmtTime(at)}` : '等待市场审核';
}

/**
 * States in which the market has the next move. A state left out of this table ends in a button
 * that can be pressed, unless mainAction handles it by itself, as it does with returned.
 */
const WAITING: Partial<Record<AppState, [label: string, tip: string]>> = {
  submitted: ['送审中', '已送审，等待市场审核'],
  published: ['已上架', '市场已上架'],
  offline: ['已下架', '市场已下架'],
};

/** The next step. Where it is somebody else's, the button says so. */
function mainAction(name: string, state: AppState): TemplateResult {
  const waiting = WAITING[state];
  // News turns a waiting or returned app back into one that can be submitted. A submitted app
  // never counts as news, so its button stays disabled until the market has decided.
  const isNews = state !== 'submitted' && isNewToMarket(page.statuses.get(name) ?? {});
  if (waiting && !isNews)
    return html`<button type="button" class="small main" disabled title=${waiting[1]}>${waiting[0]}</button>`;
  if (state === 'returned' && !isNews) {
    const tip = '退回后市场要求版本递增：回右栏纳管新版本再提交';
    return html`<a class="button small primary main" href="chat.html" title=${tip} @click=${leadTo('chat')}>回右栏纳管新版本</a>`;
  }
  // Reached by states that aren't waiting, and by published, offline and returned apps that have
  // something new for the market.
  return html`<button type="button" class="small primary main" @click=${whileBusy(() => openSubmit(name))}>提交发布申请</button>`;
}

function lookButtons(app: AppListItem): TemplateResult {
  return html`<button type="button" class="small" @click=${() => preview(app.name)}>预览</button>
    <button type="button" class="small" title="查看概览、版本、KEY、数据授权与环境" @click=${() => showDetail(app)}>详情</button>`;
}

async function showDetail(app: AppListItem): Promise<void> {
  const { openAppDetail } = await import('./detail/apps-detail.ts');
  // Without a loaded status the panel still needs a state, so the least that the list itself
  // proves is handed over.
  const status = page.statuses.get(app.name) ?? { state: app.adopted ? 'adopted' : 'draft' };
  openAppDetail(app, { account: publisher.account, status, onChanged: loadApps });
}

async function configure(app: AppListItem): Promise<void> {
  // openAppConfig ignores an app that isn't adopted, which is why only adoptedActions offers this
  // button.
  const { openAppConfig } = await import('./config/app-config.ts');
  openAppConfig(app, { account: publisher.account, onChanged: loadApps });
}
