import { randomUUID } from 'node:crypto';
import type { Page, ShellWindow } from '#platform/shell/api.ts';
import type { GuestCookie, Guests } from '#platform/shell/guests/api.ts';
import type { MountLease } from '#main/lib/embedded/embedded-apps/types.ts';
import { registerGuestBridge } from '#main/lib/embedded/embedded-apps/bridge/guest-bridge.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { FLICKO_HOST_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  CanvasGuestEvent,
  CanvasPlacement,
  CanvasPresentation,
  CanvasSnapshot,
} from '#shared/partners/canvas.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import { GuestGroup } from './guest-group.ts';
import { CanvasHostSession } from './host-session.ts';
import { applyPlacement, type CanvasLease } from './lease.ts';
import { captureFlickoGuest } from './snapshots.ts';

interface Deps {
  guests: Pick<Guests, 'create' | 'session'>;
  /** Returns the address of the partner's application. Throws if the deployment has none or the account may not use it. */
  readConfiguration: () => { url: string; partnerId: string; ticketCookie?: string };
  createLease: () => MountLease;
  chooseFiles: (window: ShellWindow, options: { many: boolean }) => Promise<readonly string[]>;
  openExternal: (url: string) => Promise<void>;
  log: Pick<CategoryLogger, 'warn'>;
}

interface OpenLease extends CanvasLease {
  readonly close: () => Promise<void>;
  configure: (presentation: CanvasPresentation) => void;
  resize: () => Promise<void>;
}

interface Request {
  id: string;
  owner: Page;
}

/** A page that never places its guest has gone. */
const placementTimeoutMs = 60_000;

/** Hosts the partner's canvas. Each guest has a storage of its own, which is deleted with it. */
export class CanvasGuests {
  readonly #deps: Deps;
  readonly #leases = new Map<string, OpenLease>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens a guest in a slot of the page, which has to place it next. */
  async prepareGuest(
    { window, page }: { window: ShellWindow; page: Page },
    presentation: CanvasPresentation,
  ): Promise<{ id: string; slot: string }> {
    const { guests, readConfiguration, createLease, chooseFiles, openExternal } = this.#deps;
    const { url, partnerId, ticketCookie } = readConfiguration();
    const identity = createLease();
    const id = randomUUID();
    const slot = `flicko:${id}`;
    const partition = slot;
    const session = await guests.session(partition);
    if (ticketCookie !== undefined) await session.setCookie(toCookie(ticketCookie, url));
    const guest = await guests.create({ host: page, slot, partition, url: 'about:blank' });
    const group = new GuestGroup(guest);
    const contentSize = { width: 0, height: 0 };
    const abort = new AbortController();
    const markReady = (): void => {
      if (lease.contentReady || !lease.current()) return;
      lease.contentReady = true;
      send(lease, { type: 'ready' });
      applyPlacement(lease);
    };
    const host = new CanvasHostSession({
      partnerId,
      presentation,
      chooseFiles: (options) => chooseFiles(window, options),
      openExternal,
      sendCommand: (command) => bridge.post(FLICKO_HOST_IPC.command, command),
      onReady: markReady,
    });
    const lease: OpenLease = {
      id,
      owner: { id: page.id, zoomFactor: 1 },
      window: {
        get isClosed() {
          return window.isClosed;
        },
        contentSize,
      },
      partition,
      group,
      view: group.view,
      host,
      contentReady: false,
      frozen: false,
      snapshotEpoch: 0,
      abort,
      releases: [],
      listeners: new Set(),
      current: () => this.#leases.get(id) === lease && identity.isCurrent(),
      close: () => guest.close(),
      configure: (next) => host.configure(next),
      async resize() {
        const { width, height } = await window.getBounds();
        Object.assign(contentSize, { width, height });
      },
    };
    const release = (): void => void this.release(id);
    const bridge = await registerGuestBridge(guest, 'partner-canvas', (channel, args, document) => {
      // Another site that the canvas leads to is no partner.
      if (new URL(document.address).origin !== new URL(url).origin) return undefined;
      if (channel === FLICKO_HOST_IPC.connect) return host.connect(args[0]);
      if (channel === FLICKO_HOST_IPC.call) return host.call(args[0], args[1]);
      if (channel === FLICKO_HOST_IPC.emit) host.emit(args[0]);
      return undefined;
    });
    this.#leases.set(id, lease);
    lease.releases.push(
      identity.onRevoke(release),
      group.onVisibilityChanged((isVisible) => send(lease, { type: 'visibility', isVisible })),
    );
    this.#followGuest(lease, { guest, window, page, markReady });
    lease.timer = setTimeout(release, placementTimeoutMs).unref();
    if (!lease.current()) {
      release();
      throw new CodedError('FLICKO_GUEST_RELEASED');
    }
    // The view shows why a page could not be loaded.
    guest.load(url).catch(() => undefined);
    return { id, slot };
  }

  /** Releases the guest with its window or page, and tells the page what becomes of it. */
  #followGuest(
    lease: OpenLease,
    {
      guest,
      window,
      page,
      markReady,
    }: {
      guest: Awaited<ReturnType<Guests['create']>>;
      window: ShellWindow;
      page: Page;
      markReady: () => void;
    },
  ): void {
    const release = (): void => void this.release(lease.id);
    lease.releases.push(
      window.onClosed(release),
      page.onUnloaded(release),
      guest.onClosed(release),
      guest.onLoaded(markReady),
      guest.onLoadFailed(() => send(lease, { type: 'failed' })),
      guest.onNewWindow(({ url: link, hasUserGesture }) => {
        if (!hasUserGesture || !isHttpUrl(link)) return;
        this.#deps
          .openExternal(link)
          .catch((error: unknown) => this.#warn('Failed to open a link', error));
      }),
    );
  }

  configureGuest(request: Request, presentation: CanvasPresentation): void {
    this.#find(request).configure(presentation);
  }

  async presentGuest(request: Request, placement: CanvasPlacement): Promise<void> {
    const lease = this.#find(request);
    clearTimeout(lease.timer);
    await lease.resize();
    lease.placement = placement;
    applyPlacement(lease);
  }

  async captureGuest(request: Request, epoch: number): Promise<CanvasSnapshot | null> {
    return (await captureFlickoGuest(this.#find(request), epoch)) ?? null;
  }

  /** Hides the guest behind its latest picture. Returns false if the guest has changed since. */
  freezeGuest(request: Request, snapshot: { epoch: number; snapshotId: string }): boolean {
    const lease = this.#find(request);
    const { epoch, snapshotId } = snapshot;
    if (lease.snapshotEpoch !== epoch || lease.snapshotId !== snapshotId || !lease.snapshot) {
      return false;
    }
    lease.frozen = true;
    applyPlacement(lease);
    return true;
  }

  /** Shows the guest again, unless a newer picture has been asked for. */
  restoreGuest(request: Request, epoch: number): void {
    const lease = this.#find(request);
    if (epoch < lease.snapshotEpoch) return;
    lease.frozen = false;
    lease.snapshot = undefined;
    applyPlacement(lease);
  }

  /** Reports the guest's events. The last one is "released". */
  follow(request: Request, listener: (event: CanvasGuestEvent) => void): Dispose {
    const lease = this.#leases.get(request.id);
    if (!lease || lease.owner.id !== request.owner.id) {
      listener({ type: 'released' });
      return () => {};
    }
    lease.listeners.add(listener);
    if (lease.contentReady) listener({ type: 'ready' });
    if (lease.view?.isVisible) listener({ type: 'visibility', isVisible: true });
    return () => void lease.listeners.delete(listener);
  }

  /** Closes a guest and deletes what it has stored. Releasing it again does nothing. */
  async release(id: string): Promise<void> {
    const lease = this.#leases.get(id);
    if (!lease) return;
    this.#leases.delete(id);
    clearTimeout(lease.timer);
    lease.abort.abort();
    for (const release of lease.releases.splice(0)) release();
    send(lease, { type: 'released' });
    lease.listeners.clear();
    try {
      await lease.host?.revokeSession();
      await lease.host?.destroy();
    } catch {
      // The partner's session ends with its storage in any case.
    }
    lease.group?.setVisible(false);
    try {
      await lease.close();
      await (await this.#deps.guests.session(lease.partition)).clear();
    } catch (error) {
      this.#warn('Failed to clear Flicko guest storage', error);
    }
  }

  #find({ id, owner }: Request): OpenLease {
    const lease = this.#leases.get(id);
    if (lease?.owner.id === owner.id && lease.current()) return lease;
    throw new CodedError('FLICKO_GUEST_RELEASED');
  }

  #warn(message: string, error: unknown): void {
    this.#deps.log.warn(message, { error: errorMessage(error) });
  }
}

function send({ listeners }: CanvasLease, event: CanvasGuestEvent): void {
  for (const listener of Array.from(listeners)) {
    try {
      listener(event);
    } catch {
      // One listener must not keep the event from the others.
    }
  }
}

function toCookie(pair: string, url: string): GuestCookie {
  const split = pair.indexOf('=');
  const { hostname } = new URL(url);
  return {
    name: pair.slice(0, split),
    value: pair.slice(split + 1),
    domain: hostname,
    path: '/',
    secure: true,
    httpOnly: true,
  };
}
