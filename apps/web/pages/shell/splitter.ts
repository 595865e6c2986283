import { store } from '#kit';
import { $, splitter } from '../client/index.ts';

const KEY = 'davudov.navWidth';
const [LEAST, MOST, USUAL] = [180, 900, 232];
/** What the main area keeps. */
const MAIN_LEAST = 640;
/** Below this the session rows leave out their times. */
const NARROW = 220;

/** The border between side column and main area. */
export function initSideSplitter(): void {
  const stored = Number(store.get(KEY));
  splitter($('splitter'), {
    width: stored >= LEAST && stored <= MOST ? stored : USUAL,
    usual: USUAL,
    least: LEAST,
    most: () => MOST,
    room: () => innerWidth - MAIN_LEAST,
    widthAt: (x, start) => start.width + x - start.x,
    step: 16,
    paint(width) {
      document.documentElement.style.setProperty('--side-width', `${width}px`);
      document.body.classList.toggle('narrow', width < NARROW);
    },
    keep: (width) => store.set(KEY, String(width)),
  });
}
