import { toast as addToast, type Tone } from '#kit';

const TOAST_MS = 4200;

/** Says something in passing, for long enough to read the reason of a failure. */
export function toast(text: string, tone?: Tone): void {
  addToast(text, tone, TOAST_MS);
}
