import type { Page } from '#platform/shell/api.ts';
import type { Guest, GuestBridge, Guests, GuestWindowRequest } from '#platform/shell/guests/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { EMBEDDED_APP_IPC } from '#shared/embedded-apps/bridge-channels.ts';
import type { EmbeddedAppReply } from '#shared/embedded-apps/guest-bridges.ts';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import { registerGuestBridge } from '../bridge/guest-bridge.ts';
import type { MountLease } from '../types.ts';

/** What a guest shows, and for whom. */
export interface GuestBinding {
  /** The route of the embedded application. */
  embeddedAppId: string;
  /** The address of the application. Its bridge serves the pages of the same origin. */
  url: string;
  /** The bundle from which we serve the pages, if they come from no site. */
  directory?: string;
  lease: MountLease;
}

interface BoundGuest extends GuestBinding {
  guest: Guest;
  bridge: GuestBridge;
}

/** As long as browsers remember a click. */
const gestureLastsMs = 5000;

interface Deps {
  guests: Pick<Guests, 'create' | 'session'>;
  answer: (guestId: number, address: string, request: unknown) => Promise<EmbeddedAppReply>;
  openExternal: (url: string) => void;
  /** Asks the user where to store a file. Returns null if they decline. */
  chooseDownloadPath: (host: Page, fileName: string) => Promise<string | null>;
  /** Called when the last guest of an application has closed. */
  onUnused: (embeddedAppId: string) => void;
  /** Called when a page has loaded: that of an application, or that of a window which one has opened. */
  onLoaded: (embeddedAppId?: string) => void;
}

/** Opens the guests that have `nkBridge`, and sends them the events of the host. */
export class AppGuests {
  readonly #deps: Deps;
  readonly #bound = new Map<number, BoundGuest>();
  /** The windows that applications have opened. They have no bridge. */
  readonly #popups = new Map<number, Guest>();
  readonly #opening = new SingleFlight<string, Guest>();
  #downloads: Promise<unknown> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  find(guestId: number): Readonly<GuestBinding> | undefined {
    return this.#bound.get(guestId);
  }

  isShown(embeddedAppId: string): boolean {
    return Array.from(this.#bound.values()).some((bound) => bound.embeddedAppId === embeddedAppId);
  }

  /** Returns whether the user has just clicked or typed in a page of the application. */
  hasUserGesture(embeddedAppId: string): boolean {
    return Array.from(this.#bound.values()).some(
      (bound) =>
        bound.embeddedAppId === embeddedAppId && bound.guest.hasUserGesture(gestureLastsMs),
    );
  }

  /** Shows the application in a place of the page, unless it is there already. */
  async open(place: { host: Page; slot: string }, binding: GuestBinding): Promise<void> {
    const { host, slot } = place;
    // An identity must not get the guest that is being opened for the one before it.
    await this.#opening.run(`${host.id} ${binding.lease.id} ${slot}`, async () => {
      const shown = this.#in(place);
      const { url, directory, lease } = binding;
      const isSame = shown?.url === url && shown.directory === directory && shown.lease === lease;
      if (isSame) return shown.guest;
      const { guests } = this.#deps;
      const options = { host, slot, partition: MAIN_PARTITION, url: 'about:blank' };
      const guest = await guests.create(options);
      this.#downloads ??= this.#followDownloads();
      await Promise.all([this.bind(guest, binding), this.#downloads]);
      // Only now, because an application ends with its last guest.
      await shown?.guest.close();
      const mayUseLoopback = !directory && isLoopbackHost(new URL(url).hostname);
      // The view shows why a page could not be loaded.
      guest.load(url, { mayUseLoopback }).catch(() => {});
      return guest;
    });
  }

  async closeUnless(mayStay: (binding: GuestBinding) => boolean): Promise<void> {
    const gone = Array.from(this.#bound.values()).filter((binding) => !mayStay(binding));
    await Promise.all(gone.map(({ guest }) => guest.close()));
  }

  /** Gives a guest its bridge, before it loads its page. The guest closes when the identity leaves. */
  async bind(guest: Guest, binding: GuestBinding): Promise<void> {
    const { lease, embeddedAppId } = binding;
    const bridge = await registerGuestBridge(
      guest,
      'embedded-app',
      (channel, [request], { address }) =>
        channel === EMBEDDED_APP_IPC.invoke
          ? this.#deps.answer(guest.id, address, request)
          : undefined,
    );
    if (!lease.isCurrent()) {
      await guest.close();
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    }
    this.#bound.set(guest.id, { ...binding, guest, bridge });
    const stopWaiting = lease.onRevoke(() => void guest.close());
    guest.onClosed(() => {
      stopWaiting();
      this.#bound.delete(guest.id);
      if (!this.isShown(embeddedAppId)) this.#deps.onUnused(embeddedAppId);
    });
    guest.onLoaded(() => this.#deps.onLoaded(embeddedAppId));
    guest.onNewWindow((request) => this.#openWindow(guest, request));
  }

  /** Sends an event to the guests that `selects` names and that still show their application. */
  send(selects: (binding: GuestBinding) => boolean, event: string, payload: unknown): void {
    for (const { bridge, ...binding } of this.#bound.values()) {
      if (!selects(binding) || !binding.lease.isCurrent()) continue;
      if (!isPageOf(binding.url, bridge.address)) continue;
      bridge.post(EMBEDDED_APP_IPC.hostEvent, {
        embeddedAppId: binding.embeddedAppId,
        event,
        payload,
      });
    }
  }

  /** A sign-in window has to answer the page that opened it. Other pages belong into the user's browser. */
  #openWindow(opener: Guest, request: GuestWindowRequest): void {
    const { url, disposition, hasUserGesture } = request;
    if (!hasUserGesture) return;
    // A page that opens an empty window fills it itself.
    if (disposition === 'new-window' || /^about:blank(?:#|$)/.test(url)) {
      void this.#showPopup(opener, request);
    } else if (isHttpUrl(url)) {
      this.#deps.openExternal(url);
    }
  }

  async #showPopup(opener: Guest, request: GuestWindowRequest): Promise<void> {
    const { host, slot } = opener;
    const popup = await request.accept({ host, slot });
    this.#popups.set(popup.id, popup);
    popup.onLoaded(() => this.#deps.onLoaded());
    popup.onNewWindow((request) => this.#openWindow(popup, request));
    const stopWaiting = opener.onClosed(() => void popup.close());
    popup.onClosed(() => {
      stopWaiting();
      this.#popups.delete(popup.id);
      // A sign-in window closes itself before its last page has loaded.
      this.#deps.onLoaded();
    });
    if (opener.isClosed) await popup.close();
  }

  async #followDownloads(): Promise<void> {
    const { guests, chooseDownloadPath } = this.#deps;
    const session = await guests.session(MAIN_PARTITION);
    session.onDownload((download) => {
      // The partition has other guests too.
      const id = download.guestId ?? 0;
      const guest = this.#bound.get(id)?.guest ?? this.#popups.get(id);
      if (guest) download.saveTo(chooseDownloadPath(guest.host, download.fileName));
    });
  }

  #in({ host, slot }: { host: Page; slot: string }): BoundGuest | undefined {
    return Array.from(this.#bound.values()).find(
      ({ guest }) => guest.host === host && guest.slot === slot && !guest.isClosed,
    );
  }
}

/** Returns whether an address belongs to the application. A page that others could have changed on its way never does. */
export function isPageOf(applicationUrl: string, address: string): boolean {
  const [application, page] = [URL.parse(applicationUrl), URL.parse(address)];
  if (!application || !page || page.origin !== application.origin) return false;
  return page.protocol === 'https:' || (page.protocol === 'http:' && isLoopbackHost(page.hostname));
}
