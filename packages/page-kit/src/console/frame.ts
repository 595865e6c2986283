import { html, nothing, type TemplateResult } from 'lit';
import { pageState } from '../blocks/page-state.ts';
import { countBadge } from '../blocks/tabs.ts';
import { mount } from '../mount.ts';
import { type Address, readAddress } from './address.ts';
import type { Person, Session } from './session.ts';

export interface View {
  /** The address: `#/<id>`. */
  id: string;
  label: string;
  /** Names with the same group stand together below it. */
  group?: string;
  /** How much waits there. */
  count?: () => number;
  draw: (address: Address) => unknown;
  /** Called when somebody comes to the view, the one who has just signed in included: the time to load. */
  enter?: (address: Address) => void;
}

/** A name in the navigation that leads to another page, in a window of its own. */
export interface ViewLink {
  href: string;
  label: string;
  group?: string;
}

export interface ConsoleOptions {
  title: string;
  subtitle?: string;
  /** Address of the picture before the title. */
  mark?: string;
  /** Absent where somebody is always signed in, or it does not matter. */
  session?: Session;
  signOutLabel?: string;
  /** Made anew for each person, so that nobody finds what another one left open. */
  views: (person: Person | null) => readonly (View | ViewLink)[];
  /** Few views stand in a row below the title, many in a column beside them. */
  navigation?: 'row' | 'column';
  /** Right end of the top bar, before the person: the environment, links. */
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

  const redraw = mount(element, () => frameView(options, views, rooms, open));
  const redrawAll = () => {
    redraw();
    open?.redraw();
  };
  const enter = () => {
    const place = placeIn(views, options.rewrite);
    if (!place) return;
    const { view, address } = place;
    if (!rooms.some((room) => room.view === view)) rooms = [...rooms, roomFor(view, address)];
    for (const room of rooms) {
      room.element.hidden = room.view !== view;
      if (room.view === view) open = Object.assign(room, { address });
    }
    document.title = `${view.label} · ${options.title}`;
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
    closeLayers();
    enter();
    requestAnimationFrame(() => open?.element.focus({ preventScroll: true })); // by then it is drawn
  });
  session?.onChange(welcome);
  if (session) void session.start();
  else welcome(null);
  return { redraw: redrawAll };
}

/** The view that the address names, else the first; the address then says so. */
function placeIn(views: readonly (View | ViewLink)[], rewrite = (hash: string) => hash) {
  const note = (hash: string) => {
    if (hash !== location.hash) history.replaceState(history.state, '', hash);
  };
  note(rewrite(location.hash));
  const all = views.filter((view) => 'draw' in view);
  const named = all.find(({ id }) => id === readAddress().path[0]);
  const view = named ?? all[0];
  if (!view) return undefined;
  if (!named) note(`#/${view.id}`);
  return { view, address: readAddress() };
}

function roomFor(view: View, address: Address): Room {
  const element = document.createElement('section');
  element.ariaLabel = view.label;
  element.tabIndex = -1;
  const room: Room = { view, element, address, redraw() {} };
  room.redraw = mount(element, () => {
    try {
      return view.draw(room.address);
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
): TemplateResult {
  const { title, subtitle, mark, session, signOutLabel = '退出登录', bar, foot } = options;
  const person = session?.person;
  return html`
    <header class="console-bar">
      ${mark ? html`<img src=${mark} alt="" width="24" height="24">` : nothing}
      <strong>${title}</strong>
      ${subtitle ? html`<span class="subtitle cut">${subtitle}</span>` : nothing}
      <div class="bar">
        ${bar?.() ?? nothing}
        ${
          person
            ? html`<span class="person cut" title=${person.name}>${person.name}${person.role ? html` <small>${person.role}</small>` : nothing}</span>
              <button type="button" class="small quiet" @click=${() => session?.signOut()}>${signOutLabel}</button>`
            : nothing
        }
      </div>
    </header>
    <nav class="console-nav" aria-label="导航">
      ${groupsOf(views).map(
        ([name, members]) => html`
          <div class="group">${name ? html`<h2>${name}</h2>` : nothing}${members.map((view) => entry(view, view === open?.view))}</div>`,
      )}
      ${foot ? html`<div class="foot hint">${foot()}</div>` : nothing}
    </nav>
    <main>${open ? rooms.map(({ element }) => element) : pageState({ state: 'loading', text: `${title}加载中…` })}</main>
  `;
}

function entry(view: View | ViewLink, now: boolean): TemplateResult {
  if ('href' in view) return html`<a href=${view.href} target="_blank" rel="noreferrer">${view.label} ↗</a>`;
  return html`<a href="#/${view.id}" aria-current=${now ? 'page' : 'false'}>${view.label}${countBadge(view.count?.())}</a>`;
}

function groupsOf(views: readonly (View | ViewLink)[]): [name: string, members: (View | ViewLink)[]][] {
  return [...Map.groupBy(views, ({ group = '' }) => group)];
}

/** Ends every dialog as Escape would; the log-in screen stays. */
function closeLayers(): void {
  for (const dialog of [...document.querySelectorAll('dialog[open].layer')].reverse()) {
    dialog.dispatchEvent(new Event('cancel', { cancelable: true }));
  }
}
