import { randomUUID } from 'node:crypto';
import type { Guest, GuestPermission, Guests } from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  StandardWebGuest,
  StandardWebGuestName,
  StandardWebNotice,
} from '#shared/standard-web/opening.ts';
import { toPublicStandardWebUrl } from '#shared/standard-web/navigation-credential.ts';
import type { SiteSession } from '../sign-on/types.ts';
import { connectDocument, disconnectDocument } from './document-connection.ts';
import { DocumentPort } from './document-port.ts';
import { type BudgetedGuest, WindowGuestBudgetService } from './guest-budget.ts';
import { createNotice, GuestNotices } from './guest-notices.ts';
import type { GuestRecord, StandardWebDocumentLease, TicketBinding } from './types.ts';

interface Deps {
  guests: Pick<Guests, 'create'>;
  budget?: WindowGuestBudgetService;
  resolveSession: () => Promise<SiteSession>;
  /** Sends a notice to the page of a window. */
  notify: (windowId: number, notice: StandardWebNotice) => void;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

const suspensionTimeoutMs = 5000;

/** Owns the guests in which business pages run. The page of the owner window drives them by requests. */
export class StandardWebGuestService {
  readonly records = new Map<string, GuestRecord>();
  readonly #deps: Deps;
  readonly #budget: WindowGuestBudgetService;
  readonly #notices: GuestNotices;
  readonly #mounting = new SingleFlight<string, void>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#notices = new GuestNotices({
      notify: deps.notify,
      isLive: (record) => this.#isLive(record),
    });
    this.#budget = deps.budget ?? new WindowGuestBudgetService();
    this.#budget.addSource(() =>
      Array.from(this.records.values())
        .filter(({ ownsGuest, guest }) => ownsGuest && guest && !guest.isClosed)
        .map((record) => this.#describeForBudget(record)),
    );
  }

  /** Creates the record of a ticket. Its guest opens with `mount`, or is bound with `bindBrowser`. */
  async create(input: TicketBinding): Promise<GuestRecord> {
    const session = await this.#deps.resolveSession();
    const handle = randomUUID();
    const record: GuestRecord = {
      descriptor: {
        handle,
        generation: 1,
        documentGeneration: 0,
        deliveryNonce: randomUUID(),
        partition: session.partition,
        documentUrl: '',
      },
      input,
      session,
      ownsGuest: !input.navigateInBrowser,
      port: input.port ?? new DocumentPort(),
      presented: false,
      loaded: false,
      sideCloseEligible: false,
      presentationSequence: 0,
      createdAt: Date.now(),
      lastPresentedAt: 0,
      releasing: false,
      terminated: false,
      terminationEpoch: 0,
      recoveredTermination: 0,
      loadAttempt: 0,
      ready: false,
      waitingForDirect: false,
      delivered: false,
      closePending: false,
      closeRevision: 1,
    };
    record.port.onRequested = () => this.#onPortRequested(record);
    this.records.set(handle, record);
    return record;
  }

  /** Opens the record's guest, unless it has one. */
  async mount(record: GuestRecord): Promise<void> {
    await this.#mounting.run(record.descriptor.handle, async () => {
      if (!record.ownsGuest || (record.guest && !record.guest.isClosed)) return;
      const { input, descriptor } = record;
      const guest = await this.#deps.guests.create({
        host: input.owner.page,
        slot: descriptor.handle,
        partition: descriptor.partition,
        url: 'about:blank',
      });
      await record.port.attach(guest, input.origins);
      if (!this.#isLive(record)) {
        await guest.close();
        throw unavailable();
      }
      if (record.guest) {
        record.descriptor = { ...descriptor, generation: descriptor.generation + 1 };
      }
      this.#follow(record, guest);
      this.#budget.reschedule();
    });
  }

  /** Makes a page of the in-app browser the guest of its ticket. */
  bindBrowser(handle: string, ownerId: number, guest: Guest, partition: string): void {
    const record = this.#find(handle, ownerId);
    const isExpected =
      record &&
      !record.guest &&
      record.input.navigateInBrowser &&
      this.#isLive(record) &&
      record.input.admitted() &&
      guest.host === record.input.owner.page &&
      !guest.isClosed &&
      guest.partition === partition &&
      partition === record.descriptor.partition;
    if (!isExpected) {
      throw unavailable('Browser guest no longer matches the Standard Web ticket');
    }
    this.#follow(record, guest);
    if (!/^https?:/i.test(guest.address)) return;
    this.#onDocument(record, guest.address);
    if (!guest.isLoading) this.#onLoaded(record);
  }

  /** Returns the guest while the document that got the port is still its document. */
  sdkDocument(
    handle: string,
    ownerId: number,
    allowPending = false,
    closing = false,
  ): Guest | undefined {
    const record = this.#find(handle, ownerId);
    const { guest, directDocument: document } = record ?? {};
    if (!record || !document || !guest || guest.isClosed || record.terminated) return undefined;
    if (!allowPending && !record.ready && record.loadAttempt > 0 && guest.isLoading) {
      return undefined;
    }
    const { input, descriptor } = record;
    const isUsable = closing
      ? !record.releasing && !input.owner.isClosed && input.current()
      : this.#isLive(record);
    if (!isUsable || descriptor.documentGeneration !== document.generation) return undefined;
    return input.businessOrigin(guest.address) === document.origin ? guest : undefined;
  }

  /** The owner's page is ready for the document's port. */
  connect(ownerId: number, name: StandardWebGuestName): true {
    const { log } = this.#deps;
    const { ticketId, handle, generation, documentGeneration } = name;
    log.info('Standard Web guest connection requested', { handle, documentGeneration });
    const record = this.records.get(handle);
    const reason = this.#findConnectionFault(record, ownerId, name);
    if (!record || reason) {
      const details = { ticketId, handle, generation, documentGeneration, reason };
      log.warn('Standard Web guest connection rejected', details);
      throw unavailable('Standard Web guest document is unavailable');
    }
    // The owner's page has been loaded again, so the earlier port leads nowhere.
    if (record.delivered) disconnectDocument(record, true);
    record.waitingForDirect = true;
    connectDocument(record);
    return true;
  }

  /** Brings back a guest whose page has crashed. */
  recover(handle: string, ownerId: number, epoch?: number): StandardWebGuest {
    const record = this.#find(handle, ownerId);
    if (!record?.guest || record.guest.isClosed || !this.#isLive(record)) throw unavailable();
    if (epoch !== undefined && epoch !== record.terminationEpoch) {
      throw unavailable('Standard Web guest recovery changed');
    }
    this.cancelSuspension(record);
    disconnectDocument(record);
    const { terminationEpoch: current } = record;
    if (record.terminated && record.recoveredTermination !== current) {
      record.recoveredTermination = current;
      const setup = record.input.setup().url;
      const last = record.descriptor.documentUrl || setup;
      const url = epoch === undefined ? toPublicStandardWebUrl(last) : setup;
      const onFail = (): void => {
        if (record.terminationEpoch === current) record.recoveredTermination = 0;
      };
      this.navigate(record, url, onFail).catch((error: unknown) => {
        this.#deps.log.warn('Failed to bring back a business page', { handle, error });
      });
    }
    return record.descriptor;
  }

  /** Returns the number with which the page confirms that it closes the guest, or null if the guest is gone. */
  captureClose(ownerId: number, name: StandardWebGuestName): number | null {
    const record = this.#findNamed(ownerId, name);
    if (!record?.ownsGuest || !this.#isLive(record) || record.closePending) throw unavailable();
    if (!record.guest || record.guest.isClosed) return null;
    if (!record.input.admitted()) throw unavailable();
    return record.closeRevision;
  }

  /** Closes the guest, unless its page objects and the user has not confirmed. Returns whether it has closed. */
  async closeGuest(
    ownerId: number,
    name: StandardWebGuestName,
    revision: number | null,
    confirmed: boolean,
  ): Promise<boolean> {
    const record = this.#findNamed(ownerId, name);
    if (!record) throw unavailable();
    const { guest } = record;
    if (!guest || guest.isClosed) return true;
    if (record.closePending || revision !== record.closeRevision) return false;
    record.closePending = true;
    try {
      if (!confirmed) return await guest.closeIfIdle();
      await guest.close();
      return true;
    } finally {
      record.closePending = false;
    }
  }

  /** Records whether the page shows the guest. Returns false for an outdated report. */
  present(
    ownerId: number,
    name: StandardWebGuestName,
    {
      presented,
      loaded = false,
      sideCloseEligible = false,
      presentationSequence: sequence,
    }: {
      presented: boolean;
      loaded?: boolean;
      sideCloseEligible?: boolean;
      presentationSequence?: number;
    },
  ): boolean {
    const record = this.#findNamed(ownerId, name);
    if (!record || !this.#isLive(record)) return false;
    if (
      sequence === undefined
        ? record.presentationSequence !== 0
        : !(sequence > record.presentationSequence)
    ) {
      return false;
    }
    record.presentationSequence = sequence ?? 0;
    record.presented = presented;
    record.sideCloseEligible = sequence !== undefined && presented && sideCloseEligible;
    record.loaded ||= loaded;
    if (presented) {
      record.lastPresentedAt = Date.now();
      this.cancelSuspension(record);
    }
    this.#budget.reschedule();
    return true;
  }

  /** Asks the owner's page to let go of the guest. */
  requestSuspend(record: GuestRecord): boolean {
    const isPossible =
      this.#isLive(record) &&
      record.input.admitted() &&
      !record.suspension &&
      !this.#isProtected(record);
    if (!isPossible) return false;
    const event = createNotice(record, { type: 'suspend-request', teardownId: randomUUID() });
    if (event.type !== 'suspend-request') return false;
    const timer = setTimeout(() => this.cancelSuspension(record), suspensionTimeoutMs).unref();
    record.suspension = { event, phase: 'requested', timer };
    try {
      this.#deps.notify(record.input.owner.id, event);
      return true;
    } catch {
      this.cancelSuspension(record);
      return false;
    }
  }

  /** The owner's page has let go of the guest. Returns true once that is closed. */
  async suspend(ownerId: number, name: StandardWebGuestName, teardownId: string): Promise<boolean> {
    const record = this.#findNamed(ownerId, name);
    const { suspension } = record ?? {};
    const isExpected =
      suspension?.phase === 'requested' && suspension.event.teardownId === teardownId;
    if (!record || !isExpected || record.presented || !this.#isLive(record)) return false;
    suspension.phase = 'confirmed';
    clearTimeout(suspension.timer);
    const hasClosed = (await record.guest?.closeIfIdle()) ?? true;
    this.cancelSuspension(record);
    return hasClosed;
  }

  cancelSuspension(record: GuestRecord): void {
    clearTimeout(record.suspension?.timer);
    record.suspension = undefined;
  }

  /** Leads the guest to the URL. Failures that count are reported to the ticket. */
  async navigate(record: GuestRecord, url: string, onFail?: () => void): Promise<void> {
    const { guest, input } = record;
    if (!input.navigateInBrowser && (!guest || guest.isClosed)) return;
    record.loadAttempt += 1;
    record.ready = false;
    const attempt = record.loadAttempt;
    if (input.navigateInBrowser) {
      if (input.navigateInBrowser(url)) return;
      onFail?.();
      input.invalidated();
      throw unavailable('Browser navigation is no longer current');
    }
    try {
      await guest!.load(url, { mayUseLoopback: input.mayUseLoopback });
    } catch (error) {
      if (errorCode(error) === 'ERR_ABORTED') return;
      const isCurrent = this.#isLive(record) && record.loadAttempt === attempt && !record.ready;
      if (!isCurrent) return;
      onFail?.();
      this.#notices.documentChanged(record, 'failed');
      input.invalidated();
    }
  }

  /** Sends a JSON-RPC message to the document that has the port. */
  post(ownerId: number, name: StandardWebGuestName, message: unknown): void {
    const record = this.#findNamed(ownerId, name);
    if (!record || !this.sdkDocument(name.handle, ownerId, true, true)) throw unavailable();
    record.port.post(message);
  }

  /** Calls the listener with the document's JSON-RPC messages. */
  listen(
    ownerId: number,
    name: StandardWebGuestName,
    listener: (message: unknown) => void,
  ): Dispose {
    const record = this.#findNamed(ownerId, name);
    if (!record || !this.#isLive(record)) throw unavailable();
    return record.port.listen((message) => {
      if (this.sdkDocument(name.handle, ownerId, true, true)) listener(message);
    });
  }

  /** Returns whether a page of the application may use a device of the user. The browser asks before it loads. */
  allowPermission(origin: string, permission: GuestPermission): boolean {
    return Array.from(this.records.values()).some((record) => {
      const { input } = record;
      const names = {
        camera: 'camera',
        microphone: 'microphone',
        geolocation: 'geolocation',
      } as const;
      const name = names[permission as keyof typeof names];
      const isGranted = name !== undefined && input.uiPermissions[name] !== undefined;
      if (!isGranted || !this.#isLive(record) || !input.admitted()) return false;
      return input.businessOrigin(origin) === origin;
    });
  }

  /** Returns a lease on the document that the guest shows now, or undefined if it is not one of the application. */
  capturePermissionDocument(record: GuestRecord): StandardWebDocumentLease | undefined {
    record.permissionDocument?.dispose();
    record.permissionDocument = undefined;
    const { guest, input, descriptor } = record;
    if (!guest || !record.ready || !this.#isLive(record)) return undefined;
    const origin = input.businessOrigin(guest.address);
    if (!origin) return undefined;
    let isDisposed = false;
    const isLive = (): boolean => record.ready && this.#isLive(record);
    const lease: StandardWebDocumentLease = {
      get isCurrent() {
        return (
          !isDisposed &&
          isLive() &&
          record.guest === guest &&
          record.descriptor.documentGeneration === descriptor.documentGeneration &&
          input.businessOrigin(guest.address) === origin
        );
      },
      dispose: () => void (isDisposed = true),
    };
    record.permissionDocument = lease;
    return lease;
  }

  /** Closes the guest and forgets the record. */
  async release(handle: string): Promise<void> {
    const record = this.records.get(handle);
    if (!record) return;
    record.releasing = true;
    this.cancelSuspension(record);
    // The page in the in-app browser goes on, and may have shown another document meanwhile.
    disconnectDocument(record, record.input.port !== undefined);
    record.permissionDocument?.dispose();
    if (record.ownsGuest) await record.guest?.close();
    this.records.delete(handle);
    record.session.release();
    this.#budget.reschedule();
  }

  #follow(record: GuestRecord, guest: Guest): void {
    record.guest = guest;
    record.terminated = false;
    const { input } = record;
    const whileShown =
      <Event>(handle: (event: Event) => void) =>
      (event: Event): void => {
        if (record.guest === guest && !record.releasing) handle(event);
      };
    const disposals = [
      guest.onNavigated(whileShown((url) => this.#onDocument(record, url))),
      guest.onNavigatedInPage(
        whileShown((url) => {
          record.descriptor = { ...record.descriptor, documentUrl: toPublicStandardWebUrl(url) };
          this.#notices.businessUrlChanged(record, url);
        }),
      ),
      guest.onLoaded(whileShown(() => this.#onLoaded(record))),
      guest.onTitle(
        whileShown((title) => {
          record.metadata = { icon: null, ...record.metadata, title };
          this.#notices.metadataChanged(record);
        }),
      ),
      guest.onFavicon(
        whileShown((icon) => {
          record.metadata = { title: guest.title, ...record.metadata, icon };
          this.#notices.metadataChanged(record);
        }),
      ),
      guest.onCrashed(
        whileShown(() => {
          record.terminated = true;
          record.terminationEpoch += 1;
          record.ready = false;
          disconnectDocument(record);
          this.#notices.documentChanged(record, 'gone');
        }),
      ),
    ];
    if (record.ownsGuest) {
      disposals.push(
        guest.onNavigate(({ url, isMainFrame }) => {
          const isAllowed = /^https:/i.test(url) || input.mayUseLoopback || !isMainFrame;
          return isAllowed ? 'allow' : 'block';
        }),
        guest.onNewWindow(
          whileShown(({ url, hasUserGesture }) => {
            if (hasUserGesture && /^https?:/i.test(url)) {
              this.#notices.send(record, { type: 'open-requested', url });
            }
          }),
        ),
      );
    }
    guest.onClosed(() => {
      disposeAll(disposals);
      if (record.guest !== guest) return;
      record.ready = false;
      disconnectDocument(record);
      this.#budget.reschedule();
    });
  }

  #onDocument(record: GuestRecord, url: string): void {
    if (url.startsWith('about:')) return;
    record.terminated = false;
    record.ready = false;
    record.metadata = undefined;
    // The new document may have asked for its port already.
    disconnectDocument(record, true);
    this.#renewDocument(record, toPublicStandardWebUrl(url));
    this.#notices.businessUrlChanged(record, url);
  }

  #onLoaded(record: GuestRecord): void {
    if (record.descriptor.documentGeneration === 0) return;
    record.ready = true;
    this.capturePermissionDocument(record);
    this.#notices.documentChanged(record, 'ready');
    this.#notices.metadataChanged(record);
    this.#budget.reschedule();
  }

  #renewDocument(record: GuestRecord, documentUrl: string): void {
    const { descriptor } = record;
    record.previousDescriptor = descriptor;
    record.closeRevision += 1;
    record.descriptor = {
      ...descriptor,
      documentGeneration: descriptor.documentGeneration + 1,
      deliveryNonce: randomUUID(),
      documentUrl,
    };
    this.#notices.documentChanged(record, 'committed');
  }

  #onPortRequested(record: GuestRecord): void {
    // The page has started its connection anew, so its host needs to do the same.
    if (record.delivered) {
      disconnectDocument(record, true);
      this.#renewDocument(record, record.descriptor.documentUrl);
    }
    connectDocument(record);
  }

  #findConnectionFault(
    record: GuestRecord | undefined,
    ownerId: number,
    name: StandardWebGuestName,
  ): string | undefined {
    if (!record) return 'missing';
    const { input, descriptor, guest } = record;
    if (input.owner.id !== ownerId) return 'owner';
    if (input.ticketId !== name.ticketId) return 'ticket';
    if (!this.#isLive(record)) return 'source_inactive';
    if (!input.admitted()) return 'not_admitted';
    const isSame =
      descriptor.generation === name.generation &&
      descriptor.documentGeneration === name.documentGeneration;
    if (!isSame) return 'generation';
    return record.terminated || !guest || guest.isClosed ? 'terminated' : undefined;
  }

  #find(handle: string, ownerId: number): GuestRecord | undefined {
    const record = this.records.get(handle);
    return record?.input.owner.id === ownerId ? record : undefined;
  }

  #findNamed(
    ownerId: number,
    { ticketId, handle, generation, documentGeneration }: StandardWebGuestName,
  ): GuestRecord | undefined {
    const record = this.#find(handle, ownerId);
    const isSame =
      record?.input.ticketId === ticketId &&
      record.descriptor.generation === generation &&
      record.descriptor.documentGeneration === documentGeneration;
    return isSame ? record : undefined;
  }

  #isLive(record: GuestRecord): boolean {
    const { input, descriptor, session, releasing } = record;
    if (releasing || this.records.get(descriptor.handle) !== record) return false;
    return !input.owner.isClosed && session.isCurrent && input.current();
  }

  #isProtected({ guest, ready, closePending }: GuestRecord): boolean {
    return closePending || !ready || guest?.isInUse === true;
  }

  #describeForBudget(record: GuestRecord): BudgetedGuest {
    const { descriptor, input, presented, createdAt, lastPresentedAt } = record;
    return {
      id: descriptor.handle,
      windowId: input.owner.id,
      presented,
      createdAt,
      lastPresentedAt,
      current: () => this.#isLive(record) || (record.releasing && !input.owner.isClosed),
      protected: () => this.#isProtected(record),
      pending: () => record.suspension !== undefined,
      requestSuspend: () => this.requestSuspend(record),
    };
  }
}

function unavailable(message = 'Standard Web guest is unavailable'): CodedError {
  return new CodedError('STANDARD_WEB_GUEST_UNAVAILABLE', { message });
}
