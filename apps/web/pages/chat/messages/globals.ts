/*
 * Puts the functions of the step timeline and of the question panel on two global objects, as an
 * effect of being imported. Where a function needs a list, options or a text, a wrapper converts
 * the argument first; the others are handed out as they are.
 */
import { asRecord, recordsIn } from '#common/text';
import { mountAskPanel, panelHtml } from './ask/ask-card.ts';
import {
  answerPayload,
  initialState,
  keyToAction,
  normalizeQuestion,
  reduce,
  selectionLabel,
} from './ask/chat-askpanel.ts';
import {
  eventsFromSnapshot,
  sessionUrl,
  stepsFromSnapshot,
  timelineFromEvents,
  traceJson,
} from './steps/chat-runview.ts';
import { runViewHtml } from './steps/run-line.ts';
import { stepDetailHtml, stepsHtml } from './steps/step-rows.ts';
import {
  clip,
  displayOf,
  elapsedText,
  FOLD_CHARS,
  fmtMs,
  redact,
  STEP_LABEL,
  STEP_VERB,
  stepLabel,
  stepText,
  textOf,
} from './steps/step-texts.ts';

/** Nobody checks what a script beside the page hands over: what is no list of records counts as an empty one. */
const list = (value: unknown) => recordsIn(value) as never[];

// For scripts beside the page and for the browser's console.
Object.assign(globalThis, {
  DavudovRunView: {
    stepLabel,
    stepText,
    fmtMs,
    elapsedText,
    // Both arguments are converted, as a caller from the console may leave out the options or pass
    // something else.
    timelineFromEvents: (events: unknown, options?: unknown) => timelineFromEvents(list(events), asRecord(options)),
    eventsFromSnapshot: (tools: unknown, fromSeq?: number) => eventsFromSnapshot(list(tools), fromSeq),
    // `fromSeq` goes through unconverted; when it is left out, it arrives as undefined and a
    // default parameter would apply.
    stepsFromSnapshot: (tools: unknown, fromSeq?: number, options?: unknown) =>
      stepsFromSnapshot(list(tools), fromSeq, asRecord(options)),
    stepsHtml: (steps: unknown) => stepsHtml(list(steps)),
    stepDetailHtml,
    traceJson: (steps: unknown) => traceJson(list(steps)),
    // Converted first, so that a value that is no string can be passed as well.
    redact: (text: unknown) => redact(textOf(text)),
    displayOf,
    clip: (text: unknown, limit?: number) => clip(textOf(text), limit),
    FOLD_CHARS,
    runViewHtml,
    sessionUrl: (address: unknown, sessionId: unknown) => sessionUrl(textOf(address), textOf(sessionId)),
    STEP_LABEL,
    STEP_VERB,
  },
  DavudovAskPanel: {
    normalizeQuestion,
    initialState,
    reduce,
    keyToAction,
    panelHtml,
    selectionLabel,
    answerPayload,
    mountAskPanel,
    // Keys count from 1 and options from 0: index 0 has the key "1", index 8 the key "9".
    optionKey: (index: number) => String(index + 1),
  },
});
