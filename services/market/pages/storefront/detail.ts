/*
 * Loads one app and shows its details in a drawer: the way to get it, its description, its data
 * needs and its version history. `openApp` is the entry; it opens nothing until a usable reply is
 * there, and `detail` then builds the content from that reply alone. The manifest of the current
 * version feeds both the plain summary of capabilities and the technical block.
 */
import { html, nothing, type TemplateResult } from 'lit';
import type { PackageManifest } from '#contracts/manifest';
import type { PublicAppDetail } from '#contracts/market-apps';
import { dayAndTime, drawer, facts, fileSize, latest } from '#kit';
import { loadApp } from '../calls/apps.ts';
import { tagChip } from '../shared/pills.ts';
import { actionLink, capabilitySummary, shapeOf } from '../shared/ways.ts';
import { categoryOf, publishedIn } from './apps.ts';

/**
 * Shared by the calls of `openApp`, so that requests started one after another can be told apart.
 */
const newest = latest();

/** Shows all that the market says of an app. What can't be read, or isn't online, stays closed. */
export async function openApp(appId: string): Promise<void> {
  const signal = newest();
  const reply = await loadApp(appId, signal);
  // The signal is checked again after the wait: a reply whose signal was aborted meanwhile must
  // not open a drawer.
  if (signal.aborted || !reply.ok || !reply.data.publishedVersion) return;
  const app = reply.data;
  drawer({
    title: app.name,
    subtitle: `${app.appId} · v${app.publishedVersion} · ${app.typeLabel || shapeOf(app).label}`,
    content: () => detail(app),
  });
}

function detail(app: PublicAppDetail): TemplateResult {
  // The signature notice needs `publishedTrusted` to be exactly false; a field that is absent
  // shows no notice.
  const { description, tags, author, changelog, publishedTrusted } = app;
  const versions = publishedIn(app);
  // If the published version isn't among the published entries, the first of them stands in. With
  // no entries the manifest is empty, and the summary says that nothing was declared.
  const current = versions.find(({ version }) => version === app.publishedVersion) ?? versions[0];
  const manifest: Partial<PackageManifest> = current?.manifest ?? {};
  return html`
    ${actionBlock(app)}
    ${publishedTrusted === false ? html`<p class="notice warn">该版本未完成签名校验，请联系管理员。</p>` : nothing}
    <p class=${description ? 'text' : 'muted'}>${description || '（无说明）'}</p>
    ${facts([
      ['分类', html`<span class="tag">${categoryOf(app).name}</span>`],
      ['标签', tags.length ? tags.map(tagChip) : null],
      ['开发者', author],
    ])}
    ${changelog.trim() ? html`<section><h3>更新日志</h3><p class="text">${changelog}</p></section>` : nothing}
    <section><h3>能力与数据范围</h3><p>${capabilitySummary(manifest.requestedCapabilities)}</p></section>
    <details>
      <summary>技术信息（集成商）</summary>
      <pre>${JSON.stringify(technical(app, manifest), null, 2)}</pre>
    </details>
    <section>
      <h3>版本记录</h3>
      ${
        versions.length
          ? html`<ul class="versions">${versions.map((version) => versionRow(app, version))}</ul>`
          : html`<p class="muted">暂未上架</p>`
      }
    </section>`;
}

function actionBlock(app: PublicAppDetail): TemplateResult {
  // An undefined `text` lets `actionLink` choose its own label, such as the one that came with the
  // download.
  return html`
    <div class="action-block">
      ${actionLink(app, { look: 'primary large', text: app.action === 'run' ? '打开应用' : undefined })}
      <p class="hint">${shapeOf(app).hint}</p>
    </div>`;
}

function versionRow(
  app: PublicAppDetail,
  { version, size, publishedAt, updatedAt }: PublicAppDetail['versions'][number],
): TemplateResult {
  // Passing `version` gives a downloadable app a link to exactly this version. For an app that is
  // run, `actionHref` ignores it, so its rows share one address.
  return html`
    <li>
      <strong>v${version}</strong> ${version === app.publishedVersion ? html`<span class="tag ok">最新</span>` : nothing}
      <span class="hint grow">${fileSize(size)} · 发布 ${dayAndTime(publishedAt || updatedAt)}</span>
      ${actionLink(app, { look: 'small', version })}
    </li>`;
}

/**
 * The null and empty-list defaults matter because `JSON.stringify` leaves out undefined fields;
 * this way the keys stay visible when the manifest lacks them.
 */
function technical({ appId, publishedVersion, type, author }: PublicAppDetail, manifest: Partial<PackageManifest>) {
  return {
    appId,
    version: publishedVersion,
    type,
    entry: manifest.entry ?? null,
    capabilities: manifest.requestedCapabilities ?? [],
    dataScopes: manifest.requestedScopes ?? null,
    author,
  };
}
