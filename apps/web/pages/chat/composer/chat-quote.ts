import { cutPoints } from '#common/text';
import type { TurnRequest } from '#contracts/chat';
import { $, type Bubble, bubbleOf, messageTextOf } from '../messages/index.ts';

// The message that the next question is about: the model gets it as context, the conversation doesn't repeat it.

export const QUOTE_MAX = 2000;
export const QUOTE_LABEL_MAX = 80;
export const QUOTE_LABEL_HEAD = '引用：';

type QuoteRole = NonNullable<TurnRequest['quoteRole']> | '';

interface Quote {
  text: string;
  /** Whose words they are; empty when nobody knows. */
  role: QuoteRole;
}

let quote: Quote = { text: '', role: '' };

export const currentQuote = (): Quote => ({ ...quote });
export const hasQuote = () => quote.text !== '';

export function normalizeQuote(value: unknown): { text: string; truncated: boolean } {
  const whole = typeof value === 'string' ? value.trim() : '';
  const text = cutPoints(whole, QUOTE_MAX);
  return { text, truncated: text !== whole };
}

export function normalizeQuoteRole(value: unknown): QuoteRole {
  return value === 'user' || value === 'assistant' ? value : '';
}

/** The beginning of the quote in one line. */
export function quoteLabel(value: unknown, max = QUOTE_LABEL_MAX): string {
  const line = String(value ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  return line && QUOTE_LABEL_HEAD + cutPoints(line, max, '…');
}

/** False when there was nothing to quote. */
export function setQuote(text: unknown, role: unknown): boolean {
  quote = { text: normalizeQuote(text).text, role: normalizeQuoteRole(role) };
  if (!hasQuote()) quote.role = '';
  drawBar();
  return hasQuote();
}

export function clearQuote(): void {
  setQuote('', '');
}

/** The message never reached the gateway: its quote comes back, unless the user has picked another meanwhile. */
export function restoreQuote(text: unknown, role: unknown): boolean {
  return !hasQuote() && setQuote(text, role);
}

/** What a message takes along. */
export function quotePayload(): { quote?: string; quoteRole?: QuoteRole } {
  return hasQuote() ? { quote: quote.text, quoteRole: quote.role } : {};
}

export function roleOf({ role }: Bubble): QuoteRole {
  return role === 'user' ? 'user' : 'assistant';
}

function drawBar(): void {
  const bar = $('quoteBar');
  const label = $('quoteText');
  if (!bar || !label) return;
  bar.hidden = !hasQuote();
  if (quote.role) bar.dataset.role = quote.role;
  else delete bar.dataset.role;
  label.textContent = quoteLabel(quote.text);
}

/** The buttons under the messages, and the one that takes the quote away. */
export function initQuote(): void {
  document.addEventListener('click', ({ target }) => {
    const bubble = (target as Element).closest('.msg-quote') && bubbleOf(target);
    if (bubble && setQuote(messageTextOf(bubble), roleOf(bubble))) $('input')?.focus();
  });
  $('quoteClose')?.addEventListener('click', () => {
    clearQuote();
    $('input')?.focus(); // the pressed button has gone
  });
}
