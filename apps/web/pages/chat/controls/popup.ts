import { refocus } from './refocus.ts';

const EDGE = 8;

export interface Popup {
  open(): void;
  close(): void;
}

/**
 * Lets a button of the composer open the panel that stands beside it in `wrap`. A second click, a click elsewhere and
 * Escape close it; arrow keys lead through it.
 */
export function popup(wrap: HTMLElement, button: HTMLElement, panel: HTMLElement): Popup {
  const controls = () => [...panel.querySelectorAll<HTMLElement>('button, input')];
  const show = (open: boolean) => {
    panel.hidden = !open;
    button.ariaExpanded = String(open);
  };
  const shown: Popup = {
    open() {
      show(true);
      (panel.querySelector<HTMLElement>('[aria-selected="true"]') ?? controls()[0])?.focus();
    },
    close() {
      if (panel.hidden) return;
      show(false);
      refocus();
    },
  };
  new ResizeObserver(() => keepInside(panel)).observe(panel); // what it shows may come later
  button.addEventListener('click', () => (panel.hidden ? shown.open() : shown.close()));
  // Seen on its way down, so that nothing that keeps its clicks to itself keeps the panel open.
  document.addEventListener('click', ({ target }) => wrap.contains(target as Node) || shown.close(), { capture: true });
  window.addEventListener('blur', shown.close); // a click into the page around this one is none in this document
  wrap.addEventListener('focusout', ({ relatedTarget: next }) => {
    if (next instanceof Node && !wrap.contains(next)) show(false); // the Tab key has led out of it
  });
  wrap.addEventListener('keydown', (event) => {
    if (panel.hidden) return;
    if (event.key === 'Escape') {
      show(false);
      button.focus();
    } else if (!moveFocus(event.key, controls())) return;
    event.preventDefault();
  });
  return shown;
}

/** In a low window the chat scrolls, and cuts off what reaches out of it. */
function keepInside(panel: HTMLElement): void {
  panel.style.translate = '';
  const { right } = (panel.closest('.chat') ?? document.body).getBoundingClientRect();
  const outside = panel.getBoundingClientRect().right + EDGE - right;
  if (outside > 0) panel.style.translate = `${-outside}px`;
}

function moveFocus(key: string, controls: HTMLElement[]): boolean {
  const now = controls.indexOf(document.activeElement as HTMLElement);
  const next = { ArrowDown: (now + 1) % controls.length, ArrowUp: Math.max(now, 0) - 1, Home: 0, End: -1 }[key];
  if (next === undefined) return false;
  controls.at(next)?.focus();
  return true;
}
