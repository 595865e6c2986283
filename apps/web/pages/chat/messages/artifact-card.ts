/*
 * Draws the card of one file and carries out what its buttons ask for. The record's kind decides
 * the badge and whether a preview is possible, and its source decides the wording and style.
 * Downloads go through an address built from the id, while showing or opening the file on this
 * machine goes through the desktop bridge. Results of copying and of desktop actions are told in
 * toasts, so callers get no value back.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { copyText, desktopBridge, toast } from '../../kit/index.ts';
import { MOCK_BASE } from '../turns/chat-api.ts';
import { type ArtifactCard, kindOf, SOURCES } from './artifact-records.ts';
import { fmtSize } from './chat-fmt.ts';
import { openArtifactPreview } from './chat-preview.ts';

/** One file that a turn has made, with what can be done with it. */
export function artItem(card: ArtifactCard): TemplateResult {
  const { id, name, relPath, description, size, source } = card;
  const { badge, label } = kindOf(card);
  return html`<div class="art-card ${source === 'present' ? 'present' : ''}" data-art-id=${id}>
    <span class="art-badge" aria-hidden="true">${badge}</span>
    <div class="art-text">
      <div class="art-name cut" title=${relPath || name}>${name}</div>
      ${description ? html`<div class="art-desc">${description}</div>` : nothing}
      <div class="art-meta">${label} · ${fmtSize(size)} · ${SOURCES[source]?.label ?? '生成'}</div>
    </div>
    <div class="art-actions">${previewButton(card)} ${fileButtons(card)}</div>
  </div>`;
}

function previewButton(card: ArtifactCard): TemplateResult {
  // A kind without preview keeps its button, disabled, so that the title can explain why.
  const possible = kindOf(card).preview;
  return html`<button
    type="button"
    class="small"
    title=${possible ? '页内预览' : '这种类型只支持下载（zip / Office / PDF 不页内预览）'}
    aria-label=${possible ? `预览 ${card.name}` : `${card.name} 只支持下载`}
    ?disabled=${!possible}
    @click=${() => openArtifactPreview(card)}
  >预览</button>`;
}

function fileButtons(card: ArtifactCard): TemplateResult {
  const { id, name } = card;
  return html`<a
      class="button small"
      href=${artUrl(id, 'content')}
      download=${name}
      title="下载到本机"
      aria-label="下载 ${name}"
    >下载</a>
    <button
      type="button"
      class="small"
      title="复制相对路径"
      aria-label="复制 ${name} 的相对路径"
      @click=${(event: Event) => copyArtifactPath(card, event.currentTarget as HTMLElement)}
    >路径</button>
    ${
      desktopBridge()?.artifact
        ? html`<button
          type="button"
          class="small"
          title="在文件夹中显示"
          aria-label="在文件夹中显示 ${name}"
          @click=${() => revealArtifact(id)}
        >定位</button>`
        : nothing
    }`;
}

const PATH_LABEL_MS = 1200;
/**
 * Holds the running timer of a button. The weak keys let a button that has left the page be
 * collected.
 */
const pathLabels = new WeakMap<HTMLElement, number>();

async function copyArtifactPath({ relPath }: ArtifactCard, button: HTMLElement): Promise<void> {
  // `relPath` may be empty, and then there is nothing to put on the clipboard.
  if (!relPath) return toast('没有可复制的相对路径');
  if (!(await copyText(relPath))) return toast('复制失败：浏览器不允许写剪贴板');
  // Without this a second click at 800 ms would lose its '已复制' at 1200 ms, just 400 ms later, when
  // the first timer fires.
  clearTimeout(pathLabels.get(button));
  // The label is fixed text in the template, so lit does not restore it on a redraw; the timer has
  // to.
  button.textContent = '已复制';
  const back = () => {
    button.textContent = '路径';
  };
  pathLabels.set(button, window.setTimeout(back, PATH_LABEL_MS));
  toast(`已复制相对路径：${relPath}`);
}

export function revealArtifact(id: string): Promise<void> {
  return onDesktop('reveal', id, '网页形态不支持在本机文件夹中显示', '已在文件夹中显示', '定位失败');
}

export function openArtifactNative(id: string): Promise<void> {
  return onDesktop('open', id, '网页形态不支持用本机应用打开', '已用默认应用打开', '打开失败');
}

/** The desktop host alone turns an id into a path of this machine. */
async function onDesktop(
  action: 'reveal' | 'open',
  id: string,
  absent: string,
  done: string,
  failed: string,
): Promise<void> {
  // Looked up at the time of the call, so a page without the bridge gets the `absent` text instead
  // of an error.
  const host = desktopBridge()?.artifact;
  if (!host) return toast(absent);
  try {
    // Called on `host` itself, which keeps `this` for the bridge's method. A refusal comes back as
    // `ok: false`, a breakdown as an exception, and both end in a toast.
    const reply = await host[action](id);
    toast(reply.ok ? done : `${failed}：${reply.message || '未知原因'}`);
  } catch (fault) {
    toast(`${failed}：${(fault as Error).message || '本机能力不可用'}`);
  }
}

/** The gateway serves a file by its id alone, never by a path. */
export function artUrl(id: string, part: 'preview' | 'content'): string {
  // Encoding keeps a slash or question mark in an id from changing the route: 'a/b' becomes
  // 'a%2Fb'.
  return `${MOCK_BASE()}/artifacts/${encodeURIComponent(id)}/${part}`;
}
