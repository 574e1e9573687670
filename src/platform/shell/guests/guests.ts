import { createHash } from 'node:crypto';
import path from 'node:path';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import { guestViewRequestSchema } from '#shared/guest-view.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import type { Dialogs, Ipc, Sender, Windows } from '../api.ts';
import type { Guest, GuestOptions, Guests, GuestSession } from './api.ts';
import type { OpenDevToolsWindow } from './dev-tools.ts';
import type { GuestPage } from './guest-page.ts';
import { GuestView } from './guest-view.ts';
import type { GuestProxyRoute } from './network-gate.ts';
import { OwnPorts } from './own-ports.ts';
import { GuestPartition } from './partition.ts';
import { PartitionSession } from './session.ts';

interface Deps {
  /** Undefined if the machine has no browser for guests. */
  binary: string | undefined;
  directory: string;
  /** Removed when the application ends. */
  temporaryDirectory: () => string;
  ipc: Pick<Ipc, 'acceptChannels'>;
  windows: Pick<Windows, 'all'>;
  dialogs: Pick<Dialogs, 'open'>;
  language: () => string;
  systemLanguages?: () => string[];
  /** Returns the address under which a guest reaches a hosted service, which differs only in development. */
  toReachable: (url: string) => string;
  /** Says whether a hosted service runs on a loopback port of this machine, as in development. */
  isServicePort: (port: number) => boolean;
  /** Returns the websites that run on this machine, as in development. */
  readSites?: () => LocalSites | undefined;
  openDevToolsWindow: OpenDevToolsWindow;
  log: CategoryLogger;
}

interface LocalSites {
  findPort: (host: string) => number | undefined;
  keyDigest: string;
}

/** Opens guests and connects them to the views of our pages. */
export class ShellGuests implements Guests {
  readonly #deps: Deps;
  readonly #partitions = new Map<string, GuestPartition>();
  readonly #sessions = new Map<string, GuestSession>();
  readonly #guests = new Set<GuestPage>();
  readonly #guestsChanged = new Emitter();
  readonly #opened = new Emitter<Guest>();
  readonly #ownPorts = new OwnPorts();
  readonly #certificateHandlers = new Set<(url: string) => 'refuse'>();
  #route: GuestProxyRoute = () => undefined;

  readonly onOpened = this.#opened.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    deps.ipc.acceptChannels('guests', (channel, from) => this.#connect(channel, from));
  }

  async create({
    host,
    slot,
    partition,
    url,
    load,
    embedsSite = false,
  }: GuestOptions): Promise<Guest> {
    const guest = await this.#partition(partition).open(host, slot);
    guest.state.embedsSite = embedsSite;
    if (/^about:/i.test(url)) guest.state.address = url;
    // The caller learns of a failed load by the guest's events, which it can hear only now.
    else setImmediate(() => void guest.load(url, load).catch(() => {}));
    return guest;
  }

  async session(partition: string): Promise<GuestSession> {
    let session = this.#sessions.get(partition);
    session ??= new PartitionSession(this.#partition(partition));
    this.#sessions.set(partition, session);
    return session;
  }

  onCertificateError(decide: (url: string) => 'refuse'): Dispose {
    this.#certificateHandlers.add(decide);
    return () => void this.#certificateHandlers.delete(decide);
  }

  useProxy(route: GuestProxyRoute): void {
    this.#route = route;
  }

  /** Ends the browsers of all partitions. */
  async close(): Promise<void> {
    await Promise.all(Array.from(this.#partitions.values(), (partition) => partition.close()));
  }

  #partition(name: string): GuestPartition {
    const existing = this.#partitions.get(name);
    if (existing) return existing;
    const { binary, directory, temporaryDirectory, dialogs, windows, log } = this.#deps;
    const { language, systemLanguages, toReachable, isServicePort, openDevToolsWindow, readSites } =
      this.#deps;
    if (!binary) throw new CodedError('GUESTS_UNAVAILABLE', { details: { kind: 'shell' } });
    const folder = createHash('sha256').update(name).digest('hex').slice(0, 32);
    const isKept = name.startsWith('persist:');
    const partition = new GuestPartition({
      binary,
      name,
      directory: path.join(isKept ? directory : temporaryDirectory(), 'guests', folder),
      temporaryDirectory: temporaryDirectory(),
      route: (url) => this.#route(url),
      isProtected: (port) => this.#ownPorts.has(port),
      isServicePort,
      findSitePort: (host) => readSites?.()?.findPort(host),
      siteKeyDigest: () => readSites?.()?.keyDigest,
      language,
      systemLanguages,
      toReachable,
      openDevToolsWindow,
      async chooseFiles(host, many) {
        const window = windows.all().find(({ page }) => page === host) ?? null;
        return dialogs.open(window, { kind: 'file', many });
      },
      onPageOpened: (page) => this.#add(page),
      log,
    });
    this.#partitions.set(name, partition);
    return partition;
  }

  #add(guest: GuestPage): void {
    const window = this.#deps.windows.all().find(({ page }) => page === guest.host);
    const stop = window?.onClosed(() => void guest.close());
    this.#guests.add(guest);
    guest.onClosed(() => {
      stop?.();
      this.#guests.delete(guest);
      this.#guestsChanged.emit();
    });
    guest.onLoadFailed(({ url, errorDescription }) => {
      if (!errorDescription.startsWith('ERR_CERT_')) return;
      for (const decide of this.#certificateHandlers) decide(url);
    });
    this.#guestsChanged.emit();
    this.#opened.emit(guest);
  }

  #connect(channel: Channel, { page: host }: Sender): void {
    const views = new Map<number, GuestView>();
    const find = (slot: string): GuestPage | undefined =>
      Array.from(this.#guests).findLast((guest) => guest.host === host && guest.slot === slot);
    const stop = this.#guestsChanged.on(() => {
      for (const view of views.values()) view.show(find(view.slot));
    });
    channel.listen(
      (message) => {
        const request = guestViewRequestSchema.parse(message);
        const { view: id } = request;
        let view = views.get(id);
        if (request.type === 'show') {
          const { slot, width, height, scale } = request;
          if (view?.slot !== slot) {
            view?.hide();
            view = new GuestView(slot, request, (event) => channel.post({ ...event, view: id }));
            views.set(id, view);
          }
          view.show(find(slot), { width, height, scale });
        } else if (request.type === 'hide') {
          view?.hide();
          views.delete(id);
        } else {
          view?.receive(request);
        }
      },
      () => {
        stop();
        for (const view of views.values()) view.hide();
      },
    );
  }
}
