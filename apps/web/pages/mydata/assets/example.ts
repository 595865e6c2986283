/*
 * Shows the sample call in a fold-out with a copy button, whose result appears for a moment in the
 * hint beside it.
 */
import { html, type TemplateResult } from 'lit';
import { copyText } from '#kit';
import type { AssetRow } from '../records.ts';
import { callExample } from './call-example.ts';

const NOTE_MS = 2400;

/** How an app asks for this data, for whoever wants to know. */
export function exampleOf(row: AssetRow): TemplateResult {
  const text = callExample(row);
  return html`
    <details>
      <summary>调用示例</summary>
      <pre>${text.split('/').map((part, at) => html`${at ? html`/<wbr>` : ''}${part}`)}</pre>
      <p class="row">
        <button type="button" class="small" @click=${(event: Event) => copy(event, text)}>复制</button>
        <span class="hint" role="status"></span>
      </p>
    </details>`;
}

async function copy({ currentTarget }: Event, text: string): Promise<void> {
  // The note is looked up before the await, because the browser clears `currentTarget` once the
  // event has been dispatched. It has to stay the button's next sibling in the template.
  const note = (currentTarget as HTMLElement).nextElementSibling!;
  note.textContent = (await copyText(text)) ? '已复制' : '复制失败，请手动选择文本';
  setTimeout(() => (note.textContent = ''), NOTE_MS);
}
