/*
 * Draws the review queue with its search box and two pickers, and narrows the rows by them. The
 * filters live in the closure that `reviewQueue` makes, so it is called once, and the function it
 * gives back is called with the current rows at each draw. A changed filter only asks for a
 * redraw, in which the rows are sifted anew. Which version is open belongs to the caller.
 */
import { html, type TemplateResult } from 'lit';
import { repeat } from 'lit/directives/repeat.js';
import type { ReviewQueueRow } from '#contracts/market-admin';
import { dayAndTime, pageState, statusTag } from '#kit';
import { debounce, hoursText } from '../../shared/texts.ts';
import { picker } from '../parts.ts';

/**
 * From 24 hours on, the tag turns from `warn` to `bad`: 24 already counts, 23 doesn't.
 */
const LONG_HOURS = 24;

/** What the address calls a waiting version. */
export const nameOf = ({ appId, version }: ReviewQueueRow) => `${appId}@${version}`;

/** The versions that wait, as far as the filters let them through. */
export function reviewQueue(redraw: () => void) {
  const filter = { text: '', type: '', owner: '' };
  const change = (part: Partial<typeof filter>) => {
    Object.assign(filter, part);
    redraw();
  };
  const search = debounce((text: string) => change({ text: text.trim().toLowerCase() }), 220);
  // A filter left empty lets all rows through. The search compares lower case with lower case; the
  // typed text was made so in `search`.
  const isShown = (row: ReviewQueueRow) =>
    (!filter.type || row.type === filter.type) &&
    (!filter.owner || row.owner?.name === filter.owner) &&
    wordsOf(row).toLowerCase().includes(filter.text);
  const choice = (label: string, all: string, name: 'type' | 'owner', found: (string | undefined)[]) => {
    // The callers pass the values of all rows, not of the shown ones, so that choosing one doesn't
    // take the others off the list. Rows without an owner add no choice.
    const values = [...new Set(found)].filter((value) => value !== undefined);
    const options = [['', all] as const, ...values.map((value) => [value, value] as const)];
    return picker(label, options, filter[name], (value) => change({ [name]: value }));
  };
  return (rows: readonly ReviewQueueRow[], open: string, select: (row: ReviewQueueRow) => void): TemplateResult => {
    const shown = rows.filter(isShown);
    // Tab enters at one button only: that of the open version, or the first one shown when a
    // filter hides it or none is open.
    const reached = shown.find((row) => nameOf(row) === open) ?? shown[0];
    const line = (row: ReviewQueueRow) =>
      entry(row, { isOpen: nameOf(row) === open, isReached: row === reached, select });
    return html`
      <div class="queue-tools">
        <input type="search" placeholder="搜索应用 / appId / 开发者" aria-label="搜索应用 / appId / 开发者" autocomplete="off"
          @input=${({ currentTarget }: Event) => search((currentTarget as HTMLInputElement).value)}>
        ${choice(
          '类型',
          '全部类型',
          'type',
          rows.map(({ type }) => type),
        )}
        ${choice(
          '开发者',
          '全部开发者',
          'owner',
          rows.map(({ owner }) => owner?.name),
        )}
      </div>
      ${shown.length ? html`<ul class="queue" @keydown=${move}>${repeat(shown, nameOf, line)}</ul>` : none(rows)}`;
  };
}

/** Arrow keys lead through the queue, so that what is reviewed is one Tab away from it, however long it is. */
function move(event: KeyboardEvent): void {
  const all = [...(event.currentTarget as HTMLElement).querySelectorAll('button')];
  const now = all.findIndex((one) => one.matches(':focus'));
  // Both ends wrap round. With three buttons, down from the last gives 3 % 3 = 0, and up from the
  // first gives -1, which `at` reads as the last. Other keys give undefined and keep their usual
  // effect.
  const next = { ArrowDown: (now + 1) % all.length, ArrowUp: now - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  all.at(next)?.focus();
}

function none(rows: readonly ReviewQueueRow[]): TemplateResult {
  if (rows.length) return pageState({ state: 'empty', text: '当前筛选没有匹配的版本' });
  return pageState({ state: 'empty', text: '审核队列已清空', more: '新送审的版本会出现在这里' });
}

const placeOf = ({ appId, typeLabel, type, owner }: ReviewQueueRow) =>
  `${appId} · ${typeLabel || type} · ${owner?.name || '平台代传'}`;
const submitted = ({ submittedAt }: ReviewQueueRow) => `提交 ${dayAndTime(submittedAt)}`;
const waits = ({ ageHours }: ReviewQueueRow) => `停留 ${hoursText(ageHours)}`;
/**
 * The search goes through the words as the entry displays them, so dates and waiting times are
 * found too.
 */
const wordsOf = (row: ReviewQueueRow) =>
  [row.appId, row.name, `v${row.version}`, placeOf(row), submitted(row), waits(row)].join(' ');

interface Entry {
  isOpen: boolean;
  /** Where Tab enters the queue. */
  isReached: boolean;
  select: (row: ReviewQueueRow) => void;
}

const entry = (row: ReviewQueueRow, { isOpen, isReached, select }: Entry) => html`
  <li>
    <button type="button" aria-pressed=${isOpen} tabindex=${isReached ? 0 : -1} @click=${() => select(row)}>
      <span><b>${row.name || row.appId}</b> v${row.version}</span>
      <span class="hint">${placeOf(row)}</span>
      <span class="hint">${submitted(row)} ${statusTag(row.ageHours >= LONG_HOURS ? 'bad' : 'warn', waits(row))}</span>
    </button>
  </li>`;
