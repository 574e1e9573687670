import type { CategoryLogger } from '#shared/logger.ts';
import type { ClipboardFormats, GlobalShortcuts, Notifications, Shell, Tray } from '../api.ts';
import type { NativeWindows } from '../host/native-window.ts';
import { DesktopNotifications } from './dbus/notifications.ts';
import { BusConnection, sessionBusAddress } from './dbus/bus-connection.ts';
import { DesktopTray } from './dbus/tray.ts';
import { X11Clipboard } from './x11/clipboard.ts';
import { X11KeyWatch } from './x11/key-watch.ts';
import { X11Shortcuts } from './x11/shortcuts.ts';
import { X11Windows } from './x11/x11-windows.ts';
import { X11Display } from './x11/x11-display.ts';

interface Deps {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  id: string;
  name: () => string;
  /** Shows notifications where the desktop cannot. */
  pageNotifications: Notifications;
  log: CategoryLogger;
}

export interface DesktopServices {
  tray: Tray;
  notifications: Notifications;
  shortcuts: GlobalShortcuts;
  nativeWindows: NativeWindows;
  clipboardFormats: ClipboardFormats;
  pointer: Shell['screens']['pointer'];
  close(): Promise<void>;
}

/** Creates the services that the desktop provides. Each connects when it is first used. */
export function createDesktopServices(deps: Deps): DesktopServices {
  if (deps.platform !== 'linux') return withoutDesktop(deps.pageNotifications);
  const { pageNotifications: fallback, ...shared } = deps;
  const address = sessionBusAddress(deps.environment);
  const openBus = (): BusConnection => new BusConnection({ address, log: deps.log });
  const bus = openBus();
  const display = new X11Display(shared);
  const { register } = new X11Shortcuts({ display, log: deps.log });
  const { watch: watchKeys } = new X11KeyWatch({ display, log: deps.log });
  const tray = new DesktopTray({ ...shared, bus, openBus });
  return {
    tray,
    notifications: new DesktopNotifications({ ...shared, bus, fallback }),
    shortcuts: { register, watchKeys },
    clipboardFormats: new X11Clipboard({ display, log: deps.log }),
    nativeWindows: new X11Windows({ display, className: deps.id, log: deps.log }),
    async pointer() {
      const connection = await display.connect();
      try {
        const found = await connection?.ask<{ rootX: number; rootY: number }>((client, reply) =>
          client.QueryPointer(connection.root, reply),
        );
        return found && { x: found.rootX, y: found.rootY };
      } catch {
        // The display has gone.
        return undefined;
      }
    },
    async close() {
      await Promise.all([tray.close(), bus.close(), display.close()]);
    },
  };
}

/** Answers "unsupported" everywhere, except that pages can show notifications. */
export function withoutDesktop(notifications: Notifications): DesktopServices {
  return {
    tray: { create: async () => null, setBadge: async () => false },
    notifications,
    shortcuts: { register: async () => 'unsupported', watchKeys: async () => null },
    nativeWindows: { find: async () => undefined, conceal: async () => () => {} },
    clipboardFormats: { list: async () => null, read: async () => null, write: async () => false },
    pointer: async () => undefined,
    close: async () => {},
  };
}
