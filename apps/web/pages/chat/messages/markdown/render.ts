import { html, type TemplateResult } from 'lit';
import type { ArtifactRecord } from '#contracts/chat';

export type ArtifactReference = Pick<ArtifactRecord, 'id'> & Partial<ArtifactRecord>;

export interface MdOptions {
  /** Finds the artifact that a text names; nothing turns into a reference without it. */
  resolveArt?: (reference: string) => ArtifactReference | undefined;
  /** Address of an artifact's picture. */
  artSrc?: (artifact: ArtifactReference) => string;
}

/** Draws Markdown. No text of it ever becomes markup. */
export function md(text: string, _options: MdOptions = {}): TemplateResult {
  return html`<div class="md-p">${text}</div>`;
}
