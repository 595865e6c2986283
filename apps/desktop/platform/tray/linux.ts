/*
 * Puts an icon with a menu on the user's session bus and sends desktop messages over the same
 * connection. Two objects are exported, one for the icon and one for the menu; the panel reads
 * them when it likes, and a signal tells it that something has changed. What they show is kept in
 * closures here, so a panel that has restarted only needs a new registration to get it all. Clicks
 * come back as method calls from the panel, or as signals from the notification service, and end
 * in the callbacks of the caller.
 */
import dbus, { type MessageBus } from 'dbus-native';
import type { HostPlatform, MenuItem, TrayOptions } from '../host-platform.ts';
import type { SystemTray } from './system-tray.ts';

const ITEM = 'org.kde.StatusNotifierItem';
const ITEM_PATH = '/StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';
const MENU_PATH = '/MenuBar';
const WATCHER = 'org.kde.StatusNotifierWatcher';
const ANSWER_LIMIT_MS = 5000;

/** The icon is an object on the user's own bus, which the desktop's panel shows. */
export async function openLinuxTray({ icon, title, onClick }: TrayOptions): Promise<SystemTray> {
  const bus = dbus.sessionBus({ timeout: ANSWER_LIMIT_MS });
  bus.connection.on('error', () => {}); // whoever asks next is told
  try {
    const item = describeItem({ icon, title, onClick });
    const menu = describeMenu();
    // Both objects and the name must be in place before `register`, as the panel may ask for the
    // properties as soon as it hears the name.
    await bus.export(ITEM_PATH, item.definition);
    await bus.export(MENU_PATH, menu.definition);
    const name = `${ITEM}-${process.pid}-1`;
    await bus.ownName(name);
    const register = () => callWatcher(bus, 'RegisterStatusNotifierItem', 's', [name]);
    await register(); // fails where no panel has a place for it
    await onNewOwner(bus, WATCHER, () => void register().catch(() => {})); // a panel that starts anew knows nobody
    const notify = await notices(bus, icon);
    return {
      setToolTip: item.setToolTip,
      setMenu: menu.set,
      notify,
      end: () => void bus.close(),
    };
  } catch (fault) {
    // Closing the connection also gives up the name and the objects, so a failed start leaves no
    // half-made icon behind.
    void bus.close();
    throw fault;
  }
}

function callWatcher(bus: MessageBus, member: string, signature: string, body: unknown[]) {
  const call = { destination: WATCHER, path: '/StatusNotifierWatcher', interface: WATCHER, member, signature, body };
  return bus.invoke(call);
}

function describeItem({ icon, title, onClick }: Pick<TrayOptions, 'icon' | 'title' | 'onClick'>) {
  let toolTip = title;
  const place = { in: { x: 'i', y: 'i' }, out: {} };
  // A property is a getter, so the panel gets the value of the moment in which it asks.
  const read = (type: string, get: () => unknown) => ({ type, access: 'read' as const, get });
  const definition = dbus.defineInterface({
    name: ITEM,
    methods: {
      Activate: { ...place, handler: onClick },
      SecondaryActivate: { ...place, handler: onClick },
      ContextMenu: { ...place, handler: () => {} }, // the panel shows the menu itself
      Scroll: { in: { delta: 'i', orientation: 's' }, out: {}, handler: () => {} },
    },
    signals: { NewToolTip: {} },
    properties: {
      Category: read('s', () => 'ApplicationStatus'),
      Id: read('s', () => 'tarnello'),
      Title: read('s', () => title),
      Status: read('s', () => 'Active'),
      ItemIsMenu: read('b', () => false),
      Menu: read('o', () => MENU_PATH),
      IconName: read('s', () => icon),
      ToolTip: read('(sa(iiay)ss)', () => ['', [], toolTip, '']),
    },
  });
  return {
    definition,
    setToolTip(text: string) {
      // The text has to change before the signal goes out: the signal carries no text, and the
      // panel answers it by reading `ToolTip` again.
      toolTip = text;
      definition.emit.NewToolTip!();
    },
  };
}

type Properties = Record<string, unknown>;

/** The menu as the panel asks for it. Its root has the number 0, its items follow. */
function describeMenu() {
  let items: MenuItem[] = [];
  let revision = 1;
  const { Variant } = dbus;
  // No item means the root: the number 0 looks up `items[-1]`, which is undefined.
  const propertiesOf = (item: MenuItem | undefined): Properties => {
    if (!item) return { 'children-display': new Variant('s', 'submenu') };
    if (item === 'separator') return { type: new Variant('s', 'separator') };
    const box = {
      'toggle-type': new Variant('s', 'checkmark'),
      'toggle-state': new Variant('i', item.checked ? 1 : 0),
    };
    // In this protocol a single underscore marks the access key, so `a_b` goes out as `a__b`.
    // Without `checked` the spread gets `false` and adds nothing, while `checked: false` still
    // gives an empty box.
    return { label: new Variant('s', item.label.replaceAll('_', '__')), ...(item.checked !== undefined && box) };
  };
  // Separators are numbered too. With an entry, a separator and an entry, the last has the number
  // 3, and `items[3 - 1]` finds it again.
  const children = () => items.map((item, at) => new Variant('(ia{sv}av)', [at + 1, propertiesOf(item), []]));
  const choose = ({ id, eventId }: { id: number; eventId: string }) => {
    const item = items[id - 1];
    if (eventId === 'clicked' && item && item !== 'separator') setImmediate(item.click); // first the panel gets its answer
  };
  const definition = dbus.defineInterface({
    name: MENU,
    methods: {
      GetLayout: {
        in: { parentId: 'i', recursionDepth: 'i', propertyNames: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ parentId: id }) => {
          // The depth and the property names asked for are not looked at: the menu has one level,
          // so the root brings its whole list and an entry has no children.
          return { revision, layout: [id, propertiesOf(items[id - 1]), id === 0 ? children() : []] };
        },
      },
      GetGroupProperties: {
        in: { ids: 'ai', propertyNames: 'as' },
        out: { properties: 'a(ia{sv})' },
        // With one `out` value the handler returns it bare; with two, as in `GetLayout`, it
        // returns an object with their names.
        handler: ({ ids }: { ids: number[] }) => ids.map((id) => [id, propertiesOf(items[id - 1])]),
      },
      Event: { in: { id: 'i', eventId: 's', data: 'v', timestamp: 'u' }, out: {}, handler: choose },
      AboutToShow: { in: { id: 'i' }, out: { needUpdate: 'b' }, handler: () => false },
      // Some panels know the same questions in the plural alone.
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { idErrors: 'ai' },
        handler({ events }: { events: [number, string][] }) {
          for (const [id, eventId] of events) choose({ id, eventId });
          return [];
        },
      },
      AboutToShowGroup: {
        in: { ids: 'ai' },
        out: { updatesNeeded: 'ai', idErrors: 'ai' },
        handler: () => ({ updatesNeeded: [], idErrors: [] }),
      },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
    properties: {
      Version: { type: 'u', access: 'read', get: () => 3 },
      Status: { type: 's', access: 'read', get: () => 'normal' },
      TextDirection: { type: 's', access: 'read', get: () => 'ltr' },
      IconThemePath: { type: 'as', access: 'read', get: () => [] },
    },
  });
  return {
    definition,
    set(next: MenuItem[]) {
      items = next;
      // The revision rises before it is sent, so the first menu is announced as 2. The parent 0 is
      // the root, which makes the panel fetch the whole menu; the numbers now belong to the new
      // items.
      definition.emit.LayoutUpdated!(++revision, 0);
    },
  };
}

async function onNewOwner(bus: MessageBus, name: string, act: () => void): Promise<void> {
  const [path, sender, member] = ['/org/freedesktop/DBus', 'org.freedesktop.DBus', 'NameOwnerChanged'];
  // The signal brings the name, its old owner and its new one. When the panel leaves there is no
  // new owner and nothing happens; only its coming calls `act`.
  bus.signals.on(bus.mangle(path, sender, member), ([changed, , owner]: string[]) => {
    if (changed === name && owner) act();
  });
  await bus.watch(`type='signal',sender='${sender}',interface='${sender}',member='${member}',arg0='${name}'`);
}

/** Messages of the desktop's own. They work without a window, and without a question to the user. */
async function notices(bus: MessageBus, icon: string): Promise<SystemTray['notify']> {
  const name = 'org.freedesktop.Notifications';
  const path = '/org/freedesktop/Notifications';
  // What to do on a click, by the number that the notification service gave. An entry goes when
  // its message is clicked or closed, so the map doesn't grow with old messages.
  const shown = new Map<number, () => void>();
  const hear = (member: string, act: (id: number) => void) =>
    bus.signals.on(bus.mangle(path, name, member), ([id]: [number]) => {
      // The answer that names the message may have come in the same moment, and is taken up first.
      setImmediate(() => {
        act(id);
        shown.delete(id);
      });
    });
  hear('ActionInvoked', (id) => shown.get(id)?.());
  // Nothing to do but forget the message, which `hear` does after `act`.
  hear('NotificationClosed', () => {});
  await bus.watch(`type='signal',interface='${name}',path='${path}'`);
  const show = async ({ title, text, onClick }: Parameters<HostPlatform['notify']>[0]) => {
    // In the order of the signature: 0 replaces no earlier message, the action `default` is a
    // click on the message itself, and -1 leaves the time to the desktop.
    const body = ['Tarnello', 0, icon, title, text, ['default', ''], {}, -1];
    const call = { destination: name, path, interface: name, member: 'Notify', signature: 'susssasa{sv}i', body };
    shown.set(await bus.invoke<number>(call), onClick);
  };
  return (message) => void show(message).catch(() => {}); // a desktop without such messages
}
