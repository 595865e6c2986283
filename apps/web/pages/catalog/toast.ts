import { toast as sayInPassing, type Tone } from '#kit';

const TOAST_MS = 2200;

/** One line at the bottom of the page; it takes the place of the one before. */
export function toast(text: string, tone?: Tone, ms = TOAST_MS): void {
  for (const earlier of document.querySelectorAll('.toast')) earlier.remove();
  sayInPassing(text, tone, ms);
}
