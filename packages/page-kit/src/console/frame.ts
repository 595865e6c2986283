import { html, nothing, type TemplateResult } from 'lit';
import { pageState } from '../blocks/page-state.ts';
import { whileBusy } from '../blocks/while-busy.ts';
import { mount } from '../mount.ts';
import type { Address } from './address.ts';
import { consoleBar, type ViewLink } from './bar.ts';
import type { Person, Session } from './session.ts';
import { navigation, placeIn, type View } from './views.ts';

export interface ConsoleOptions {
  title: string;
  subtitle?: string;
  /** What the browser calls the page, where that is one name for all views. */
  documentTitle?: string;
  /** Absent where somebody is always signed in, or it does not matter. */
  session?: Session;
  /** Who works here, where another page has signed them in. */
  person?: Person;
  /** `退出登录` when not given; without a text there is no way out, as for whom another service has signed in. */
  signOutLabel?: (person: Person) => string;
  /** Made anew for each person, so that nobody finds what another one left open. */
  views: (person: Person | null) => readonly (View | ViewLink)[];
  /** Few views stand in a row below the title, many in a column beside them. */
  navigation?: 'row' | 'column';
  /** Which environment the console looks after, in words: `环境 dev`. */
  environment?: () => string;
  environmentTip?: () => string;
  /** The consoles to which the people here change over. */
  ways?: () => readonly ViewLink[];
  /** Right end of the top bar, before the ways and the person: what only this console has there. */
  bar?: () => unknown;
  /** Below the navigation. */
  foot?: () => unknown;
  /** Another address in place of the one given, for old links. */
  rewrite?: (hash: string) => string;
}

export interface ConsoleFrame {
  /** Draws the frame and the open view. */
  redraw(): void;
}

interface Room {
  view: View;
  element: HTMLElement;
  address: Address;
  redraw: () => void;
}

/**
 * The page around the views of a console: top bar, navigation, and an address for each view. A view that was left keeps
 * what was typed and how far it was scrolled.
 *
 *     consoleFrame({ title: '环境管理台', session, views: () => [overview(), environments(), alerts()] });
 */
export function consoleFrame(options: ConsoleOptions): ConsoleFrame {
  const { session } = options;
  const element = document.createElement('div');
  element.className = options.navigation === 'column' ? 'console column' : 'console';
  document.body.append(element);
  let views: readonly (View | ViewLink)[] = [];
  let owner: string | undefined;
  let rooms: Room[] = [];
  let open: Room | undefined;

  const redraw = mount(element, () => frameView(options, views, rooms, open, () => redraw()));
  const redrawAll = () => {
    redraw();
    open?.redraw();
  };
  const enter = () => {
    const place = placeIn(views, options.rewrite);
    if (!place) return;
    const { view, address } = place;
    if (!rooms.some((room) => shares(room, view))) rooms = [...rooms, roomFor(view, address)];
    for (const room of rooms) {
      room.element.hidden = !shares(room, view);
      if (shares(room, view)) open = Object.assign(room, { view, address });
    }
    open!.element.ariaLabel = view.label;
    document.title = options.documentTitle ?? `${view.label} · ${options.title}`;
    view.enter?.(address);
    redrawAll();
  };
  const welcome = (person: Person | null) => {
    if (person && owner === person.name) return enter(); // back after the log-in had expired
    closeLayers();
    owner = person?.name;
    views = person || !session ? options.views(person) : [];
    rooms = [];
    open = undefined;
    redraw();
    enter();
  };

  addEventListener('hashchange', () => {
    if (session && !session.person) return; // the address waits for whoever signs in
    const asked = location.hash;
    closeLayers();
    // A drawer takes its name out of the address as it closes, which may be the very one that was asked for.
    if (location.hash !== asked) history.replaceState(history.state, '', asked);
    enter();
    requestAnimationFrame(() => open?.element.focus({ preventScroll: true })); // by then it is drawn
  });
  session?.onChange(welcome);
  if (session) void session.start().then(redraw);
  else welcome(null);
  return { redraw: redrawAll };
}

const shares = (room: Room, { id, room: name = id }: View) => (room.view.room ?? room.view.id) === name;

function roomFor(view: View, address: Address): Room {
  const element = document.createElement('section');
  element.tabIndex = -1;
  const room: Room = { view, element, address, redraw() {} };
  room.redraw = mount(element, () => {
    try {
      return room.view.draw(room.address);
    } catch (fault) {
      reportError(fault);
      return pageState({ state: 'failed', text: `页面渲染失败：${(fault as Error).message}`, act: room.redraw });
    }
  });
  return room;
}

function frameView(
  options: ConsoleOptions,
  views: readonly (View | ViewLink)[],
  rooms: readonly Room[],
  open: Room | undefined,
  redraw: () => void,
): TemplateResult {
  const {
    title,
    subtitle,
    environment,
    environmentTip,
    ways,
    session,
    signOutLabel = () => '退出登录',
    bar,
    foot,
  } = options;
  const person = session?.person
    ? [personView(session.person), wayOut(session, signOutLabel(session.person))]
    : options.person && personView(options.person);
  return html`
    ${consoleBar({ title, subtitle, environment: environment?.(), environmentTip: environmentTip?.(), ways: ways?.(), more: bar?.(), person })}
    <nav class="console-nav" aria-label="导航">
      ${navigation(views, open?.view)}
      ${foot ? html`<div class="foot hint">${foot()}</div>` : nothing}
    </nav>
    <main>${open ? rooms.map(({ element }) => element) : beforeViews(options, redraw)}</main>
  `;
}

function beforeViews({ title, session }: ConsoleOptions, redraw: () => void): TemplateResult {
  if (!session?.fault) return pageState({ state: 'loading', text: `${title}加载中…` });
  return pageState({ state: 'failed', text: session.fault, act: () => session.start().then(redraw) });
}

function personView({ name, role, hint = name }: Person): TemplateResult {
  return html`<span class="cut" title=${hint}>${name}${role ? html` <small>${role}</small>` : nothing}</span>`;
}

function wayOut(session: Session, label: string): TemplateResult | typeof nothing {
  if (!label) return nothing;
  return html`<button type="button" class="small quiet" @click=${whileBusy(session.signOut)}>${label}</button>`;
}

/** Ends every dialog as Escape would; the log-in screen stays. */
function closeLayers(): void {
  for (const dialog of [...document.querySelectorAll('dialog[open].layer')].reverse()) {
    dialog.dispatchEvent(new Event('cancel', { cancelable: true }));
  }
}
