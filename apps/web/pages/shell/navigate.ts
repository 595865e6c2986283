import { cutUnits } from '#common/text';
import { store, t, tabStore } from '../kit/index.ts';
import { $ } from './dom.ts';
import { isView, pageOf, VIEWS, type View } from './views.ts';

const TITLE_MAX = 40;
const SESSION_KEY = 'davudov.session';
/** The open session of this tab, so that reloading the window brings it back. */
const OPEN_KEY = 'davudov.shell.session';

/** What the frame shows now. */
export const shown = {
  view: 'chat' as View,
  /** What the content frame holds: a view, `help`, or empty when the next navigation must load even the same view. */
  loaded: '',
  /** The session open in the chat view; empty for a new chat. */
  session: tabStore.get(OPEN_KEY) ?? '',
  titles: new Map<string, string>(),
};

let changed: () => void = () => {};

/** Calls back after every navigation. */
export function onNavigate(callback: () => void): void {
  changed = callback;
}

/** Shows a view. The chat entry always opens an empty new chat; a view that is already there is not loaded again. */
export function go(name: string, initial = false): void {
  paintToolbar(name);
  if (!isView(name)) return;
  if (name === 'chat' && !initial) {
    startNewChat();
    return;
  }
  shown.view = name;
  writeTitle();
  if (shown.loaded !== name) {
    const session = name === 'chat' && shown.session ? `&session=${encodeURIComponent(shown.session)}` : '';
    load(pageOf(name) + session, name);
  }
  changed();
}

export function startNewChat(): void {
  setSession('');
  store.remove(SESSION_KEY);
  showChat('&new=1');
}

/** Opens a stored session. Turns that run elsewhere go on: they belong to the gateway. */
export function openSession(id: string): void {
  setSession(id);
  showChat(`&session=${encodeURIComponent(id)}`);
}

function showChat(parameters: string): void {
  shown.view = 'chat';
  paintToolbar('chat');
  writeTitle();
  load(pageOf('chat') + parameters, 'chat');
  changed();
}

/** Loads a page that is no view of its own; navigation and toolbar stay as they are. */
export function openPage(name: 'help' | 'about', title: string): void {
  load(`${name}.html?embed=1`, name);
  $('viewTitle').textContent = t(title);
}

export function setSession(id: string): void {
  shown.session = id;
  if (id) tabStore.set(OPEN_KEY, id);
  else tabStore.remove(OPEN_KEY);
}

/** The open session's title, or the view's. A title that the chat page brings counts before the stored one. */
export function writeTitle(brought = ''): void {
  const session = shown.view === 'chat' && shown.session ? brought || shown.titles.get(shown.session) : '';
  const title = session || t(VIEWS[shown.view].title);
  $('viewTitle').textContent = cutUnits(title, TITLE_MAX);
  $('viewTitle').title = title;
}

function paintToolbar(view: string): void {
  $('toolbar').hidden = view !== 'chat' && view !== 'market';
  $('toolbarModel').hidden = view !== 'chat';
  $('marketAdmin').hidden = view !== 'market';
}

/** Replaces what the frame holds, so that the browser's way back leads out of the client, not to another view's page. */
function load(address: string, name: string): void {
  shown.loaded = name;
  $('frameNote').hidden = true;
  $<HTMLIFrameElement>('frame').contentWindow?.location.replace(new URL(address, location.href));
}
