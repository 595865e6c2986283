/*
 * Runs a private message bus with a desktop's panel on it, which takes the registration of an icon
 * and collects messages. Questions to the icon wait for the registered name, so a test may ask
 * before the tray has come. A restart replaces the connection and the awaited registration, while
 * the broker, its address and the collected messages stay.
 */
import type { TestContext } from 'node:test';
import dbus, { type MessageBus } from 'dbus-native';

const ITEM = 'org.kde.StatusNotifierItem';
const MENU = 'com.canonical.dbusmenu';

/** A desktop's panel on a bus of its own, and its messages: what they know of the program with an icon there. */
export interface Panel {
  /** For `DBUS_SESSION_BUS_ADDRESS`. */
  address: string;
  /** The name of the icon's program, once it has come. */
  item(): Promise<string>;
  /** As the panel asks for it. */
  properties(): Promise<Record<string, unknown>>;
  /** The entries of its menu with what they look like. */
  menu(): Promise<Record<string, unknown>[]>;
  /**
   * Compares with the label as the bus carries it, in which underscores are doubled. Rejects when
   * no entry has it.
   */
  choose(label: string): Promise<void>;
  click(): Promise<void>;
  notices: { title: string; text: string; click(): void }[];
  /** The panel starts anew, and has forgotten who was there. */
  restart(): Promise<void>;
}

export async function startPanel(t: TestContext): Promise<Panel> {
  const broker = dbus.createBroker();
  const address = await new Promise<string>((resolve, reject) => {
    broker.listen((error, place) => (error ? reject(error) : resolve(place)));
  });
  t.after(() => new Promise<void>((resolve) => void broker.close(resolve)));
  const notices: Panel['notices'] = [];
  let registered = Promise.withResolvers<string>();
  let bus: MessageBus;

  async function begin(): Promise<void> {
    bus = dbus.sessionBus({ busAddress: address });
    const registration = { in: { service: 's' }, out: {} };
    const watcher = dbus.defineInterface({
      name: 'org.kde.StatusNotifierWatcher',
      methods: {
        RegisterStatusNotifierItem: { ...registration, handler: ({ service }) => registered.resolve(service) },
      },
    });
    // The objects come before the names, and the watcher's name comes last: a tray registers again
    // as soon as that name has an owner, and must find everything ready.
    await bus.export('/StatusNotifierWatcher', watcher);
    await bus.export('/org/freedesktop/Notifications', messages(notices));
    await bus.ownName('org.freedesktop.Notifications');
    await bus.ownName('org.kde.StatusNotifierWatcher');
  }
  const ask = async (path: string, name: string, member: string, signature = '', body: unknown[] = []) =>
    bus.invoke({ destination: await registered.promise, path, interface: name, member, signature, body });
  const entries = async () => {
    // Asks from the root 0, with -1 for all levels and an empty list for all properties. The third
    // part of the layout holds the children.
    const [, layout] = await ask('/MenuBar', MENU, 'GetLayout', 'iias', [0, -1, []]);
    return (layout[2] as [number, Record<string, unknown>][]).map(([id, look]) => ({ id, ...look }));
  };

  await begin();
  // Reads `bus` only when the test ends, so this closes the connection of the latest start.
  t.after(() => bus.close());
  return {
    address,
    notices,
    item: () => registered.promise,
    properties: () => ask('/StatusNotifierItem', 'org.freedesktop.DBus.Properties', 'GetAll', 's', [ITEM]),
    menu: async () => (await entries()).map(({ id, ...look }) => look),
    async choose(label) {
      await ask('/MenuBar', MENU, 'AboutToShowGroup', 'ai', [[0]]);
      const entry = (await entries()).find((one) => 'label' in one && one.label === label);
      // Number, event, data and time, as `isvu` has it. Below, an odd number such as 3 goes out as
      // `Event` and an even one such as 4 as `EventGroup`.
      const click = [entry!.id, 'clicked', new dbus.Variant('s', ''), 0];
      // Panels differ in how they tell it.
      if (entry!.id % 2) await ask('/MenuBar', MENU, 'Event', 'isvu', click);
      else await ask('/MenuBar', MENU, 'EventGroup', 'a(isvu)', [[click]]);
    },
    click: () => ask('/StatusNotifierItem', ITEM, 'Activate', 'ii', [0, 0]),
    async restart() {
      // Has to be replaced before the panel comes back. The old promise is already settled, so
      // `item()` would give the earlier name without any new registration.
      registered = Promise.withResolvers();
      await bus.close();
      await begin();
    },
  };
}

/** The desktop's own messages. */
function messages(notices: Panel['notices']) {
  const fields = {
    app: 's',
    replaces: 'u',
    icon: 's',
    title: 's',
    text: 's',
    actions: 'as',
    hints: 'a{sv}',
    limit: 'i',
  };
  const definition = dbus.defineInterface({
    name: 'org.freedesktop.Notifications',
    methods: {
      Notify: {
        in: fields,
        out: { id: 'u' },
        handler({ title, text, actions }) {
          // Numbers start at 1, and the click sends the same number back, by which the tray finds
          // its callback.
          const id = notices.length + 1;
          notices.push({ title, text, click: () => definition.emit.ActionInvoked!(id, actions[0]) });
          return id;
        },
      },
    },
    signals: { ActionInvoked: { args: { id: 'u', action: 's' } } },
  });
  return definition;
}
