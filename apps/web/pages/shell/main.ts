/*
 * Starts the shell page and ties its parts together. The frame watcher, shortcuts and message
 * listeners are bound in both modes; after that either the embedded start runs or the full client
 * with side column, session list and status polling. Navigation runs through `go` and
 * `openSession`, and the callback given to `onNavigate` repaints what depends on the view.
 * Emptying `shown.loaded` is how this code makes the next navigation load a view that is already
 * in the frame.
 */
import '../client/page.ts';
import { mount, onMessage } from '#kit';
import { askForServices } from '../cards/not-set-up.ts';
import { $, desktopBridge, t } from '../client/index.ts';
import { printFrame } from '../client/print-frame.ts';
import { bindAccount, loadAccount, paintAccount } from './account.ts';
import { openPalette } from './commands/palette.ts';
import { bindShortcuts, hearCommandKeys } from './commands/shortcuts.ts';
import { openShortcuts } from './commands/shortcuts-dialog.ts';
import { initSysMenu } from './commands/sys-menu.ts';
import { isLeaving, watchContentFrame } from './content-frame.ts';
import { initEmbed, isEmbedded } from './embed.ts';
import { maybeFirstRun } from './first-run.ts';
import { go, onNavigate, openSession, setSession, shown, startNewChat, writeTitle } from './navigate.ts';
import { navigation } from './navigation.ts';
import { askFolderName } from './sessions/dialogs.ts';
import { bindDrop } from './sessions/drag.ts';
import { bindListKeys } from './sessions/focus.ts';
import { renderSessions, setChatBusy, startSessions } from './sessions/list.ts';
import { list, paintSessions } from './sessions/list-state.ts';
import { showSessions } from './sessions/paint.ts';
import { goLogin } from './sign-in.ts';
import { initSideSplitter } from './splitter.ts';
import { bindNetBanner, paintNetBanner } from './status/network.ts';
import { bindStartPanel } from './status/start-panel.ts';
import { loadModels, loadVersion, refreshStatus } from './status/status.ts';
import { paintStatus, status } from './status/status-line.ts';
import { isView, type View } from './views.ts';

const STATUS_MS = 30_000;
const AFTER_PREFS_MS = 200;

let afterPrefs = 0;

watchContentFrame({
  loaded: hearCommandKeys,
  back: () => go('chat'),
  settings() {
    askForServices();
    go('settings');
  },
});
bindNetBanner({
  retry() {
    if (shown.loaded === 'market') go('market'); // it may say that it is away
    void refreshStatus();
  },
  settings: () => go('settings'),
});
bindShortcuts();
printFrame($('frame'));
// Bound before the branch, so that the framed pages are heard in either mode from the first load
// on.
listenToPages();
if (isEmbedded()) initEmbed();
else startClient();

function startClient(): void {
  initSideSplitter();
  bindStartPanel({ retry: refreshStatus, settings: () => go('settings') });
  // `true` marks the first navigation: without it `go('chat')` would start a new chat and drop the
  // session that this tab had open before a reload.
  go(startView(), true); // first of all: everything else may take its time
  const paintNavigation = mount($('navigation'), navigation);
  showSessions();
  paintChrome(paintNavigation);
  initSysMenu();
  bindAccount();
  bindDrop();
  bindListKeys();
  $('newChat').addEventListener('click', startNewChat);
  $('newFolder').addEventListener('click', () => askFolderName());
  document.addEventListener('davudov:prefs', () => {
    paintChrome(paintNavigation);
    // Preference changes that follow each other within 200 ms end in a single status request,
    // while the texts are repainted at once for each.
    clearTimeout(afterPrefs);
    afterPrefs = window.setTimeout(refreshStatus, AFTER_PREFS_MS);
  });
  desktopBridge()?.notify?.onOpen?.((id) => {
    if (id) openSession(id);
  });
  // Runs when the gateway stops or resumes answering. A first request that fails counts as such a
  // turn, a first one that succeeds does not.
  startSessions(() => {
    if (list.state === 'ready') shown.loaded = ''; // what was loaded while the gateway was away may say only that
    refreshChrome();
  });
  // Waits for the first status, because `status.demo` decides whether the setup card may appear.
  void refreshChrome().then(() =>
    maybeFirstRun(
      () => status.demo,
      () => go('settings'),
    ),
  );
  setInterval(refreshStatus, STATUS_MS);
  // Registered after the first `go`, which therefore doesn't trigger it; `refreshChrome` does the
  // first loading instead.
  onNavigate(() => {
    paintNavigation();
    paintSessions();
    setChatBusy(false); // the page that said so is gone
    // Status and models are asked for anew on entering the chat view; other views rely on the
    // regular polling.
    if (shown.view !== 'chat') return;
    void refreshStatus();
    void loadModels();
  });
}

function startView(): View {
  const address = new URLSearchParams(location.search);
  // `section` counts when `view` is absent, not when it is unknown: `?view=nowhere&section=market`
  // gives the chat.
  const named = address.get('view') ?? address.get('section');
  return isView(named) ? named : 'chat';
}

/** What the framed pages ask of the frame, whichever of them it is. */
function listenToPages(): void {
  onMessage('davudov:busy', ({ busy }) => setChatBusy(Boolean(busy)));
  onMessage('davudov:session', ({ id, title }) => {
    if (isLeaving()) return; // new work must not be taken for the chat before it
    setSession(String(id ?? ''), String(title ?? ''));
    writeTitle();
    void renderSessions();
  });
  onMessage('davudov:login', (message) => void goLogin(message.return));
  onMessage('davudov:goto', ({ view, session }) => {
    // A session wins over a view when a message names both, since opening it switches to the chat
    // anyway.
    if (session) openSession(String(session));
    else if (view) go(String(view));
  });
  onMessage('davudov:palette', openPalette);
  onMessage('davudov:new-session', startNewChat);
  onMessage('davudov:shortcuts', openShortcuts);
  onMessage('davudov:sessions-cleared', () => void renderSessions());
  onMessage('davudov:config-changed', () => {
    // The page in the frame stays as it is; the next `go` to the same view loads it again under
    // the new settings.
    shown.loaded = '';
    if (!isEmbedded()) void refreshChrome();
  });
}

/** Reads anew what the frame says of the gateway: it has come back, or was set up differently. */
async function refreshChrome(): Promise<void> {
  // The three loads run side by side and nobody waits for them; the promise settles with the
  // status, which the setup card depends on.
  void loadModels();
  void loadVersion();
  void loadAccount();
  await refreshStatus();
}

/** Everything that the page writes itself, in the language of now. */
function paintChrome(paintNavigation: () => void): void {
  $('frame').title = t('工作区');
  paintNavigation();
  writeTitle();
  paintSessions();
  paintStatus();
  paintNetBanner();
  paintAccount();
}
