/*
 * Builds the download, history and verification sections of a page as `Markup` from release
 * records. Release values go in through `html`, which escapes whatever is not `Markup`, so nested
 * pieces are built with `html` too. An `Offer` pairs the release on offer with its installer's
 * address; the download and history sections both take it, and the history gives a link to that
 * version's row alone.
 */
import type { ClientRelease, ReleaseChange } from '#contracts/releases';
import { html, type Markup } from './markup.ts';
import { DEFAULT_REQUIREMENTS, formatBytes, formatDate } from './texts.ts';

/** A release as the page needs it; older records may lack the rest. */
export type Shown = Pick<ClientRelease, 'version' | 'status' | 'platform' | 'size' | 'sha256' | 'publishedAt'> & {
  notes?: string;
  changelog?: readonly (string | ReleaseChange)[];
  requirements?: Record<string, unknown>;
  file?: string;
  downloadKey?: string;
};

/** A release with the address of its installer. */
export interface Offer {
  release: Shown;
  href: string;
}

export function downloadSection({ release, href }: Offer): Markup {
  const { version, size, publishedAt, notes, changelog } = release;
  return html`
    <section id="download">
      <h2>下载与更新</h2>
      <p class="lead">只展示已通过评审的发布版。开发版与评审版不对外，避免测试包流到现场。</p>
      <p class="row">
        <a class="button primary" href="${href}">下载 ${version}</a>
        <span class="hint">${formatBytes(size)} · ${formatDate(publishedAt)}</span>
      </p>
      ${changelogList(changelog)}
      ${notes ? html`<p class="notes">${notes}</p>` : ''}
    </section>`;
}

export const nothingYet = html`
    <section id="download">
      <h2>下载与更新</h2>
      <p class="lead">首个发布版正在评审中。客户端完成开发后进入评审，评审通过即在此开放下载。</p>
    </section>`;

/**
 * A missing changelog and an empty one both give the sentence that nothing was noted, so no empty
 * list is shown. A plain-text entry has no type and gets no tag.
 */
function changelogList(changelog: Shown['changelog']): Markup {
  if (!changelog?.length) return html`<p class="muted">这一版没有填写变更说明。</p>`;
  const item = (change: string | ReleaseChange) => {
    const type = typeof change === 'string' ? '' : change.type;
    return html`<li>${type ? html`<span class="tag">${type}</span> ` : ''}${textOfChange(change)}</li>`;
  };
  return html`<ul class="changes">${changelog.map(item)}</ul>`;
}

/**
 * Also takes undefined, because the history asks for the first entry of a changelog that may be
 * missing or empty; its cell then stays blank.
 */
function textOfChange(change: string | ReleaseChange | undefined): string {
  return typeof change === 'string' ? change : (change?.text ?? '');
}

export function historySection(list: readonly Shown[], { release: latest, href }: Offer): Markup {
  const row = ({ version, publishedAt, size, changelog }: Shown) => {
    const isLatest = version === latest.version;
    return html`
          <tr>
            <td><strong>${version}</strong>${isLatest ? html` <span class="tag ok">当前</span>` : ''}</td>
            <td>${formatDate(publishedAt)}</td>
            <td>${formatBytes(size)}</td>
            <td class="wide-only">${textOfChange(changelog?.[0])}</td>
            <td>${
              isLatest
                ? html`<a href="${href}">下载</a>`
                : html`<span class="muted" title="历史版本仅留记录，不提供下载">已归档</span>`
            }</td>
          </tr>`;
  };
  return html`
    <section id="history">
      <h2>历史版本</h2>
      <p class="lead">只提供<b>最新发布版</b>的下载；历史版本仅保留记录，不再提供下载链接。</p>
      <table>
        <thead>
          <tr><th>版本</th><th>发布日期</th><th>大小</th><th class="wide-only">说明</th><th></th></tr>
        </thead>
        <tbody>${list.length ? list.map(row) : html`<tr><td colspan="5">还没有发布版。</td></tr>`}
        </tbody>
      </table>
    </section>`;
}

export function verifySection({ version, sha256, requirements }: Shown): Markup {
  // The later spread wins key by key: `{ ram: '16 GB' }` replaces the memory line and keeps the
  // default system and disk. Missing requirements add nothing.
  const { os, disk, ram } = { ...DEFAULT_REQUIREMENTS, ...requirements };
  const needs = [
    ['操作系统', os],
    ['磁盘', disk],
    ['内存', ram],
    ['网络', '首次安装需联网；运行期可按现场要求离线'],
  ];
  // Joined with line breaks before they reach `html`, since an array handed to it would be run
  // together without any. The joined text is escaped as one value, and `pre` keeps its lines.
  const commands = [
    '# 计算校验值（Windows 自带）',
    `certutil -hashfile qz-tarnello-${version}-win-x64.exe SHA256`,
    '',
    '# 应等于',
    sha256,
  ];
  return html`
    <section id="verify">
      <h2>下载后请先校验</h2>
      <p class="lead">每个安装包都用 Ed25519 签名，签名的对象是下面的 SHA-256。校验不一致请勿安装，并联系我们。</p>
      <pre tabindex="0">${commands.join('\n')}</pre>
      <h3>系统要求</h3>
      <dl>${needs.map(([name, value]) => html`<dt>${name}</dt><dd>${value}</dd>`)}</dl>
    </section>`;
}
