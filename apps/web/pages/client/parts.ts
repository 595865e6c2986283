import { mount } from '#kit';
import { $ } from './dom.ts';

const redraws: (() => void)[] = [];

/** Draws a part of the page into the element with this id, now and after every `redrawParts`. */
export function showPart(id: string, draw: () => unknown): void {
  redraws.push(mount($(id), draw));
}

/** What has changed may concern several parts of the page. */
export function redrawParts(): void {
  for (const redraw of redraws) redraw();
}
