import { html, nothing, type TemplateResult } from 'lit';
import { type Layer, layer } from '../layer.ts';

export interface SheetOptions {
  title: string | (() => string);
  /** A line under the title. */
  subtitle?: string | (() => string);
  content: () => unknown;
  /** What stands below the content, which scrolls above it. A dialog has a button `关闭` there unless this is null. */
  foot?: (() => unknown) | null;
  wide?: boolean;
  /** Selector of what takes the focus first; the content's first control when not given. */
  focus?: string;
  onClose?: () => void;
}

/**
 * Opens a dialog with a title, a way out and content of any length.
 *
 *     const shown = dialog({ title: '连接器配置', content: () => facts(configOf(connector)) });
 */
export function dialog(options: SheetOptions): Layer {
  const leave = html`<button type="button" @click=${() => shown.close()}>关闭</button>`;
  const shown: Layer = sheet('dialog', { foot: () => leave, ...options });
  return shown;
}

/** The same at the right edge, for what belongs to a row of the list behind it. */
export function drawer(options: SheetOptions): Layer {
  return sheet('drawer', options);
}

function sheet(kind: 'dialog' | 'drawer', options: SheetOptions): Layer {
  const { title, subtitle, content, foot, wide, focus, onClose } = options;
  // The way out comes last, so that the focus starts with the content and ends there.
  const draw = (): TemplateResult => html`
    <header>
      <h2>${textOf(title)}</h2>
      ${subtitle ? html`<p class="hint">${textOf(subtitle)}</p>` : nothing}
    </header>
    <div class="content">${content()}</div>
    ${foot ? html`<footer>${foot()}</footer>` : nothing}
    <button type="button" class="quiet icon leave" aria-label="关闭" @click=${() => shown.close()}>✕</button>
  `;
  const shown: Layer = layer({
    kind,
    label: textOf(title),
    content: draw,
    focus,
    onClose,
    class: wide ? 'sheet wide' : 'sheet',
  });
  return shown;
}

export interface ConfirmOptions {
  title: string;
  text: unknown;
  /** What follows from it, where one sentence is not enough. */
  more?: unknown;
  /** Label of the button that says yes. */
  action?: string;
  danger?: boolean;
  /** The button that says yes has the focus, for what is asked at every step. */
  ready?: boolean;
}

/**
 * Asks for a yes. Everything else is a no: the way back, which has the focus, Escape, a click beside it.
 *
 *     if (!(await confirm({ title: '吊销 KEY', text: '吊销后立即失效，确定继续？', action: '吊销', danger: true }))) return;
 */
export function confirm({ title, text, more, action = '确定', danger, ready }: ConfirmOptions): Promise<boolean> {
  return new Promise((resolve) => {
    let yes = false;
    const answer = (value: boolean) => () => {
      yes = value;
      shown.close();
    };
    const shown = dialog({
      title,
      content: () => html`<p>${text}</p>${more ? html`<p class="hint">${more}</p>` : nothing}`,
      foot: () => html`
        <button type="button" class="cancel" @click=${answer(false)}>取消</button>
        <button type="button" class=${danger ? 'primary danger' : 'primary'} @click=${answer(true)}>${action}</button>
      `,
      focus: ready ? '.primary' : '.cancel',
      onClose: () => resolve(yes),
    });
  });
}

function textOf(text: string | (() => string)): string {
  return typeof text === 'string' ? text : text();
}
