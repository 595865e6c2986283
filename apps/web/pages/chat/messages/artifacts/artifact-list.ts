import { html, nothing, render } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import { artUrl } from '../../../data/chat/artifacts.ts';
import { artRefResolver } from '../markdown/references.ts';
import { type MdOptions, md } from '../markdown/render.ts';
import { artItemHtml } from './artifact-card.ts';
import { openArtifactPreview, renewPreview } from './artifact-preview.ts';
import { type ArtifactCard, type ArtifactInput, artKeyOf, dedupeArts, kindOf } from './artifact-records.ts';

/** The files of a bot bubble: what its cards show. */
interface Area {
  element: HTMLElement;
  cards: ArtifactCard[];
  /** The reader has unfolded a list that is too long to show whole. */
  expanded: boolean;
}

const ART_FOLD_LIMIT = 4;

const ARTS_OF = new WeakMap<HTMLElement, Area>();
/** The Markdown of each answer that was drawn whole, by its bubble. */
const MD_SRC = new WeakMap<HTMLElement, string>();

/** Fills a bot bubble: the answer, and the cards of the files that it made. */
export function showAnswer(bubble: HTMLElement, text: string, artifacts: ArtifactInput[]): void {
  const cards = dedupeArts(artifacts);
  MD_SRC.set(bubble, text);
  const body = bubble.querySelector<HTMLElement>('.body')!;
  render(md(text, mdArgs(cards)), body);
  if (cards.length) renderArtsHost(areaOf(bubble, body.nextSibling), cards);
}

/**
 * Merges artifacts into a bubble's cards and gives the number of cards added or drawn anew. `final`: the list is the
 * turn's last word and replaces all cards in its order.
 */
export function mergeArts(
  bubble: HTMLElement | null,
  list: ArtifactInput[],
  { final = false }: { final?: boolean } = {},
): number {
  const incoming = dedupeArts(list);
  if (!bubble || incoming.length === 0) return 0;
  const area = ARTS_OF.get(bubble) ?? areaOf(bubble, bubble.querySelector('.msg-actions'));
  const changed = final ? incoming : incoming.filter((card) => isNews(card, area.cards));
  renderArtsHost(area, final ? incoming : merged(area.cards, changed));
  nameFiles(bubble, area.cards);
  if (final) renewPreview(area.cards);
  return changed.length;
}

/** Takes away the cards of files whose records are gone: those named, or all. */
export function dropArts(gone?: ReadonlySet<string>): void {
  for (const bubble of document.querySelectorAll<HTMLElement>('#msgs > .msg.bot')) {
    const area = ARTS_OF.get(bubble);
    const left = area?.cards.filter(({ id }) => gone && !gone.has(id)) ?? [];
    if (!area || left.length === area.cards.length) continue;
    if (left.length) renderArtsHost(area, left);
    else {
      area.element.remove();
      ARTS_OF.delete(bubble);
    }
    nameFiles(bubble, left);
  }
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

/** The answer may have named a file before it was there. */
function nameFiles(bubble: HTMLElement, cards: ArtifactCard[]): void {
  const text = MD_SRC.get(bubble);
  if (text && /[`\]]/.test(text)) render(md(text, mdArgs(cards)), bubble.querySelector<HTMLElement>('.body')!);
}

/** Opens a file as its card does; false when no card of the bubble, or of the page where none is named, can. */
export function openFile(relPath: string, bubble?: HTMLElement): boolean {
  const bubbles = bubble?.isConnected ? [bubble] : [...document.querySelectorAll<HTMLElement>('.msg.bot')];
  const cards = bubbles.flatMap((one) => ARTS_OF.get(one)?.cards ?? []);
  const card = cards.find((one) => one.relPath === relPath);
  if (!card || !kindOf(card).preview) return false;
  openArtifactPreview(card);
  return true;
}

/** Lets an answer refer to the files of its turn. */
export function mdArgs(artifacts: ArtifactInput[]): MdOptions {
  return { resolveArt: artRefResolver(artifacts), artSrc: ({ id }) => artUrl(id, 'preview') };
}

function areaOf(bubble: HTMLElement, before: ChildNode | null): Area {
  const element = document.createElement('div');
  element.className = 'msg-arts';
  element.role = 'group';
  element.ariaLabel = '本轮成果';
  bubble.insertBefore(element, before);
  const area = { element, cards: [], expanded: false };
  ARTS_OF.set(bubble, area);
  return area;
}

function renderArtsHost(area: Area, cards: ArtifactCard[]): void {
  const isLong = cards.length > ART_FOLD_LIMIT;
  area.cards = cards;
  area.expanded &&= isLong;
  const shown = area.expanded ? cards : cards.slice(0, ART_FOLD_LIMIT);
  const toggle = () => {
    area.expanded = !area.expanded;
    renderArtsHost(area, area.cards);
  };
  render(
    html`${repeat(shown, artKeyOf, artItemHtml)}
      ${
        isLong
          ? html`<button type="button" class="art-fold quiet small" aria-expanded=${area.expanded} @click=${toggle}>
            ${area.expanded ? '收起' : `展开全部 ${cards.length} 个`}
          </button>`
          : nothing
      }`,
    area.element,
  );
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
