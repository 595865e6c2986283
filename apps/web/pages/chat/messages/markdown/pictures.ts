import { html, type TemplateResult } from 'lit';
import { AsyncDirective, directive } from 'lit/async-directive.js';
import { placeOf } from '../../../data/addresses.ts';
import type { Inline } from './inline.ts';

type Picture = Extract<Inline, { kind: 'image' }>;

/**
 * Draws a picture. Only the user's own files show by themselves: whoever gets a word into what the agent reads can make
 * it write an address, and to load that is to send off what stands in it.
 */
export function drawPicture({ address, alt, artifact }: Picture): unknown {
  if (artifact) {
    return html`<a
      class="md-img"
      href=${address}
      title=${alt}
      data-art=${artifact.id}
      data-art-kind=${artifact.kind ?? ''}
      data-art-name=${artifact.name ?? ''}
      data-art-rel=${artifact.relPath ?? ''}
      data-art-size=${artifact.size ?? 0}
      ><img class="md-img-child" loading="lazy" alt=${alt} src=${address}
    /></a>`;
  }
  const place = placeOf(address);
  if (place === 'client') return drawLink(address, alt || address); // a call that only looks like a picture
  return place === 'file' ? drawFramed(address, alt) : held(address, alt);
}

export function drawLink(address: string, content: unknown): TemplateResult {
  return html`<a href=${address} target="_blank" rel=${relationTo(address)}>${content}</a>`;
}

/** Another site learns nothing of this page. The gateway has to: it gives the user's files to the user's pages alone. */
function relationTo(address: string): string {
  return placeOf(address) === 'file' ? 'noopener' : 'noopener noreferrer';
}

function drawFramed(address: string, alt: string): TemplateResult {
  const policy = placeOf(address) === 'file' ? '' : 'no-referrer';
  const picture = html`<img class="md-img-child" loading="lazy" referrerpolicy=${policy} alt=${alt} src=${address} />`;
  return html`<a class="md-img" href=${address} title=${alt} target="_blank" rel=${relationTo(address)}>${picture}</a>`;
}

/** Addresses whose pictures the reader asked to see; they stay when the answer is drawn again. */
const wanted = new Set<string>();

const held = directive(
  class extends AsyncDirective {
    override render(address: string, alt: string): TemplateResult {
      if (wanted.has(address)) return drawFramed(address, alt);
      const show = () => {
        wanted.add(address);
        this.setValue(drawFramed(address, alt));
      };
      const name = alt ? `“${alt}”` : '';
      return html`<button type="button" class="md-img-held" title=${address} @click=${show}>
        显示来自 ${URL.parse(address)?.host} 的图片${name}
      </button>`;
    }
  },
);
