/*
 * Shows one app in a panel beside the list and offers the work that can be done on it.
 * `page.current` says which app is shown, while `panel` holds its source text, a fault and the
 * last message. Opening draws at once; for ArkTS code a second drawing follows when the source has
 * come. The buttons pass the app's name along, so a result that comes late can be matched against
 * the app shown by then.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { keyed } from 'lit/directives/keyed.js';
import type { AppListItem } from '#contracts/apps';
import { failureText, saveFile, whileBusy } from '#kit';
import { appFrame } from '../cards/app-frame.ts';
import { openOutside } from '../client/index.ts';
import { appFileUrl, appSource, exportedApp, loadApps, packApp } from '../data/apps/apps.ts';
import { openSubmit } from './publish/submission.ts';
import { appNamed, changed, page } from './state.ts';
import { rollback } from './upgrade.ts';

/** What the panel says besides the app: the text of an app that no browser runs, and what became of a click. */
const panel = { source: '', fault: '', message: '', round: 0 };

/** Shows an app beside the list, at work if a browser can run it. */
export async function preview(name: string): Promise<void> {
  // An app that the page does not hold yet is looked up in a fresh list; if it is not there
  // either, the panel stays as it was.
  const app = appNamed(name) ?? (await loadApps()).data?.apps.find((one) => one.name === name);
  if (!app) return;
  page.current = app;
  // The round rises with each opening, even of the same app, and nothing else changes it.
  Object.assign(panel, { source: '', fault: '', message: '', round: panel.round + 1 });
  changed();
  // Waits for the next frame, so that the panel can be in the document before it is measured.
  requestAnimationFrame(showPanel);
  if (!isSource(app)) return;
  const { text, status } = await appSource(name, app.entry!);
  // Meanwhile the user may have closed the panel or chosen another app, whose text this answer
  // must not replace.
  if (page.current !== app) return;
  // Status 0 stands for a gateway that gave no answer; a 404 is told as HTTP 404.
  Object.assign(
    panel,
    status === 200 ? { source: text } : { fault: `源码读取失败（${status ? `HTTP ${status}` : '网关不可达'}）` },
  );
  changed();
}

/** The panel shows the version that is there now, if it shows this app. */
export async function refreshPreview(name: string): Promise<void> {
  if (page.current?.name === name) await preview(name);
}

/** In a narrow window the panel lies above the list, perhaps out of sight. */
function showPanel(): void {
  // This is the element on the page and hides the module's `panel` inside this function.
  const panel = document.querySelector('.app-preview');
  if (panel && panel.getBoundingClientRect().top < 0) panel.scrollIntoView();
}

/** Hides the panel, if it shows this app. */
export function closePreview(name = page.current?.name): void {
  // Without an argument the name is that of the current app, so whatever is shown gets closed.
  if (page.current?.name !== name) return;
  page.current = undefined;
  changed();
}

/**
 * `Index.ets` is source, `index.html` is not, and neither is an app without an entry.
 */
const isSource = ({ entry }: AppListItem) => /\.ets$/i.test(entry ?? '');

export function previewPanel(): TemplateResult | typeof nothing {
  if (!page.current) return nothing;
  const app = appNamed(page.current.name) ?? page.current; // its key may have come since
  const { name, entry, manifest } = app;
  return html`<section class="card app-preview" aria-label="应用预览">
    <header>
      <p class="grow">${name} · ${manifest?.name ?? ''} · ${identityOf(app)}</p>
      <button type="button" class="small" @click=${() => closePreview()}>收起</button>
    </header>
    <div class="row tools">
      <button type="button" class="small" ?disabled=${!entry} @click=${() => openOutside(appFileUrl(name, entry!))}>新窗口打开</button>
      <button type="button" class="small" @click=${whileBusy(() => saveList(name))}>导出清单</button>
      <button type="button" class="small" @click=${whileBusy(() => pack(name))}>打包 .vapp</button>
      <button type="button" class="small" @click=${whileBusy(() => goBack(name))}>回滚上一版</button>
      <button type="button" class="small primary" @click=${whileBusy(() => openSubmit(name))}>提交发布</button>
    </div>
    <p class="hint" role="status">${panel.message}</p>
    ${contentOf(app)}
  </section>`;
}

function contentOf(app: AppListItem): unknown {
  if (!app.entry) return html`<p class="empty">这个应用没有可预览的入口文件（缺 index.html / Index.ets）。</p>`;
  // The same round keeps the frame through redraws, so the running app does not start over each
  // time the page changes. A new round builds a new frame, which is how `refreshPreview` gets the
  // app loaded again.
  if (!isSource(app)) return keyed(panel.round, appFrame(appFileUrl(app.name, app.entry), '应用预览'));
  return html`<p class="hint">ArkTS 源码（鸿蒙工程里编译；这里先看代码）</p>
    ${panel.fault ? html`<p class="notice bad" role="alert">${panel.fault}</p>` : html`<pre tabindex="0">${panel.source}</pre>`}`;
}

/** Under which key the app reads data. */
function identityOf({ dataKeyId, dataKeySource }: AppListItem): string {
  if (!dataKeyId) return '数据身份：未绑定应用 KEY（将使用工程 KEY）';
  return `数据身份：${dataKeySource === 'system' ? '工程系统 KEY' : '应用 KEY'} ${dataKeyId.slice(0, 12)}…`;
}

function say(name: string, message: string): void {
  // Packing and exporting take time; a message for an app that is no longer shown is dropped.
  if (page.current?.name === name) panel.message = message;
  changed();
}

async function saveList(name: string): Promise<void> {
  const reply = await exportedApp(name);
  if (!reply.ok) return say(name, `导出失败：${failureText(reply)}`);
  const list = new Blob([JSON.stringify(reply.body, null, 2)], { type: 'application/json' });
  saveFile(`${name}.manifest.json`, list);
}

async function goBack(name: string): Promise<void> {
  // Opens the app anew only when the rollback went through, which also clears the message.
  if (await rollback(name)) await refreshPreview(name);
}

async function pack(name: string): Promise<void> {
  say(name, '正在打包 .vapp…');
  const { ok, data, message, status } = await packApp(name);
  say(
    name,
    ok && data
      ? `打包成功：${data.file}（${data.bytes} B · sha256=${data.sha256.slice(0, 12)}…）`
      : `打包失败：${(status && message) || status}`,
  );
}
