import type { Reply } from '#kit';
import { $ } from './dom.ts';

/** Writes into one of the page's message lines, which begin with the class `said`. */
export function say(id: string, text: string, tone: 'ok' | 'bad' | '' = ''): void {
  const line = $(id);
  line.textContent = text;
  line.className = `said ${tone}`.trim();
}

/** Says in the page's head how its last reading went. */
export function badge(text: string, tone: 'ok' | 'bad' | '' = ''): void {
  $('badge').textContent = text;
  $('badge').className = `tag ${tone}`.trim();
}

/** What failed and why: `保存失败：…`, with the gateway's own words where it has some. */
export function failed(what: string, { status, message }: Reply<unknown>): string {
  return `${what}失败：${status === 0 ? '本机服务未响应' : message || `HTTP ${status}`}`;
}

/** Says above a card's fields that what was saved can't be used; nothing is shown when all is well. */
export function showDamage(id: string, damage = ''): void {
  $(id).textContent = damage;
  $(id).hidden = !damage;
}
