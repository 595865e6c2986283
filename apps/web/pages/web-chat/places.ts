import { $ } from '../client/dom.ts';

// Each of these waits for the frame in which the page is drawn anew.

export function scrollToEnd(): void {
  requestAnimationFrame(() => $('conversation').scrollTo({ top: $('conversation').scrollHeight }));
}

export function focusQuestion(): void {
  requestAnimationFrame(() => $('question').focus());
}

/** The conversation's row in the list; without one the button that begins a conversation. */
export function focusRow(id: string | undefined): void {
  requestAnimationFrame(() => {
    const row = [...document.querySelectorAll<HTMLElement>('.session')].find(({ dataset }) => dataset.id === id);
    (row?.querySelector<HTMLElement>('input, button') ?? $('new')).focus();
  });
}

export function selectName(): void {
  requestAnimationFrame(() => document.querySelector<HTMLInputElement>('.session input')?.select());
}
