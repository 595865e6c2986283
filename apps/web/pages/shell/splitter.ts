import { store } from '#kit';
import { $ } from './dom.ts';

const KEY = 'davudov.navWidth';
const [MIN, MAX, USUAL] = [180, 900, 232];
/** What the main area keeps. */
const MAIN_MIN = 640;
/** Below this the session rows leave out their times. */
const NARROW = 220;
const STEP = 16;

let wanted = USUAL;

/** The border between side column and main area: dragged, moved with the arrow keys, or set back by a double click. */
export function initSideSplitter(): void {
  const stored = Number(store.get(KEY));
  wanted = stored >= MIN && stored <= MAX ? stored : USUAL;
  paint();
  const splitter = $('splitter');
  splitter.addEventListener('pointerdown', (event) => event.button === 0 && drag(splitter, event));
  splitter.addEventListener('dblclick', () => keep(USUAL));
  splitter.addEventListener('keydown', ({ key }) => {
    if (key === 'ArrowLeft') keep(painted() - STEP);
    if (key === 'ArrowRight') keep(painted() + STEP);
  });
  window.addEventListener('resize', paint);
}

function painted(): number {
  return clamp(wanted, Math.max(MIN, Math.min(MAX, innerWidth - MAIN_MIN)));
}

function clamp(width: number, max = MAX): number {
  return Math.max(MIN, Math.min(max, width));
}

function paint(): void {
  const width = painted();
  document.documentElement.style.setProperty('--side-width', `${width}px`);
  document.body.classList.toggle('narrow', width < NARROW);
  $('splitter').ariaValueNow = String(width);
}

function keep(width: number): void {
  wanted = clamp(width);
  paint();
  store.set(KEY, String(wanted));
}

function drag(splitter: HTMLElement, start: PointerEvent): void {
  const [before, width] = [wanted, painted()];
  const ended = new AbortController();
  const { signal } = ended;
  const end = (stay: boolean) => {
    ended.abort();
    document.body.classList.remove('resizing');
    keep(stay ? wanted : before);
  };
  document.body.classList.add('resizing'); // the content frame must not swallow the pointer
  splitter.setPointerCapture(start.pointerId);
  const move = ({ clientX }: PointerEvent) => {
    wanted = clamp(width + clientX - start.clientX);
    paint();
  };
  splitter.addEventListener('pointermove', move, { signal });
  splitter.addEventListener('pointerup', () => end(true), { signal });
  splitter.addEventListener('pointercancel', () => end(false), { signal });
  window.addEventListener('blur', () => end(true), { signal });
  window.addEventListener('keydown', ({ key }) => key === 'Escape' && end(false), { signal });
}
