import type { Tone } from './blocks/status.ts';
import { sayAloud } from './say-aloud.ts';

const TOAST_MS = 2400;

/** Says something in passing, at the bottom of the page. Toasts don't replace each other. */
export function toast(text: string, tone: Tone = 'plain', ms = TOAST_MS): void {
  const tray = toastTray();
  const note = document.createElement('div');
  note.className = `toast ${tone}`;
  note.textContent = text;
  tray.append(note);
  if (tray.matches(':popover-open')) tray.hidePopover(); // else Chromium 114 takes it for a fault
  tray.showPopover(); // shown last, so that it stands above a dialog that opened meanwhile
  setTimeout(() => {
    if (!document.querySelector('dialog:modal')) return; // one that closed with it: the tray itself is heard
    note.ariaHidden = 'true';
    sayAloud(text);
  });
  setTimeout(() => {
    note.remove();
    if (!tray.childElementCount) tray.hidePopover();
  }, ms);
}

/** A page's own toast, which stays for as long as that page's texts take to read. `alone`: in place of the one before. */
export function toastFor(ms: number, { alone = false } = {}) {
  return (text: string, tone?: Tone): void => {
    if (alone) document.querySelector('.toasts')?.replaceChildren();
    toast(text, tone, ms);
  };
}

function toastTray(): HTMLElement {
  const known = document.querySelector<HTMLElement>('.toasts');
  if (known) return known;
  const tray = document.createElement('div');
  tray.className = 'toasts';
  tray.popover = 'manual';
  tray.role = 'status';
  document.body.append(tray);
  return tray;
}
