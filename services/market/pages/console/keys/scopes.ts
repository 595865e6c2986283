import { html, type TemplateResult } from 'lit';
import type { DataScope } from '#contracts/dataauth';
import { scopeText } from '../../shared/data-access.ts';

/** In a list: an app may read dozens of kinds of data, and the rest of its row has to stay in sight. */
export function scopeCell({ dataScopes }: { dataScopes?: DataScope[] }): TemplateResult {
  const text = scopeText(dataScopes);
  return html`<div class="scopes" title=${text}>${text}</div>`;
}

/** For whoever grants them: each in a line of its own, and writing stands out. */
export function scopeLines(scopes: DataScope[]): TemplateResult[] {
  return scopes.map((scope, at) => {
    const text = scopeText([scope]) + (at < scopes.length - 1 ? '；' : '');
    return html`<br>${scope.access === 'write' ? html`<strong>${text}</strong>` : text}`;
  });
}
