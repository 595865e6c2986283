/*
 * Turns one artifact record into its card: badge, name, description, a line of facts and the
 * buttons. Preview, download address and desktop actions come from neighbouring modules, and
 * copying the path is handled here. The only state kept between clicks is the timer that puts a
 * copy button's label back.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { toast } from '#kit';
import { artUrl } from '../../../data/chat/artifacts.ts';
import { fmtSize } from '../chat-fmt.ts';
import { copy } from '../copy.ts';
import { revealArtifact, shellArtifacts } from './artifact-actions.ts';
import { openArtifactPreview } from './artifact-preview.ts';
import { type ArtifactCard, kindOf, SOURCES } from './artifact-records.ts';

/** One file that a turn has made, with what can be done with it. */
export function artItemHtml(card: ArtifactCard): TemplateResult {
  const { id, name, relPath, description, size, source } = card;
  // An unknown kind still gets a general label and badge, with preview off; an unknown source
  // reads '生成' below.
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
  // Depends on the kind alone, so the button's title, spoken label and disabled state agree.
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
  // The desktop button is left out where there is no bridge, as in a browser, while download and
  // copy are offered regardless.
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
      shellArtifacts()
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
const pathLabels = new WeakMap<HTMLElement, number>();

/**
 * Takes the button as an argument because `event.currentTarget` is cleared once the event has been
 * dispatched, and this function goes on after an await.
 */
async function copyArtifactPath({ relPath }: ArtifactCard, button: HTMLElement): Promise<void> {
  if (!relPath) return toast('没有可复制的相对路径');
  if (!(await copy(relPath))) return;
  // Drops the timer of an earlier click, so the label stays for the full time after the latest
  // one.
  clearTimeout(pathLabels.get(button));
  button.textContent = '已复制';
  const back = () => {
    button.textContent = '路径';
  };
  // The new timer replaces the old entry, so the next click finds the one that is still to fire.
  pathLabels.set(button, window.setTimeout(back, PATH_LABEL_MS));
  toast(`已复制相对路径：${relPath}`);
}
