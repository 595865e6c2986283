import { sayAloud } from '#kit';
import { $, scrollToEnd } from './conversation.ts';

/** Appends a line of the system's own, which must not look like the model's words. */
export function addNotice(text: string, look = 'msg-notice'): HTMLElement {
  const line = document.createElement('div');
  line.className = look;
  line.textContent = text;
  $('msgs')?.append(line);
  scrollToEnd();
  sayAloud(text);
  return line;
}
