import { html, nothing, render } from 'lit';
import { $ } from '../../client/index.ts';

interface DrawerContent {
  title: string;
  subtitle: string;
  body: () => unknown;
}

/** One view of the drawer. It ends when another one takes its place or the drawer is closed. */
interface DrawerView {
  readonly signal: AbortSignal;
  /** Changes and draws it, unless it has ended. */
  update(part?: Partial<DrawerContent>): void;
}

let ended = new AbortController();
/** What gets the focus back. */
let back: HTMLElement | null = null;

/** Shows something at the right edge; the page behind stays in use. */
export function openDrawer(content: DrawerContent): DrawerView {
  const panel = $('drawer');
  ended.abort();
  ended = new AbortController();
  const { signal } = ended;
  const shown = { ...content };
  const update = (part: Partial<DrawerContent> = {}) => {
    if (signal.aborted) return;
    render(drawerOf(Object.assign(shown, part)), panel);
  };
  if (panel.hidden) back = document.activeElement as HTMLElement | null;
  panel.hidden = false;
  update();
  panel.querySelector('.content')!.scrollTop = 0;
  panel.focus({ preventScroll: true });
  return { signal, update };
}

export function closeDrawer(): void {
  const panel = $('drawer');
  const held = panel.contains(document.activeElement);
  ended.abort();
  panel.hidden = true;
  render(nothing, panel);
  if (held && back?.isConnected) back.focus({ preventScroll: true });
}

function drawerOf({ title, subtitle, body }: DrawerContent) {
  return html`
    <header>
      <div class="grow">
        <h2>${title}</h2>
        <p class="hint">${subtitle}</p>
      </div>
      <button type="button" class="quiet icon" title="关闭" aria-label="关闭" @click=${closeDrawer}>×</button>
    </header>
    <div class="content">${body()}</div>
  `;
}
