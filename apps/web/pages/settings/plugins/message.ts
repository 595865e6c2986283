import { say } from '../../client/index.ts';

const SHOWN_MS = 4000;
let clearing = 0;

/** Says what came of an action on the card; gone after a moment. */
export function tell(text: string, tone: 'ok' | 'bad' | '' = 'ok'): void {
  clearTimeout(clearing);
  say('plugMsg', text, tone);
  clearing = window.setTimeout(() => say('plugMsg', ''), SHOWN_MS);
}
