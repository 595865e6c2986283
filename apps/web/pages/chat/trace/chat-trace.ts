import { type Bubble, byElement, change } from '../messages/index.ts';
import {
  emptyReasonOf,
  noTraceText,
  roundLabelOf,
  roundsOf,
  roundTimeText,
  stepsOfTrace,
  TRACE_MAX_ROUNDS,
} from './trace-rounds.ts';
import type { TraceToShow } from './trace-view.ts';

let view: typeof import('./trace-view.ts') | undefined;

/** Shows what was done in a session, of the current one when none is named. */
export async function openTrace(wanted: TraceToShow = {}): Promise<boolean> {
  view ??= await import('./trace-view.ts');
  await view.showTrace(wanted);
  return true;
}

export function closeTrace(): void {
  view?.closeView();
}

/** Lets the reader see what was done for an answer. A later id takes the place of an earlier one. */
export function attachTraceButton(bubble: Bubble, turnId = ''): void {
  change(bubble, { turnId: turnId || bubble.turnId || '' });
}

globalThis.document?.addEventListener('click', (event) => {
  const { target } = event;
  const button = target instanceof Element && target.closest<HTMLElement>('.msg-traceview, #traceSessionBtn');
  if (!button) return;
  event.preventDefault();
  void openTrace({ turnId: button.dataset.turnId });
});

// For the browser's console.
Object.assign(globalThis, {
  DavudovTrace: {
    openTrace,
    closeTrace,
    attachTraceButton: byElement(attachTraceButton),
    roundsOf,
    stepsOfTrace,
    emptyReasonOf,
    noTraceText,
    roundLabelOf,
    roundTimeText,
    TRACE_MAX_ROUNDS,
  },
});
