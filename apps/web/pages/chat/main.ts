import '../client/page.ts';
import { store } from '#kit';
import { findGateway } from '../data/gateway.ts';
import { MOCK_BASE } from './chat-api.ts';
import { initScheduleRunner, stopScheduleRunner } from './chat-schedule.ts';
import { isSessionId, S, setSession } from './chat-state.ts';
import { setCommandHooks } from './composer/chat-commands.ts';
import { initComposer } from './composer/index.ts';
import { refocus } from './controls/refocus.ts';
import { initDock } from './dock/dock.ts';
import { initGoal, resumeRounds } from './goal/chat-goal.ts';
import { cacheKeyFor, readCache } from './history/chat-cache.ts';
import { addHistoryDivider, renderCached, settleHistory, switchSession } from './history/chat-history.ts';
import { $ } from './messages/index.ts';
import { followOtherTabs, initMode, initSessionPlugins, showChoices } from './modes/chat-modes.ts';
import { initPlanSwitch, setPlanExecutor } from './plan/chat-plan.ts';
import { leaveCopiedQueue } from './queue/copied-tab.ts';
import { clearQueueStore } from './queue/queue.ts';
import { initQueueUi, reportLostFiles } from './queue/queue-tray.ts';
import { bindCopyButtons } from './screen/copy-buttons.ts';
import { bindKeys } from './screen/keys.ts';
import { bindPictures } from './screen/pictures.ts';
import { showRuntimeState } from './screen/runtime-badge.ts';
import { bindSuggestions, renderEmptyState } from './screen/suggestions.ts';
import { bindTurnActions } from './screen/turn-buttons.ts';
import { maybeAttachRunningJob, stopRun } from './turns/chat-job.ts';
import { restoreTraceForSession } from './turns/chat-run.ts';
import { interruptQueueItem, pumpQueue, resumeQueue, send, sendPlanExecution } from './turns/composer.ts';
import { clearKept, keepDraft } from './turns/kept.ts';

findGateway(MOCK_BASE);
const address = new URLSearchParams(location.search);
const asked = address.get('session') ?? '';

// The session is settled before anything reads what the browser kept for it.
setSession(isSessionId(asked) ? asked : '');
if (!S.sessionId && address.get('new') === '1') {
  store.remove(cacheKeyFor());
  clearQueueStore();
  clearKept();
}

$('send')?.addEventListener('click', send);
$('stop')?.addEventListener('click', stopRun);
bindKeys();
bindCopyButtons();
bindPictures();
bindTurnActions();
bindSuggestions();
initDock();
showChoices(S.sessionId);
followOtherTabs();
initComposer();
setCommandHooks({ stop: stopRun });
leaveCopiedQueue();
initQueueUi({ interrupt: interruptQueueItem, resume: resumeQueue });
initMode();
initSessionPlugins();
initPlanSwitch(() => S.sessionId);
setPlanExecutor(sendPlanExecution);
initGoal();
showRuntimeState();
refocus();
keepDraft(takeQuestion());
const restored = showSession();
runSchedules();
start();

/** First what was said, then a turn that still runs, and only then what waits to be sent. */
async function start(): Promise<void> {
  try {
    await restored;
    reportLostFiles();
    await resumeRounds();
    if (!(await maybeAttachRunningJob())) {
      settleHistory();
      void restoreTraceForSession(S.sessionId);
    }
  } finally {
    S.ready = true; // whatever fails, the user can go on
    pumpQueue();
  }
}

async function showSession(): Promise<void> {
  if (S.sessionId) await switchSession(S.sessionId);
  else showNewWork();
}

/** Due runs wait for the history and the queue, but not for a turn that still runs: of each task, only its newest waits. */
function runSchedules(): void {
  initScheduleRunner(restored);
  window.addEventListener('pagehide', stopScheduleRunner);
  window.addEventListener('pageshow', ({ persisted }) => persisted && initScheduleRunner(restored)); // back again
}

function showNewWork(): void {
  const cached = readCache();
  renderCached(cached);
  if (cached.length) addHistoryDivider(cached.length, '本地缓存');
  else renderEmptyState();
}

/**
 * A question from the address waits in the composer. Browsers don't tell whether somebody wrote the address or was passed
 * on to it by a website, which must not ask the agent anything. A reload doesn't bring back what was sent.
 */
function takeQuestion(): string {
  const text = address.get('q') ?? '';
  if (text) {
    const rest = new URL(location.href);
    rest.searchParams.delete('q');
    history.replaceState(null, '', rest);
  }
  return text;
}
