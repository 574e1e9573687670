import type { MessageBus } from 'dbus-native';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Tray, TrayContent, TrayItem } from '../../api.ts';
import { type BusConnection, callMethod } from './bus-connection.ts';
import { TrayMenu } from './tray-menu.ts';

const watcherName = 'org.kde.StatusNotifierWatcher';
const itemPath = '/StatusNotifierItem';
const menuPath = '/StatusNotifierItem/Menu';
/** The icon's sizes in pixels. The panel takes the one that fits. */
const iconSizes = [22, 32, 64];

type IconImage = [width: number, height: number, pixels: Buffer];

interface Deps {
  /** The connection for the badge. Each icon has its own one. */
  bus: BusConnection;
  /** Opens a further connection. */
  openBus: () => BusConnection;
  id: string;
  log: CategoryLogger;
}

/** Shows the application in the desktop's panel and dock. */
export class DesktopTray implements Tray {
  readonly #deps: Deps;
  readonly #connections = new Set<BusConnection>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async create(content: TrayContent): Promise<TrayItem | null> {
    // The panel keeps an icon for as long as its connection lives.
    const bus = this.#deps.openBus();
    this.#connections.add(bus);
    bus.onLost(() => this.#connections.delete(bus));
    try {
      const connection = await bus.connect();
      if (!connection) return null;
      const item = new StatusNotifierItem({ ...this.#deps, bus });
      await item.start(connection, content);
      return item;
    } catch (error) {
      this.#deps.log.info('The desktop has no tray', { error: errorMessage(error) });
      await bus.close();
      return null;
    }
  }

  /** Removes every icon. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#connections, (bus) => bus.close()));
  }

  async setBadge(count: number): Promise<boolean> {
    const bus = await this.#deps.bus.connect();
    if (!bus) return false;
    try {
      const update = { count: ['x', count], 'count-visible': ['b', count > 0] };
      bus.sendSignal('/', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
        `application://${this.#deps.id}.desktop`,
        Object.entries(update),
      ]);
      // Docks that show badges own this name.
      return await bus.nameHasOwner('com.canonical.Unity');
    } catch (error) {
      this.#deps.log.debug('The badge was not set', { error: errorMessage(error) });
      return false;
    }
  }
}

class StatusNotifierItem implements TrayItem {
  readonly #deps: Deps;
  readonly #clicked = new Emitter();
  readonly #menu = new TrayMenu();
  #title = '';
  #icon: IconImage[] = [];
  #sendItemSignal: Record<string, (...args: unknown[]) => void> = {};
  #sendMenuSignal: Record<string, (...args: unknown[]) => void> = {};
  /** Decoding takes time, so an older icon must not replace a newer one. */
  #iconVersion = 0;
  #isLive = true;

  readonly onClicked = this.#clicked.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.bus.onLost(() => (this.#isLive = false));
  }

  /** Adds the icon. Resolves once a panel shows it. */
  async start(bus: MessageBus, { title, icon, menu }: TrayContent): Promise<void> {
    this.#title = title;
    this.#icon = await drawIcon(icon);
    this.#menu.replace(menu);
    this.#sendItemSignal = await this.#deps.bus.offer(bus, itemPath, this.#describe());
    this.#sendMenuSignal = await this.#deps.bus.offer(bus, menuPath, this.#menu.definition);
    const register = (): Promise<void> =>
      callMethod(
        bus,
        {
          destination: watcherName,
          path: '/StatusNotifierWatcher',
          interface: watcherName,
          member: 'RegisterStatusNotifierItem',
          signature: 's',
        },
        itemPath,
      );
    await new Promise<void>((resolve, reject) => {
      this.#deps.bus.onLost(() => reject(new Error('The message bus has gone')));
      const tryToRegister = (): void => {
        register().then(resolve, (error: unknown) => {
          const data = { error: errorMessage(error) };
          this.#deps.log.info('The desktop does not show the tray icon', data);
        });
      };
      // A restarted panel knows no icons, and at login the panel may start after the application.
      bus.connection.on('message', ({ member, body = [] }) => {
        const [name, , owner] = body;
        if (member === 'NameOwnerChanged' && name === watcherName && owner) tryToRegister();
      });
      const rule = `type='signal',member='NameOwnerChanged',arg0='${watcherName}'`;
      bus.addMatch(rule).then(tryToRegister, reject);
    });
  }

  update({ title, icon, menu }: Partial<TrayContent>): void {
    if (!this.#isLive) return;
    if (title !== undefined && title !== this.#title) {
      this.#title = title;
      this.#sendItemSignal.NewTitle?.();
      this.#sendItemSignal.NewToolTip?.();
    }
    if (menu) this.#sendMenuSignal.LayoutUpdated?.(this.#menu.replace(menu), 0);
    if (icon) void this.#replaceIcon(icon);
  }

  async close(): Promise<void> {
    this.#isLive = false;
    await this.#deps.bus.close();
  }

  async #replaceIcon(icon: Uint8Array): Promise<void> {
    const version = ++this.#iconVersion;
    try {
      const images = await drawIcon(icon);
      if (version !== this.#iconVersion || !this.#isLive) return;
      this.#icon = images;
      this.#sendItemSignal.NewIcon?.();
    } catch (error) {
      this.#deps.log.warn('The tray icon cannot be read', { error: errorMessage(error) });
    }
  }

  #describe() {
    const click = {
      in: { x: 'i', y: 'i' },
      handler: () => {
        this.#clicked.emit();
        return null;
      },
    };
    const fixed = (type: string, value: unknown) => ({ type, value, access: 'read' as const });
    const current = (type: string, get: () => unknown) => ({ type, get, access: 'read' as const });
    return {
      name: 'org.kde.StatusNotifierItem',
      methods: {
        Activate: click,
        SecondaryActivate: click,
        ContextMenu: { in: { x: 'i', y: 'i' }, handler: () => null },
        Scroll: { in: { delta: 'i', orientation: 's' }, handler: () => null },
      },
      signals: { NewTitle: {}, NewIcon: {}, NewToolTip: {} },
      properties: {
        Id: fixed('s', this.#deps.id),
        Category: fixed('s', 'ApplicationStatus'),
        Status: fixed('s', 'Active'),
        WindowId: fixed('i', 0),
        IconName: fixed('s', ''),
        ItemIsMenu: fixed('b', false),
        Menu: fixed('o', menuPath),
        Title: current('s', () => this.#title),
        IconPixmap: current('a(iiay)', () => this.#icon),
        ToolTip: current('(sa(iiay)ss)', () => ['', [], this.#title, '']),
      },
    };
  }
}

/** Converts a PNG image to the panel's format, whose pixels begin with the transparency. */
async function drawIcon(png: Uint8Array): Promise<IconImage[]> {
  const { default: sharp } = await import('sharp');
  return Promise.all(
    iconSizes.map(async (size): Promise<IconImage> => {
      const fit = { fit: 'contain', background: { r: 0, g: 0, b: 0, alpha: 0 } } as const;
      const pixels = await sharp(png).resize(size, size, fit).ensureAlpha().raw().toBuffer();
      for (let at = 0; at < pixels.length; at += 4) {
        pixels.writeUInt32BE(((pixels.readUInt32BE(at) >>> 8) | (pixels[at + 3]! << 24)) >>> 0, at);
      }
      return [size, size, pixels];
    }),
  );
}
