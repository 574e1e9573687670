import type { CloseDecision } from '#renderer/platform/app-views/document-host.ts';
import type { DocumentOwners } from '#renderer/platform/app-views/document-owners.ts';
import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type {
  StandardWebDocumentMetadata,
  StandardWebGuest,
  StandardWebNotice,
  StandardWebOpening,
  StandardWebOpeningFailure,
  StandardWebSource,
  StandardWebToolCall,
} from '#shared/standard-web/opening.ts';
import { type rateLimitStandardWebDiagnostic, WAITING_MESSAGE } from './diagnostics.ts';
import { type DocumentPhase, GuestDocument } from './guest-document.ts';

/** What the tab of a business page shows. */
export type BusinessPageView =
  | { readonly state: 'opening' | 'suspended' | 'failed' | 'closed' }
  /** No rule covers the address any more. */
  | { readonly state: 'unclaimed' }
  /** The user could not be signed in. */
  | { readonly state: 'refused'; readonly failure: StandardWebOpeningFailure }
  | { readonly state: 'open'; readonly slot: string };

export interface StandardWebAppHostOptions {
  readonly procedures: RpcApi['standardWeb'];
  readonly url: string;
  readonly source: StandardWebSource;
  /** Names the message box into which the page may write. */
  readonly conversation: { readonly chatId: string; readonly subChatId: string };
  /** A ticket that was issued for this page already. One of a page in the in-app browser is lent. */
  readonly ticket?: StandardWebOpening;
  readonly environment: HostContext;
  readonly owners: Omit<DocumentOwners, 'isCurrent'>;
  readonly observeAgent: ConstructorParameters<typeof GuestDocument>[0]['observeAgent'];
  /** Returns whether the identity that opened the page is still signed in. */
  readonly isCurrent: () => boolean;
  readonly onMetadata: (metadata: StandardWebDocumentMetadata) => void;
  readonly onUrl: (url: string) => void;
  readonly openLink: (url: string) => void;
  /** Asks the user whether the page may close although work could be lost. */
  readonly confirmClose: () => Promise<boolean>;
  /** The page has gone by itself. */
  readonly onEnded: () => void;
  readonly track: (action: string, appId: string) => void;
  readonly diagnose: ReturnType<typeof rateLimitStandardWebDiagnostic>;
}

const waitingMs = 30_000;

/** Shows one business page. It outlives the tab's component, so that the page stays as it is. */
export class StandardWebAppHost {
  readonly #options: StandardWebAppHostOptions;
  readonly #changes = new Emitter();
  readonly onChanged = this.#changes.on;
  #view: BusinessPageView = { state: 'opening' };
  #url: string;
  #environment: HostContext;
  #ticket: StandardWebOpening | undefined;
  #document: GuestDocument | undefined;
  /** Each attempt to open the page makes the earlier ones void. */
  #attempt = 0;
  #opensOrdinary = false;
  #isPresented = false;
  #isLoaded = false;
  #isRecovering = false;
  #isActing = false;
  #presentationSequence = 0;
  #suspendRequest: Extract<StandardWebNotice, { type: 'suspend-request' }> | undefined;
  #isSuspending = false;
  #waiting: ReturnType<typeof setTimeout> | undefined;
  #phaseStartedAt = 0;

  constructor(options: StandardWebAppHostOptions) {
    this.#options = options;
    this.#url = options.url;
    this.#environment = options.environment;
  }

  readonly getView = (): BusinessPageView => this.#view;

  get ticket(): StandardWebOpening | undefined {
    return this.#ticket;
  }

  get isBorrowed(): boolean {
    return this.#ticket?.browserPage !== undefined;
  }

  /** The slot in which a `GuestView` shows the page, here or in the in-app browser. */
  get slot(): string | undefined {
    const { browserPage, managedBrowserPage, guest } = this.#ticket ?? {};
    return (browserPage ?? managedBrowserPage)?.tabId ?? guest?.handle;
  }

  /** Opens the page, also again after it was closed or has failed. */
  async open(): Promise<void> {
    this.#attempt += 1;
    const attempt = this.#attempt;
    const isLatest = (): boolean => attempt === this.#attempt && this.#options.isCurrent();
    this.#show({ state: 'opening' });
    try {
      const before = this.#ticket;
      this.#ticket = undefined;
      if (before) {
        await this.#disconnect(false);
        await this.#releaseTicket(before);
      }
      const given = attempt === 1 ? this.#options.ticket : undefined;
      const ticket = given ?? (await this.#requestTicket());
      if (!isLatest()) {
        if (ticket && ticket !== 'external') await this.#releaseTicket(ticket);
        return;
      }
      if (ticket === 'external') this.#end();
      else if (ticket) await this.#use(ticket, isLatest);
      else this.#show({ state: 'unclaimed' });
    } catch (error) {
      if (isLatest()) this.#fail('Failed to open a business page', error, 'open');
    }
  }

  async #requestTicket(): Promise<StandardWebOpening | 'external' | null> {
    const { source } = this.#options;
    const { theme, locale, timeZone } = this.#environment;
    const answer = await this.#request({
      kind: 'open',
      url: this.#url,
      source,
      environment: { theme, locale, timeZone },
      ordinary: this.#opensOrdinary,
      openingTrace: { operationId: crypto.randomUUID(), requestId: this.#attempt },
    });
    return answer as StandardWebOpening | 'external' | null;
  }

  async #use(ticket: StandardWebOpening, isLatest: () => boolean): Promise<void> {
    this.#ticket = ticket;
    const ticketId = ticket.id;
    if ((await this.#request({ kind: 'admit', ticketId })) !== true) {
      throw new Error('Standard Web App ticket was not admitted');
    }
    if (!isLatest()) return;
    if (this.isBorrowed) {
      // The in-app browser shows the page, which is there already.
      // A notice about the document may have arrived before the answer.
      if (ticket.guest && !this.#document) this.#connect(ticket.guest);
      return;
    }
    this.#adopt((await this.#request({ kind: 'navigate', ticketId })) as StandardWebOpening);
    if (!isLatest()) return;
    const { openingFailure, guest } = this.#ticket;
    if (openingFailure) this.#show({ state: 'refused', failure: openingFailure });
    else if (guest) this.#show({ state: 'open', slot: guest.handle });
    this.#present();
  }

  /** Takes over a newer description of the ticket. Its guest may already be known better from a notice. */
  #adopt(ticket: StandardWebOpening): void {
    const held = this.#ticket?.id === ticket.id ? this.#ticket.guest : undefined;
    const isNewer =
      held && ticket.guest && held.documentGeneration > ticket.guest.documentGeneration;
    this.#ticket = isNewer ? { ...ticket, guest: held } : ticket;
  }

  /** Takes a notice of the main process about this page. */
  receive(notice: StandardWebNotice): void {
    const ticket = this.#ticket;
    if (!ticket || notice.ticketId !== ticket.id) return;
    switch (notice.type) {
      case 'document-changed':
        this.#ticket = { ...ticket, guest: notice.guest };
        this.#followDocument(notice);
        break;
      case 'business-url-changed':
        this.#url = notice.url;
        this.#options.onUrl(notice.url);
        break;
      case 'metadata-changed':
        this.#options.onMetadata(notice.metadata);
        break;
      case 'open-requested':
        this.#options.openLink(notice.url);
        break;
      case 'suspend-request':
        this.#suspendRequest = notice;
        // A page that the user sees stays, and the main process tries another one.
        if (!this.#isPresented) this.release('suspend').catch(() => undefined);
        break;
      case 'ticket-released':
        this.#ticket = undefined;
        void this.#disconnect(false);
        if (!this.#isSuspending) this.#end();
        break;
      case 'browser-pages-changed':
      // `BusinessPages` handles it.
    }
  }

  #followDocument({
    phase,
    guest,
  }: Extract<StandardWebNotice, { type: 'document-changed' }>): void {
    switch (phase) {
      case 'committed':
        this.#isLoaded = false;
        this.#connect(guest);
        break;
      case 'ready':
        this.#isLoaded = true;
        this.#present();
        break;
      case 'gone':
        void this.#disconnect(false);
        break;
      case 'failed':
        this.#fail('A business page could not be loaded', undefined, 'guest_load');
    }
  }

  #connect(guest: StandardWebGuest): void {
    void this.#disconnect(false);
    const { procedures, owners, observeAgent, conversation, diagnose } = this.#options;
    const { id: ticketId, appId } = this.#ticket!;
    if (!URL.canParse(guest.documentUrl)) return;
    const startedAt = performance.now();
    this.#document = new GuestDocument({
      procedures,
      ticketId,
      appId,
      guest,
      conversation,
      hostContext: this.#environment,
      owners,
      observeAgent,
      onPhase: (phase) => this.#onPhase(phase, startedAt, guest),
      report: (error) => {
        const describe = () => ({ appId, error: errorMessage(error) });
        diagnose('warn', 'Standard Web connection failed', describe, 'sdk');
      },
    });
  }

  #onPhase(phase: DocumentPhase, startedAt: number, guest: StandardWebGuest): void {
    const { diagnose, track } = this.#options;
    const { appId = '' } = this.#ticket ?? {};
    const attempt = this.#attempt;
    clearTimeout(this.#waiting);
    this.#phaseStartedAt = performance.now();
    const describe = () => ({
      connectionId: guest.deliveryNonce,
      controlEpoch: guest.documentGeneration,
      attempt,
      appId,
      phase,
      elapsedScope: 'sdk_request',
      elapsedMs: Math.round(performance.now() - startedAt),
    });
    if (phase === 'ready') {
      diagnose('info', 'Standard Web SDK connection ready', describe);
      track('standard_web_ready', appId);
      return;
    }
    const message =
      phase === 'sdk_initialize'
        ? 'Standard Web business port delivered'
        : 'Standard Web SDK connection phase';
    diagnose('info', message, describe);
    this.#waiting = setTimeout(() => {
      const phaseElapsedMs = Math.round(performance.now() - this.#phaseStartedAt);
      diagnose('warn', WAITING_MESSAGE, () => ({ ...describe(), phaseElapsedMs }), phase);
    }, waitingMs);
  }

  async #disconnect(teardown: boolean): Promise<void> {
    clearTimeout(this.#waiting);
    const document = this.#document;
    this.#document = undefined;
    await document?.close(teardown);
  }

  /** Tells whether the user sees the page. */
  setPresented(isPresented: boolean): void {
    if (isPresented === this.#isPresented) return;
    this.#isPresented = isPresented;
    if (isPresented) {
      this.#suspendRequest = undefined;
      if (this.#view.state === 'suspended') void this.open();
    }
    this.#present();
  }

  #present(): void {
    const guest = this.#guestName();
    if (!guest || this.isBorrowed || this.#isSuspending || !this.#options.isCurrent()) return;
    this.#presentationSequence += 1;
    const presented = this.#isPresented;
    this.#request({
      kind: 'present-guest',
      ...guest,
      presented,
      loaded: this.#isLoaded,
      sideCloseEligible: presented,
      presentationSequence: this.#presentationSequence,
    }).catch((error: unknown) =>
      this.#log('Standard Web App presentation update failed', error, 'presentation'),
    );
  }

  setEnvironment(environment: HostContext): void {
    this.#environment = environment;
    this.#document?.updateHostContext(environment);
  }

  /** Loads a page anew whose process has ended. */
  async recover(): Promise<void> {
    const ticket = this.#ticket;
    if (!ticket?.guest || this.#isRecovering || this.#isSuspending) return;
    this.#isRecovering = true;
    const attempt = this.#attempt;
    const documentId = ticket.guest.deliveryNonce;
    try {
      const answer = await this.#request({ kind: 'recover', ticketId: ticket.id, documentId });
      if (!isRecord(answer) || !answer.guest) {
        throw new Error('Standard Web App guest recovery failed');
      }
      if (attempt === this.#attempt) this.#adopt(answer as unknown as StandardWebOpening);
    } catch (error) {
      if (attempt === this.#attempt) {
        this.#fail('Failed to recover a business page', error, 'guest_load');
      }
    } finally {
      this.#isRecovering = false;
    }
  }

  /** Opens the page again after a failure: signed in once more, or without that. */
  async act(action: 'open_directly' | 'retry'): Promise<void> {
    const { track, diagnose } = this.#options;
    if (this.#isActing) return;
    this.#isActing = true;
    const { appId = '', openingFailure: failure } = this.#ticket ?? {};
    diagnose('info', 'Standard Web opening action', () => ({ action, appId, failure }));
    const isOrdinary = action === 'open_directly';
    track(isOrdinary ? 'standard_web_continue_ordinary' : 'standard_web_retry', appId);
    this.#opensOrdinary = isOrdinary;
    try {
      await this.open();
    } finally {
      this.#isActing = false;
    }
  }

  /** Asks the connected page whether it may close. */
  prepareCloseDecision(): Promise<CloseDecision> {
    return this.#document?.prepareCloseDecision() ?? Promise.resolve('allowed');
  }

  /** Closes the page for the user. Returns false if it has to stay, because of unsaved work for example. */
  async close(): Promise<boolean> {
    const ticket = this.#ticket;
    const guest = this.#guestName();
    const document = this.#document;
    const host = document?.host;
    if (!ticket || !guest || this.#view.state !== 'open') {
      await this.release('close');
      return true;
    }
    const revision = await this.#request({ kind: 'capture-guest-close', ...guest });
    if (revision !== null && typeof revision !== 'number') {
      throw new Error('Standard Web guest close challenge failed');
    }
    const decision = await this.prepareCloseDecision();
    if (decision === 'cancelled') return false;
    const isSame =
      this.#options.isCurrent() && this.#ticket?.id === ticket.id && this.#document === document;
    if (!isSame || document?.host !== host) {
      throw new Error('Standard Web document changed during close');
    }
    const closeGuest = (confirmed: boolean): Promise<unknown> =>
      this.#request({ kind: 'close-guest', ...guest, revision, confirmed });
    const isConfirmed = decision === 'confirmed';
    // A page without the SDK objects by itself, for example while it plays something.
    const hasClosed =
      (await closeGuest(isConfirmed)) ||
      (!isConfirmed && (await this.#options.confirmClose()) && (await closeGuest(true)));
    if (!hasClosed) return false;
    await this.release('close');
    return true;
  }

  /** Returns whether the page can be shown again for the same address. */
  async checkReuse(): Promise<boolean> {
    const ticket = this.#ticket;
    const isReusable = (): boolean =>
      this.#view.state === 'open' &&
      this.#options.isCurrent() &&
      !this.#isRecovering &&
      this.#ticket?.id === ticket?.id;
    if (!ticket || !isReusable()) return false;
    try {
      const isAdmitted = await this.#request({ kind: 'admit', ticketId: ticket.id });
      return isAdmitted === true && isReusable();
    } catch {
      return false;
    }
  }

  /** Lets the page itself show another resource of its application. Returns false if it cannot. */
  async moveTo(url: string, resourceId: string): Promise<boolean> {
    const ticket = this.#ticket;
    const host = this.#document?.host;
    if (!ticket?.resourceNavigation || !host) return false;
    try {
      await this.#request({ kind: 'authorize-resource', ticketId: ticket.id, url, resourceId });
    } catch {
      return false;
    }
    return host.isLocallyCurrent() && host.navigate({ url, resourceId });
  }

  async callTool(call: StandardWebToolCall): Promise<boolean> {
    const { guest } = this.#document ?? {};
    const isOwn = guest?.handle === call.handle && call.ticketId === this.#ticket?.id;
    if (!isOwn || guest.documentGeneration !== call.documentGeneration) return false;
    await this.#document!.callTool(call);
    return true;
  }

  /** Gives the page back. A suspended page opens again when the user comes back to it. */
  async release(reason: 'close' | 'suspend'): Promise<void> {
    if (reason === 'close') {
      this.#attempt += 1;
      const ticket = this.#ticket;
      this.#ticket = undefined;
      // The main process has closed the pages of an identity that has gone.
      await this.#disconnect(this.#options.isCurrent());
      this.#show({ state: 'closed' });
      if (ticket && !ticket.browserPage) await this.#releaseTicket(ticket);
      return;
    }
    const guest = this.#guestName();
    const request = this.#suspendRequest;
    try {
      if (!request || !guest || this.#isPresented) {
        throw new Error('Standard Web App suspension is no longer current');
      }
      // The main process knows only of work that the browser itself protects.
      if ((await this.#document?.host?.canSuspend()) === false || this.#isPresented) {
        throw new Error('Standard Web App is still in use');
      }
      this.#isSuspending = true;
      const { teardownId } = request;
      if ((await this.#request({ kind: 'suspend-guest', ...guest, teardownId })) !== true) {
        throw new Error('Standard Web App suspension was rejected');
      }
      await this.#disconnect(false);
      this.#show({ state: 'suspended' });
    } catch (error) {
      this.#log('Standard Web App suspension failed', error, 'release');
      throw error;
    } finally {
      this.#isSuspending = false;
      this.#suspendRequest = undefined;
      // The user may have come back meanwhile.
      if (this.#isPresented && this.#view.state === 'suspended') void this.open();
    }
  }

  async #releaseTicket({ id: ticketId }: StandardWebOpening): Promise<void> {
    if (!this.#options.isCurrent()) return;
    try {
      await this.#request({ kind: 'release', ticketId });
    } catch (error) {
      this.#log('Failed to release a business page', error, 'release');
    }
  }

  #guestName() {
    const { id: ticketId, guest } = this.#ticket ?? {};
    if (!ticketId || !guest) return undefined;
    const { handle, generation, documentGeneration } = guest;
    return { ticketId, handle, generation, documentGeneration };
  }

  #request(
    request: Parameters<StandardWebAppHostOptions['procedures']['request']['mutate']>[0],
  ): Promise<unknown> {
    return this.#options.procedures.request.mutate(request);
  }

  #end(): void {
    this.#show({ state: 'closed' });
    this.#options.onEnded();
  }

  #fail(message: string, error: unknown, phase: string): void {
    this.#log(message, error, phase);
    this.#show({ state: 'failed' });
  }

  #log(message: string, error: unknown, phase: string): void {
    const describe = () => ({
      appId: this.#ticket?.appId,
      ...(error !== undefined && { error: errorMessage(error) }),
    });
    this.#options.diagnose('warn', message, describe, phase);
  }

  #show(view: BusinessPageView): void {
    this.#view = view;
    this.#changes.emit();
  }
}
