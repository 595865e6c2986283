import { html, type TemplateResult } from 'lit';
import { type Layer, layer } from '#kit';

interface AppDrawerOptions {
  /** What the drawer is, such as `应用详情`, and how its way out is called. */
  name: string;
  leave: string;
  title: () => string;
  /** How the app stands, in a tag. */
  state: () => unknown;
  /** Which app it is, below the title. */
  about: () => unknown;
  content: () => unknown;
  /** Closes what lies open within the drawer, and says whether there was anything. */
  back: () => boolean;
  onClose?: () => void;
}

let shown: Layer | undefined;

/** Opens what there is to say of one app, at the right edge. Another app's takes its place. */
export function appDrawer({ name, leave, title, state, about, content, back, onClose }: AppDrawerOptions): Layer {
  shown?.close();
  const draw = (): TemplateResult => html`
    <header>
      <p class="hint">我的应用 / ${name}</p>
      <h2 tabindex="-1">${title()} ${state()}</h2>
      <p class="hint">${about()}</p>
    </header>
    <div class="content">${content()}</div>
    <button type="button" class="quiet icon leave" aria-label=${leave} title="关闭（Esc）"
      @click=${() => opened.close()}>×</button>
  `;
  const opened: Layer = layer({
    kind: 'drawer',
    label: name,
    class: 'sheet app-drawer',
    content: draw,
    focus: 'h2',
    onClose,
  });
  opened.element.addEventListener('keydown', (event) => {
    // What lies open in a menu or field of its own has dealt with the key already.
    if (event.key === 'Escape' && !event.defaultPrevented && back()) event.preventDefault();
  });
  shown = opened;
  return opened;
}
