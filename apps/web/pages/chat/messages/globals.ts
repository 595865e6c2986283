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
import { runViewHtml, stepDetailHtml, stepsHtml } from './steps/step-rows.ts';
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
} from './steps/step-texts.ts';

// For scripts beside the page and for the browser's console.
Object.assign(globalThis, {
  DavudovRunView: {
    stepLabel,
    stepText,
    fmtMs,
    elapsedText,
    timelineFromEvents,
    eventsFromSnapshot,
    stepsFromSnapshot,
    stepsHtml,
    stepDetailHtml,
    traceJson,
    redact,
    displayOf,
    clip,
    FOLD_CHARS,
    runViewHtml,
    sessionUrl,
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
    optionKey: (index: number) => String(index + 1),
  },
});
