import { sessionBus, type MessageBus, toPlain } from 'dbus-native';
import { waitUntil } from './wait-until.ts';

const watcher = 'org.kde.StatusNotifierWatcher';

interface MenuEntry {
  label: string;
  /** False for separators and disabled entries, which the keyboard skips. */
  isSelectable: boolean;
}

interface EntryProperties {
  label?: string;
  type?: string;
  enabled?: boolean;
}

async function withBus<Result>(
  busAddress: string,
  work: (bus: MessageBus) => Promise<Result>,
): Promise<Result> {
  const bus = sessionBus({ busAddress, plainValues: true });
  try {
    return await work(bus);
  } finally {
    await bus.close();
  }
}

/** Waits until the panel shows tray icons and the daemon shows notifications. */
export async function waitForTray(busAddress: string): Promise<void> {
  await withBus(busAddress, async (bus) => {
    for (const name of [watcher, 'org.freedesktop.Notifications']) {
      await waitUntil(async () => bus.nameHasOwner(name));
    }
  });
}

/** Waits until the panel shows no tray icons any more. */
export async function waitForTrayEnd(busAddress: string): Promise<void> {
  await withBus(busAddress, (bus) => waitUntil(async () => !(await bus.nameHasOwner(watcher))));
}

/** Reads the menu of the first tray icon the way a panel does. */
export async function readTrayMenu(busAddress: string): Promise<MenuEntry[]> {
  return withBus(busAddress, async (bus) => {
    const getProperty = (destination: string, path: string, owner: string, name: string) =>
      bus.invoke<unknown>({
        destination,
        path,
        interface: 'org.freedesktop.DBus.Properties',
        member: 'Get',
        signature: 'ss',
        body: [owner, name],
      });
    const items = (await getProperty(
      watcher,
      '/StatusNotifierWatcher',
      watcher,
      'RegisteredStatusNotifierItems',
    )) as string[];
    const [item] = items;
    if (!item) return [];
    const [, destination = '', path = ''] = /^([^/]+)(.*)$/.exec(item) ?? [];
    const menu = (await getProperty(
      destination,
      path,
      'org.kde.StatusNotifierItem',
      'Menu',
    )) as string;
    const [, [, , entries]] = await bus.invoke<[number, [number, object, unknown[]]]>({
      destination,
      path: menu,
      interface: 'com.canonical.dbusmenu',
      member: 'GetLayout',
      signature: 'iias',
      body: [0, 1, []],
    });
    return entries.map((entry) => {
      const [, properties] = toPlain<[number, EntryProperties]>(entry);
      const label = (properties.label ?? '').replaceAll('__', '_');
      const isSelectable = properties.type !== 'separator' && properties.enabled !== false;
      return { label, isSelectable };
    });
  });
}
