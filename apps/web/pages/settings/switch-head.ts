import { html, type TemplateResult } from 'lit';
import { live } from 'lit/directives/live.js';

interface Switch {
  id: string;
  title: string;
  on: boolean;
  /** What a click does. */
  tip: string;
  /** A change is on its way; until it has arrived, a click does nothing. */
  waiting?: boolean;
  turn(on: boolean): void;
}

/** The name of something that can be switched on and off, with its switch. */
export function switchHead({ id, title, on, tip, waiting = false, turn }: Switch): TemplateResult {
  return html`<header>
    <h3><label for=${id}>${title}</label></h3>
    <input
      type="checkbox"
      role="switch"
      id=${id}
      title=${tip}
      .checked=${live(on)}
      aria-disabled=${waiting /* disabled in earnest, it would lose the focus */}
      @click=${(event: Event) => waiting && event.preventDefault()}
      @change=${(event: Event) => turn((event.currentTarget as HTMLInputElement).checked)}
    >
  </header>`;
}
