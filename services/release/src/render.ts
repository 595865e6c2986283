/*
 * Builds the public download page as one HTML string. renderLanding keeps the published releases,
 * picks the one to offer and pairs it with the address from hrefOf; that pair then feeds the hero
 * and the download, history and verify sections. Without an offer the hero changes its text and a
 * single notice takes the place of those sections. The releases come in through the options;
 * nothing is fetched here.
 */
import {
  downloadSection,
  historySection,
  nothingYet,
  type Offer,
  type Shown,
  verifySection,
} from './landing/download.ts';
import { html, type Markup } from './landing/markup.ts';
import { FEATURES, formatBytes, formatDate } from './landing/texts.ts';

export { escapeHtml } from '#common';
export { DEFAULT_REQUIREMENTS, FEATURES, formatBytes, formatDate } from './landing/texts.ts';

/** Each may be left out. */
export interface LandingOptions {
  /** The newest version first. Only what is published shows. */
  releases?: readonly Shown[];
  /** What is offered for download. */
  current?: Shown | null;
  /**
   * Shown as a tag beside the product name; an empty one leaves the tag out.
   */
  environmentId?: string;
  /** Where icon, styles and script lie. */
  assetBase?: string;
  /** The object storage, for a page that stands without the service. */
  downloadBase?: string;
  /** Where the service hands out installers. */
  downloadPath?: string;
  productName?: string;
  company?: string;
  adminUrl?: string;
  /** The website's filing number. */
  icp?: string;
  tagline?: string;
}

/** The public download page of the client, as one document. */
export function renderLanding(options: LandingOptions = {}): string {
  // The defaults step in for undefined alone: an empty productName or company stays empty on the
  // page.
  const { productName = 'Tarnello', company = 'Dorvane', adminUrl = '/release/console/', icp = '' } = options;
  const { assetBase = 'assets', environmentId = '' } = options;
  // Callers may pass unpublished builds too; they are dropped before the list is counted or shown
  // as history.
  const list = (options.releases ?? []).filter(({ status }) => status === 'published');
  // current is not filtered by status, so the caller must pass a published one. With null or
  // undefined the first of the list is offered, which is the newest only if the caller kept the
  // order.
  const latest = options.current ?? list[0];
  // Stays undefined when there is neither a current release nor a published one, and that decides
  // between the sections and nothingYet.
  const offer = latest && { release: latest, href: hrefOf(latest, options) };
  const about = `${productName}：行业鸿蒙 AI 工具，把物联接入的数据做成可交付应用。接入系统、数据资产目录、授权与应用交付；客户端官方下载、版本与校验值。`;
  // Plain values put into html are escaped, while the results of nested html calls go in as
  // markup. A fragment written as an ordinary string would show its tags as text.
  const page = html`<!doctype html>
<html lang="zh-CN" data-theme="brand">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>${productName} · 行业鸿蒙AI工具</title>
    <meta name="description" content="${about}">
    <link rel="icon" href="${assetBase}/icon-tile.png">
    ${['tokens', 'base', 'release'].map((name) => html`<link rel="stylesheet" href="${assetBase}/css/${name}.css">`)}
    <script type="module" src="${assetBase}/js/landing.js"></script>
  </head>
  <body class="landing">
    <header>
      <img src="${assetBase}/icon-tile.png" alt="Dorvane" width="28" height="28">
      <strong>${productName}</strong>
      ${environmentId ? html`<span class="tag">${environmentId}</span>` : ''}
      <nav>
        <a href="#features">产品能力</a>
        <a href="#download">下载</a>
        <a href="#verify">校验</a>
        <a href="${adminUrl}" rel="nofollow">管理端</a>
      </nav>
    </header>
    <main>
    ${hero(options, productName, offer, list.length)}
    ${features}
    ${offer ? [downloadSection(offer), historySection(list, offer), verifySection(offer.release)] : nothingYet}
    </main>
    <footer>
      <p>${company} · ${productName}</p>
      <p class="hint">${icp ? `${icp} · ` : ''}版本数据来自发布台账，未发布的包不会出现在这里</p>
    </footer>
  </body>
</html>
`;
  return page.text;
}

/** The installer at the service, or in the object storage when the page stands without it. */
function hrefOf({ version, file, downloadKey }: Shown, options: LandingOptions): string {
  const { downloadBase = '', downloadPath = '/release/dl' } = options;
  // Takes off one final slash, so a base written with or without it gives the same address.
  const base = (address: string) => address.replace(/\/$/, '');
  // At the service the version alone names the installer: 0.5.0 becomes /release/dl/0.5.0.
  if (!downloadBase) return `${base(downloadPath)}/${encodeURIComponent(version)}`;
  // Each segment is encoded by itself to keep the slashes between them: 1.2.0 with the file 'a
  // b.exe' gives 1.2.0/a%20b.exe. An empty downloadKey falls back to version and file just like a
  // missing one.
  const key = (downloadKey || `${version}/${file}`).split('/').map(encodeURIComponent).join('/');
  return `${base(downloadBase)}/artifacts/${key}`;
}

/**
 * published is the length of the filtered list, so an offer that came in through current alone is
 * not counted.
 */
function hero(options: LandingOptions, productName: string, offer: Offer | undefined, published: number): Markup {
  const { tagline = '把城轨物联接入的数据做成可交付的应用' } = options;
  const more = html`<a class="button" href="#features">了解能力</a>`;
  if (!offer) {
    return html`
    <section class="hero">
      <div>
        <h1>${tagline}</h1>
        <p class="row">${more}<span class="hint">客户端发布版评审中，通过后在此开放下载</span></p>
      </div>
    </section>`;
  }
  // The card shows the first 16 characters of the hash; its tooltip and the copy button carry the
  // whole.
  const { version, publishedAt, size, platform, sha256 } = offer.release;
  return html`
    <section class="hero">
      <div>
        <p class="kicker">${productName} · 行业鸿蒙AI工具 · Windows 客户端</p>
        <h1>${tagline}</h1>
        <p class="lead">面向行业场景的鸿蒙智能体与应用开发工具：接入系统 → 数据资产目录 → 授权 → 应用生成与交付。现场断网可用，授权判定 fail-closed，关键动作全部留审计。</p>
        <p class="row"><a class="button primary" href="${offer.href}">下载客户端 ${version}</a>${more}</p>
        <p class="hint">最新发布 ${formatDate(publishedAt)} · ${formatBytes(size)} · 已发布 ${published} 个版本</p>
      </div>
      <aside class="card">
        <span class="tag ok">最新发布版</span>
        <strong class="version">${version}</strong>
        <dl>
          <dt>发布日期</dt><dd>${formatDate(publishedAt)}</dd>
          <dt>安装包大小</dt><dd>${formatBytes(size)}</dd>
          <dt>平台</dt><dd>${platform === 'harmony' ? '鸿蒙' : platform}</dd>
          <dt>SHA-256</dt><dd><code title="${sha256}">${sha256.slice(0, 16)}…</code></dd>
        </dl>
        <button type="button" data-copy="${sha256}">复制 SHA-256</button>
      </aside>
    </section>`;
}

/**
 * Made once when the module loads and shared by all pages, which works because no option goes into
 * it.
 */
const features = html`
    <section id="features">
      <h2>三件事，一条链路</h2>
      <p class="lead">数据从现场系统进来，经过目录与授权，最后变成可交付的应用——每一段都能查、能停、能退。</p>
      <div class="features">${FEATURES.map(
        ({ no, title, lead, body }) => html`
        <article class="card">
          <span class="no">${no}</span>
          <h3>${title}</h3>
          <p><b>${lead}</b></p>
          <p class="muted">${body}</p>
        </article>`,
      )}
      </div>
    </section>`;
