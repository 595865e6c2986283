import { cutUnits } from '#common/text';
import { store, tabStore } from '#kit';
import { $, t } from '../client/index.ts';
import { loadPage } from './content-frame.ts';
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
  /** What the chat page calls the open session; counts until the session is renamed. */
  called: '',
  titles: new Map<string, string>(),
};

/** Pages that the title bar's menu opens over any view, by what the content frame holds then. */
const MENU_PAGES: Record<string, string> = { help: '使用说明', about: '关于' };

let changed: () => void = () => {};

/** Calls back after every navigation. */
export function onNavigate(callback: () => void): void {
  changed = callback;
}

/**
 * Shows a view. The chat entry always opens an empty new chat; a view that is already there is not loaded again, one that
 * could not be reached is.
 */
export function go(name: string, initial = false): void {
  paintToolbar(name);
  if (!isView(name)) return;
  if (name === 'chat' && !initial) {
    startNewChat();
    return;
  }
  shown.view = name;
  if (shown.loaded !== name || !$('frameNote').hidden) {
    const session = name === 'chat' && shown.session ? `&session=${encodeURIComponent(shown.session)}` : '';
    load(pageOf(name) + session, name, name === 'chat' && window.parent === window); // another system's page keeps its focus
  }
  writeTitle();
  changed();
}

export function startNewChat(): void {
  setSession('');
  store.remove(SESSION_KEY);
  showChat('&new=1');
}

/**
 * Opens a stored session. Turns that run elsewhere go on: they belong to the gateway. The session that is already there
 * stays as it is, with what the user is writing.
 */
export function openSession(id: string): void {
  if (id === shown.session && shown.loaded === 'chat' && $('frameNote').hidden) return;
  setSession(id);
  showChat(`&session=${encodeURIComponent(id)}`);
}

function showChat(parameters: string): void {
  shown.view = 'chat';
  paintToolbar('chat');
  load(pageOf('chat') + parameters, 'chat', !shown.session);
  writeTitle();
  changed();
}

/** Navigation and toolbar stay as they are. */
export function openMenuPage(name: 'help' | 'about'): void {
  load(`${name}.html?embed=1`, name);
  writeTitle();
  changed();
}

export function setSession(id: string, called = ''): void {
  shown.session = id;
  shown.called = id && called;
  if (shown.called && !shown.titles.has(id)) shown.titles.set(id, called);
  if (id) tabStore.set(OPEN_KEY, id);
  else tabStore.remove(OPEN_KEY);
}

/** Keeps a session's title as the gateway has it. */
export function takeTitle(id: string, title: string): void {
  const before = shown.titles.get(id);
  shown.titles.set(id, title);
  if (id === shown.session && before && before !== title) shown.called = ''; // renamed, perhaps in another window
}

/** The open session's title, or the page's. */
export function writeTitle(): void {
  const page = MENU_PAGES[shown.loaded];
  const session = !page && shown.view === 'chat' && shown.session;
  const title = (session && (shown.called || shown.titles.get(session))) || t(page ?? VIEWS[shown.view].title);
  $('viewTitle').textContent = cutUnits(title, TITLE_MAX);
  $('viewTitle').title = title;
  $('viewTitle').classList.toggle('more', title.length > TITLE_MAX);
}

function paintToolbar(view: string): void {
  $('toolbar').hidden = view !== 'chat' && view !== 'market';
  $('toolbarModel').hidden = view !== 'chat';
  $('marketAdmin').hidden = view !== 'market';
}

function load(address: string, name: string, write = false): void {
  shown.loaded = name;
  loadPage(address, name, write);
}
