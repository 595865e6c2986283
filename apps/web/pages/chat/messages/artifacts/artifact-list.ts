import { html, nothing, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { artUrl } from '../../../data/chat/artifacts.ts';
import { type Bubble, bubbles, change } from '../bubble.ts';
import { artRefResolver } from '../markdown/references.ts';
import type { MdOptions } from '../markdown/render.ts';
import { artItemHtml } from './artifact-card.ts';
import { openArtifactPreview, renewPreview } from './artifact-preview.ts';
import { type ArtifactCard, type ArtifactInput, artKeyOf, dedupeArts, kindOf } from './artifact-records.ts';

const ART_FOLD_LIMIT = 4;

/**
 * Merges files into a message's and gives the number of those added or changed. `final`: the list is the turn's last
 * word and replaces all in its order.
 */
export function mergeArts(bubble: Bubble, list: ArtifactInput[], { final = false }: { final?: boolean } = {}): number {
  const incoming = dedupeArts(list);
  const changed = final ? incoming : incoming.filter((card) => isNews(card, bubble.files));
  if (changed.length === 0) return 0;
  setFiles(bubble, final ? incoming : merged(bubble.files, changed));
  if (final) renewPreview(bubble.files);
  return changed.length;
}

/** Takes away the cards of files whose records are gone: those named, or all. */
export function dropArts(gone?: ReadonlySet<string>): void {
  for (const bubble of bubbles) {
    const left = bubble.files.filter(({ id }) => gone && !gone.has(id));
    if (left.length < bubble.files.length) setFiles(bubble, left);
  }
}

function setFiles(bubble: Bubble, files: ArtifactCard[]): void {
  change(bubble, { files, allFiles: bubble.allFiles && files.length > ART_FOLD_LIMIT });
  bubble.stream?.refer(mdArgs(files)); // the answer may have named a file before it was there
}

function isNews(card: ArtifactCard, cards: ArtifactCard[]): boolean {
  const known = cards.find((other) => artKeyOf(other) === artKeyOf(card));
  return known?.id !== card.id || known.source !== card.source || known.description !== card.description;
}

function merged(cards: ArtifactCard[], changed: ArtifactCard[]): ArtifactCard[] {
  const all = new Map(cards.map((card) => [artKeyOf(card), card]));
  for (const card of changed) all.set(artKeyOf(card), card);
  return [...all.values()];
}

/** Opens a file as its card does; false when no card of the message, or of the conversation where none is named, can. */
export function openFile(relPath: string, bubble?: Bubble): boolean {
  const cards = (bubble && bubbles.includes(bubble) ? [bubble] : bubbles).flatMap(({ files }) => files);
  const card = cards.find((one) => one.relPath === relPath);
  if (!card || !kindOf(card).preview) return false;
  openArtifactPreview(card);
  return true;
}

/** Lets an answer refer to the files of its turn. */
export function mdArgs(artifacts: ArtifactInput[]): MdOptions {
  return { resolveArt: artRefResolver(artifacts), artSrc: ({ id }) => artUrl(id, 'preview') };
}

/** The cards of a message's files. */
export function artsHtml(bubble: Bubble): TemplateResult | typeof nothing {
  const { files, allFiles } = bubble;
  if (files.length === 0) return nothing;
  const shown = allFiles ? files : files.slice(0, ART_FOLD_LIMIT);
  return html`<div class="msg-arts" role="group" aria-label="本轮成果">
    ${repeat(shown, artKeyOf, artItemHtml)}
    ${
      files.length > ART_FOLD_LIMIT
        ? html`<button type="button" class="art-fold quiet small" aria-expanded=${allFiles}
            @click=${() => toggleFold(bubble)}>${allFiles ? '收起' : `展开全部 ${files.length} 个`}</button>`
        : nothing
    }
  </div>`;
}

export function toggleFold(bubble: Bubble): void {
  change(bubble, { allFiles: !bubble.allFiles });
}

// A click on a file or picture that an answer names opens it on the page; with a key held the browser does as ever.
globalThis.document?.addEventListener('click', (event) => {
  const { target, ctrlKey, metaKey, shiftKey, altKey } = event;
  const reference = target instanceof Element && target.closest<HTMLElement>('.body [data-art]');
  if (!reference || ctrlKey || metaKey || shiftKey || altKey) return;
  event.preventDefault();
  const { art: id, artName: name, artKind: kind, artRel: relPath, artSize: size } = reference.dataset;
  const [card] = dedupeArts([{ id, name, kind: kind as ArtifactCard['kind'], relPath, size: Number(size) }]);
  if (card) openArtifactPreview(card);
});
