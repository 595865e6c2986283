import { render, type TemplateResult } from 'lit';

type Place = Element | { x: number; y: number };

export interface LayerOptions {
  /** Accessible name. */
  label: string;
  /** Draws the layer; called again by every `update`. */
  content: () => TemplateResult;
  /**
   * `dialog`: centred over a mask. `drawer`: the same from the right edge. `menu`: beside its button or at a point,
   * without a mask; arrow keys move between its entries, and a click elsewhere or again on its button closes it.
   */
  kind?: 'dialog' | 'drawer' | 'menu';
  /** Where a menu opens. */
  at?: Place;
  /** Selector of what takes the focus first; the first control when not given. */
  focus?: string;
  /** What gets the focus back at the end; what had it at the opening when not given. */
  back?: HTMLElement | null;
  /** Only `close` ends it: neither Escape nor a click on the mask does. A function is asked each time. */
  fixed?: boolean | (() => boolean);
  /** Further classes, for the page's own style. */
  class?: string;
  onClose?: () => void;
}

export interface Layer {
  readonly element: HTMLElement;
  readonly open: boolean;
  update(): void;
  close(): void;
}

const FOCUSABLE = 'button, input, select, textarea, a[href], [tabindex]';
const EDGE = 8;
const GAP = 4;
let menuNow: { shown: Layer; at: Place | undefined } | undefined;

/**
 * Opens a dialog, drawer or menu above the page. Escape, a click on the mask and `close` end it, and the focus goes
 * back to where it was. Layers stack: Escape ends the topmost.
 */
export function layer(options: LayerOptions): Layer {
  const menu = options.kind === 'menu';
  if (menu && menuNow && options.at instanceof Element && options.at === menuNow.at) {
    const { shown } = menuNow;
    shown.close();
    return shown;
  }
  const back = options.back ?? focusedElement();
  const element = document.createElement(menu ? 'div' : 'dialog');
  element.className = ['layer', options.kind ?? 'dialog', options.class].filter(Boolean).join(' ');
  element.ariaLabel = options.label;
  element.tabIndex = -1;
  element.dataset.i18nSkip = '';
  const ended = new AbortController();
  const shown: Layer = {
    element,
    get open() {
      return !ended.signal.aborted;
    },
    update() {
      if (shown.open) render(options.content(), element);
    },
    close() {
      if (!shown.open) return;
      const held = element.contains(document.activeElement);
      ended.abort();
      element.remove();
      if (held && back?.isConnected) {
        back.ownerDocument.defaultView?.focus();
        back.focus();
      }
      options.onClose?.();
    },
  };
  document.body.append(element);
  shown.update();
  if (menu) showMenu(shown, options.at, ended.signal);
  else showModal(shown, options.fixed ?? false, ended.signal);
  const first = options.focus ? element.querySelector<HTMLElement>(options.focus) : controls(element)[0];
  (first ?? element).focus();
  if (first instanceof HTMLInputElement) first.select();
  return shown;
}

function showModal(shown: Layer, fixed: boolean | (() => boolean), signal: AbortSignal): void {
  const dialog = shown.element as HTMLDialogElement;
  const isFixed = () => (typeof fixed === 'function' ? fixed() : fixed);
  if (fixed) dialog.setAttribute('closedby', 'none'); // else the browser itself closes it at the second Escape
  dialog.showModal();
  dialog.addEventListener('cancel', (event) => {
    if (event.target !== dialog) return; // a file field inside was left without a choice
    event.preventDefault();
    if (!isFixed()) shown.close();
  });
  passOverHalfClicks(dialog);
  dialog.addEventListener('mousedown', (event) => {
    if (!isFixed() && event.target === dialog && !covers(dialog.getBoundingClientRect(), event)) shown.close();
  });
  dialog.addEventListener('keydown', (event) => {
    const leaves = event.key === 'Escape' && typeof fixed === 'function' && !event.defaultPrevented;
    if (leaves && !isFixed()) shown.close();
    if (event.key !== 'Tab') return;
    const all = controls(dialog);
    const [last, next] = event.shiftKey ? [all[0], all.at(-1)] : [all.at(-1), all[0]];
    if (document.activeElement !== last) return;
    event.preventDefault(); // the browser would lead out of the page
    next?.focus();
  });
  signal.addEventListener('abort', () => dialog.close());
}

/** The second half of a double click was meant for what stood there before the dialog opened. */
function passOverHalfClicks(dialog: HTMLElement): void {
  let isClicked = false;
  const look = (event: MouseEvent) => {
    if (event.detail < 2) isClicked = true;
    if (isClicked) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['mousedown', 'click'] as const) dialog.addEventListener(type, look, { capture: true });
}

function showMenu(shown: Layer, at: Place = { x: EDGE, y: EDGE }, signal: AbortSignal): void {
  const menu = shown.element;
  const button = at instanceof Element ? at : null;
  menuNow?.shown.close();
  menuNow = { shown, at };
  menu.role = 'menu';
  menu.popover = 'manual';
  menu.showPopover();
  putBeside(menu, at);
  if (button) button.ariaExpanded = 'true';
  const leave = (event: Event) => {
    const target = event.target as Node;
    if (!menu.contains(target) && !button?.contains(target)) shown.close();
  };
  document.addEventListener('pointerdown', leave, { capture: true, signal });
  window.addEventListener('blur', shown.close, { signal }); // a click into a frame is none in this document
  window.addEventListener('resize', () => putBeside(menu, at), { signal });
  menu.addEventListener('keydown', (event) => moveInMenu(event, shown));
  signal.addEventListener('abort', () => {
    menuNow = undefined;
    if (button) button.ariaExpanded = 'false';
  });
}

function moveInMenu(event: KeyboardEvent, shown: Layer): void {
  if (event.key === 'Escape') {
    event.preventDefault(); // a dialog under the menu stays
    shown.close();
  } else if (event.key === 'Tab') {
    shown.close();
  }
  const all = controls(shown.element);
  const now = all.indexOf(document.activeElement as HTMLElement);
  const next = { ArrowDown: (now + 1) % all.length, ArrowUp: Math.max(now, 0) - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  all.at(next)?.focus();
}

/** Under a button (above it where there is no room below) or at a point, whole inside the window. */
function putBeside(menu: HTMLElement, at: Place): void {
  const { offsetWidth: width, offsetHeight: height } = menu;
  const box = at instanceof Element ? at.getBoundingClientRect() : new DOMRect(at.x, at.y - GAP, 0, 0);
  const below = box.bottom + GAP;
  const above = box.top - GAP - height;
  const top = below + height > innerHeight - EDGE && above >= EDGE ? above : below;
  menu.style.left = `${Math.max(EDGE, Math.min(box.left, innerWidth - width - EDGE))}px`;
  menu.style.top = `${Math.max(EDGE, Math.min(top, innerHeight - height - EDGE))}px`;
}

/** What has the focus, also inside a frame of this origin: there it would be lost while a dialog is open. */
function focusedElement(): HTMLElement | null {
  const { activeElement } = document;
  const inside = activeElement instanceof HTMLIFrameElement ? activeElement.contentDocument?.activeElement : null;
  return (inside ?? activeElement) as HTMLElement | null;
}

function controls(within: HTMLElement): HTMLElement[] {
  return [...within.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) => element.tabIndex >= 0 && !element.matches(':disabled') && element.checkVisibility(),
  );
}

function covers(box: DOMRect, { clientX: x, clientY: y }: MouseEvent): boolean {
  return x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
}
