/*
 * Shows one artifact in a layer: as an image, as pages of text, or as a sentence saying that it
 * can only be downloaded. Opening sets up closures over the current card, body and pager; `show`
 * changes the last two and has the layer draw again. Text comes from the data module by id and
 * offset and passes through the page and pager builders. A module-level hook ties the preview
 * opened last to the records that come at a turn's end.
 */
import { html, nothing, type TemplateResult } from 'lit';
import { type Layer, latest, layer } from '#kit';
import { artifactText, artUrl, type TextPage } from '../../../data/chat/artifacts.ts';
import { fmtSize } from '../chat-fmt.ts';
import { md } from '../markdown/render.ts';
import { openArtifactNative, revealArtifact, shellArtifacts } from './artifact-actions.ts';
import { type ArtifactCard, kindOf } from './artifact-records.ts';
import { csvTableHtml } from './csv.ts';

/**
 * Both the limit of a request and the step of the pager, which must agree or lines would be
 * skipped or repeated.
 */
const ART_PAGE_LINES = 2000;

const DOWNLOAD_ONLY: Record<string, string> = {
  pdf: 'PDF 不在页内预览，请下载后用本地应用打开。',
  archive: '压缩包不在页内预览，请下载后解压。',
  office: 'Office 文档不在页内预览，请下载后用本地应用打开。',
};

/**
 * Does nothing until a preview is opened, so `renewPreview` can be called at any time.
 */
let followFile = (_cards: ArtifactCard[]) => {};

/** The files of a turn may get other ids at its end: an open preview goes on with the one that its file has now. */
export function renewPreview(cards: ArtifactCard[]): void {
  followFile(cards);
}

/** Shows a file of a turn in a layer over the page. */
export function openArtifactPreview(opened: ArtifactCard): void {
  let card = opened;
  followFile = (cards) => {
    // The path identifies the file while its id may change. A card without a path, or without a
    // match, stays as it is.
    card = cards.find((other) => other.relPath && other.relPath === card.relPath) ?? card;
    view.update();
  };
  const newest = latest();
  let body: unknown = '正在加载…';
  let pager: TemplateResult | typeof nothing = nothing;
  const show = (next: unknown, page?: TextPage) => {
    body = next;
    pager = page ? pagerHtml(page, turnTo) : nothing;
    view.update();
  };
  const turnTo = async (offset: number) => {
    // Taking a new signal outdates the request before it, so of two quick page turns the later one
    // wins whatever order the answers arrive in.
    const signal = newest();
    show('正在加载…');
    const page = await artifactText(card.id, { offset, limit: ART_PAGE_LINES }, signal);
    if (signal.aborted) return;
    // A string is a message to show in place of a page, and it gets no pager.
    if (typeof page === 'string') show(page);
    else show(pageHtml(card.kind, page.text), page);
  };
  // The closures above use `view`, so none of them may run before this assignment; the first
  // `show` therefore comes below.
  const view: Layer = layer({
    label: card.name,
    class: 'art-preview',
    focus: '.art-close',
    onClose: newest, // whatever is still on its way comes too late
    // Reads the variables afresh at each draw, which is why setting them and calling `update` is
    // enough.
    content: () => html`${headHtml(card, () => view.close())}
      <div class="art-body" tabindex="0">${body}</div>
      ${pager}`,
  });
  if (card.kind === 'image') {
    // A picture is loaded by the browser itself, so its failure arrives as an event on the
    // element.
    const broken = () => show('图片加载失败：文件可能已被删除或移动。');
    show(html`<img alt=${card.name} src=${artUrl(card.id, 'preview')} @error=${broken} />`);
  } else if (kindOf(card).preview) turnTo(0);
  else show(DOWNLOAD_ONLY[card.kind] ?? '这个文件类型只支持下载。');
}

function headHtml(card: ArtifactCard, close: () => void): TemplateResult {
  const { id, name, size, relPath, description } = card;
  // Parts that are empty, such as a size of 0, are left out together with their separator.
  const about = [kindOf(card).label, size ? fmtSize(size) : '', relPath].filter(Boolean).join(' · ');
  return html`<header class="art-head">
    <div class="grow">
      <h2 class="cut" title=${name}>${name}</h2>
      <div class="muted small cut" title=${description || relPath || name}>${about}</div>
    </div>
    <a class="button small" href=${artUrl(id, 'content')} download=${name}>下载</a>
    ${
      shellArtifacts()
        ? html`<button type="button" class="small" @click=${() => revealArtifact(id)}>在文件夹中显示</button>
          <button type="button" class="small" @click=${() => openArtifactNative(id)}>用默认应用打开</button>`
        : nothing
    }
    <button type="button" class="small art-close" aria-label="关闭预览（Esc）" @click=${close}>关闭</button>
  </header>`;
}

function pageHtml(kind: string, text: string): unknown {
  if (kind === 'markdown') return html`<div class="body">${md(text)}</div>`;
  // A CSV text without rows gives no table and falls through to plain text.
  return (kind === 'csv' && csvTableHtml(text)) || html`<pre class="art-plain">${text}</pre>`;
}

/**
 * With 4500 lines and offset 2000, a full page reads 2001–4000; back goes to 0 and forward to
 * 4000. The pager is left out when the page holds the whole file.
 */
function pagerHtml({ text, offset, totalLines, eof }: TextPage, turnTo: (offset: number) => void) {
  // Splitting an empty text would still give one piece, so it is counted as 0 here.
  const lines = text ? text.split('\n').length : 0;
  if (totalLines <= lines || (totalLines <= ART_PAGE_LINES && offset === 0)) return nothing;
  return html`<footer class="art-pager">
    <button type="button" class="small" ?disabled=${offset === 0}
      @click=${() => turnTo(Math.max(0, offset - ART_PAGE_LINES))}>上一页</button>
    <span>第 ${lines ? offset + 1 : 0}–${offset + lines} 行 / 共 ${totalLines} 行</span>
    <button type="button" class="small" ?disabled=${eof} @click=${() => turnTo(offset + ART_PAGE_LINES)}>下一页</button>
  </footer>`;
}
