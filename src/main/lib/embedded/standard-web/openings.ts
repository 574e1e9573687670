import { randomUUID } from 'node:crypto';
import type { Guest } from '#platform/shell/guests/api.ts';
import type { Sender } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { StandardAppMatcher, type StandardWebMatch } from '#shared/standard-web/app-matcher.ts';
import type { StandardWebRegistration } from '#shared/standard-web/manifest.ts';
import {
  hasStandardWebNavigationCredential,
  toPublicStandardWebUrl,
} from '#shared/standard-web/navigation-credential.ts';
import type {
  StandardWebNotice,
  StandardWebOpening,
  StandardWebRequest,
  StandardWebSource,
} from '#shared/standard-web/opening.ts';
import type { AgentEventSink } from './agent-events.ts';
import type { StandardWebTambloNavigationService } from './business-navigation.ts';
import type { DocumentPort } from './document-port.ts';
import type { StandardWebGuestService } from './guest-service.ts';
import type { LinkRuleSnapshot } from './link-rules.ts';
import { classifyStandardWebOpeningFailure, httpDiagnostic } from './opening-failures.ts';
import { type NavigationEnvironment, normalizeNavigationEnvironment } from './target-url.ts';
import type { GuestRecord } from './types.ts';

type OpenRequest = Extract<StandardWebRequest, { kind: 'open' }>;

/** What a page is opened for, as long as it exists. */
export interface CapturedSource {
  readonly target: StandardWebSource;
  /** Throws once the source is gone or belongs to somebody else. */
  assertCurrent(): void;
  /** Follows the agent, if the source has one. */
  subscribeAgentEvents?(sink: AgentEventSink): Dispose;
}

/** The page that a ticket belongs to. */
export type TicketOwner = Pick<Sender, 'window' | 'page' | 'isCurrent'>;

/** Shows a ticket's page in a tab of the in-app browser. */
export interface BrowserContainer {
  readonly scopeId: string;
  readonly tabId: string;
  readonly port: DocumentPort;
  /** The tab's guest, as soon as the page shows it. */
  guest?: Guest;
  navigate(url: string, displayUrl: string): boolean;
  release(): void;
}

/** The page of the in-app browser that a ticket is lent to. */
export interface BrowserPage {
  readonly guest: Guest;
  readonly port: DocumentPort;
  readonly tabId: string;
  readonly subChatId?: string;
  isCurrent(): boolean;
  isPresented(): boolean;
}

export interface StandardWebTicket {
  descriptor: StandardWebOpening;
  readonly owner: TicketOwner;
  admitted: boolean;
  readonly source: CapturedSource;
  readonly registration: StandardWebRegistration;
  readonly environment: NavigationEnvironment;
  readonly controller: AbortController;
  /** Opens the page without signing the user in. */
  readonly ordinary: boolean;
  preparation?: Promise<StandardWebOpening>;
  navigation?: Promise<StandardWebOpening>;
  nativeUrl?: string;
  usesOneTimeNavigation: boolean;
  closing: boolean;
  /** Its guest can no longer show the page. */
  isInvalid: boolean;
  record?: GuestRecord;
  container?: BrowserContainer;
  browserPage?: BrowserPage;
  /** What is left to do before the ticket is gone. */
  cleanup: Dispose[];
  release?: Promise<void>;
}

interface Deps {
  guests: StandardWebGuestService;
  navigation: Pick<StandardWebTambloNavigationService, 'prepare'>;
  captureSource: (owner: Sender, source: StandardWebSource) => CapturedSource;
  readSnapshot: () => LinkRuleSnapshot | null;
  /** Returns the business applications of the rules in force. */
  listBusinessApps: () => readonly StandardWebRegistration[];
  localApps: { registrations: readonly StandardWebRegistration[]; origins: readonly string[] };
  isResourceNavigationEnabled: () => boolean;
  /** Set while pages open in the in-app browser. */
  openContainer?: (
    ticket: StandardWebTicket,
    toPublicUrl: (url: string) => string | undefined,
  ) => Promise<BrowserContainer | undefined>;
  notify: (windowId: number, notice: StandardWebNotice) => void;
  onReleased: (ticketId: string) => void;
  getLanguage: () => string;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

const uuidPattern = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/** Issues the tickets with which pages open business pages, and ends them when their reason is gone. */
export class StandardWebOpenings {
  readonly tickets = new Map<string, StandardWebTicket>();
  readonly #deps: Deps;
  #environment = '';
  #revision: string | number = '';
  #catalog: readonly StandardWebRegistration[] = [];
  #matcher = new StandardAppMatcher([], []);

  constructor(deps: Deps) {
    this.#deps = deps;
    this.applyLinkRules(deps.readSnapshot());
  }

  /** Adopts the published rules. Pages that they no longer allow close. */
  applyLinkRules(snapshot: LinkRuleSnapshot | null): void {
    const { listBusinessApps, localApps } = this.#deps;
    this.#environment = snapshot?.environment ?? '';
    this.#revision = snapshot?.revision ?? '';
    const areEnabled = snapshot?.enabled !== false;
    this.#catalog = [...listBusinessApps(), ...(areEnabled ? localApps.registrations : [])];
    const manifests = this.#catalog.map(({ manifest }) => manifest);
    const ids = manifests.map(({ appId }) => appId);
    this.#matcher = new StandardAppMatcher(manifests, ids, localApps.origins);
    for (const ticket of Array.from(this.tickets.values())) {
      if (this.isCurrent(ticket)) continue;
      this.release(ticket.descriptor.id).catch((error: unknown) => {
        this.#deps.log.warn('Failed to release a business page', { error });
      });
    }
  }

  matchUrl(url: string): StandardWebMatch {
    return this.#matcher.matchUrl(url);
  }

  get allowedOrigins(): readonly string[] {
    return this.#catalog.flatMap(({ manifest }) => manifest.allowedOrigins);
  }

  /** Issues a ticket. Returns null if no rule claims the address, and "external" if it opens outside. */
  async open(request: OpenRequest, owner: Sender): Promise<StandardWebOpening | 'external' | null> {
    const startedAt = performance.now();
    const match = this.#matcher.matchUrl(request.url);
    const registration = this.#findRegistration(match);
    if (match.type !== 'matched' || !registration) return null;
    if (match.open.type === 'external') return 'external';
    this.recordOpeningRequest(request, 'matched', startedAt);
    const shown = this.#findInBrowser(request, owner);
    if (shown) return this.describe(shown);
    const source = this.#deps.captureSource(owner, request.source);
    source.assertCurrent();
    const { resourceNavigation } = registration.manifest;
    const { resourceId } = match;
    const canMove = resourceNavigation && this.#deps.isResourceNavigationEnabled();
    const ticket = this.#createTicket(owner, source, registration, {
      url: request.url,
      ...(canMove && resourceId !== undefined && { resourceNavigation: { resourceId } }),
      environment: request.environment,
      ordinary: request.ordinary,
    });
    await this.#start(ticket, async () => {
      ticket.container = await this.#deps.openContainer?.(ticket, (url) =>
        this.#businessOrigin(ticket, url) ? toPublicStandardWebUrl(url) : undefined,
      );
    });
    this.recordOpeningRequest(request, 'opened', startedAt, 'ticket');
    return this.describe(ticket);
  }

  /** Lends a ticket to a page of the in-app browser, so that it can connect to the application. */
  async lend(
    page: BrowserPage,
    owner: TicketOwner,
    source: CapturedSource,
  ): Promise<StandardWebTicket> {
    const url = page.guest.address;
    const match = this.#matcher.matchUrl(url);
    const registration = this.#findRegistration(match);
    if (!registration) throw changed('Standard Web App target rule changed');
    const ticket = this.#createTicket(
      owner,
      source,
      registration,
      { url: toPublicStandardWebUrl(url) },
      page,
    );
    await this.#start(ticket);
    return ticket;
  }

  /** The page has taken the ticket. Returns false if it may not be used any more. */
  admit(ticketId: string, owner: TicketOwner): boolean {
    const ticket = this.#find(ticketId, owner);
    if (!ticket || !this.isCurrent(ticket)) return false;
    ticket.admitted = true;
    this.bindBrowserGuest(ticket);
    return true;
  }

  /** Connects the ticket with its page in the in-app browser, once both are there. */
  bindBrowserGuest({ admitted, record, owner, container, browserPage }: StandardWebTicket): void {
    const guest = container?.guest ?? browserPage?.guest;
    if (!admitted || !record || !guest || record.guest === guest) return;
    const { handle } = record.descriptor;
    this.#deps.guests.bindBrowser(handle, owner.window.id, guest, guest.partition);
  }

  /** Returns the ticket whose page a tab of the in-app browser shows. */
  findByContainer(tabId: string): StandardWebTicket | undefined {
    return Array.from(this.tickets.values()).find(({ container }) => container?.tabId === tabId);
  }

  /** Signs the user in to the page and leads the guest there. Concurrent requests lead it there once. */
  async navigate(ticketId: string, owner: TicketOwner): Promise<StandardWebOpening> {
    const ticket = this.#require(ticketId, owner);
    ticket.navigation ??= this.#navigate(ticket).finally(() => (ticket.navigation = undefined));
    return ticket.navigation;
  }

  async #navigate(ticket: StandardWebTicket): Promise<StandardWebOpening> {
    const opening = await this.prepare(ticket);
    const { record, nativeUrl } = ticket;
    if (opening.openingFailure || !record || ticket.browserPage) return opening;
    const { guests } = this.#deps;
    await guests.mount(record);
    this.assertCurrent(ticket);
    void guests.navigate(record, nativeUrl ?? opening.url).catch((error: unknown) => {
      const { id: ticketId } = opening;
      this.#deps.log.warn('Failed to show a business page', { ticketId, error });
    });
    // The ticket in the address works only once.
    if (ticket.usesOneTimeNavigation) {
      ticket.preparation = undefined;
      ticket.nativeUrl = undefined;
    }
    return this.describe(ticket);
  }

  /** Finds the address at which the page opens signed in. Concurrent callers share one search. */
  async prepare(ticket: StandardWebTicket): Promise<StandardWebOpening> {
    this.assertCurrent(ticket);
    if (!ticket.admitted) {
      throw invalid('Standard Web App ticket must be admitted before navigation');
    }
    ticket.preparation ??= this.#prepare(ticket);
    await ticket.preparation;
    this.assertCurrent(ticket);
    return this.describe(ticket);
  }

  describe({ descriptor, record, container, browserPage }: StandardWebTicket): StandardWebOpening {
    return {
      ...descriptor,
      ...(record && { guest: record.descriptor }),
      ...(container && {
        managedBrowserPage: { scopeId: container.scopeId, tabId: container.tabId },
      }),
      ...(browserPage && {
        browserPage: {
          tabId: browserPage.tabId,
          subChatId: browserPage.subChatId,
          presented: browserPage.isPresented(),
        },
      }),
    };
  }

  /** Returns the tickets that are lent to pages of the in-app browser in this window. */
  listBrowserPages(owner: TicketOwner): StandardWebOpening[] {
    return Array.from(this.tickets.values())
      .filter((ticket) => ticket.browserPage && ticket.owner.page === owner.page)
      .filter((ticket) => this.isCurrent(ticket))
      .map((ticket) => this.describe(ticket));
  }

  /** Brings back the guest of a ticket after a crash. */
  recover(ticketId: string, owner: TicketOwner, epoch?: number): StandardWebOpening {
    const ticket = this.#require(ticketId, owner);
    const { record } = ticket;
    if (!record) throw invalid();
    this.#deps.guests.recover(record.descriptor.handle, owner.window.id, epoch);
    return this.describe(ticket);
  }

  /** Allows the guest to move to another resource of its application. */
  authorizeResourceTarget(
    ticketId: string,
    owner: TicketOwner,
    { url, resourceId }: { url: string; resourceId: string },
  ): StandardWebMatch {
    const ticket = this.#find(ticketId, owner);
    if (!ticket?.admitted || !this.isCurrent(ticket)) {
      throw invalid('Standard Web App target is no longer authorized');
    }
    ticket.source.assertCurrent();
    const { appId } = ticket.descriptor;
    const match = this.#matcher.matchUrl(url);
    const manifests = [this.#findRegistration(match)?.manifest, ticket.registration.manifest];
    const isAllowed =
      match.type === 'matched' &&
      match.appId === appId &&
      match.resourceId === resourceId &&
      !hasStandardWebNavigationCredential(url) &&
      manifests.every((it) => it?.resourceNavigation?.currentResourceGuard === 'handler');
    if (!isAllowed) throw changed('Standard Web App target rule changed');
    return match;
  }

  /** Throws unless the agent may act on the document, and the ticket's guest still shows it. */
  assertAgentAuthority(ticket: StandardWebTicket, documentId = identifyDocument(ticket)): void {
    const { record } = ticket;
    this.#deps.log.info('Standard Web Agent authority check', { documentId });
    const snapshot = this.#deps.readSnapshot();
    const hasChanged =
      (snapshot?.revision ?? '') !== this.#revision ||
      (snapshot?.environment ?? '') !== this.#environment;
    if (hasChanged) this.applyLinkRules(snapshot);
    this.assertCurrent(ticket);
    const isShown =
      record?.permissionDocument?.isCurrent && identifyDocument(ticket) === documentId;
    if (!isShown) throw changed('Standard Web Agent document changed');
  }

  /** Ends the ticket and closes its guest. What fails is tried again by the next call. */
  async release(ticketId: string): Promise<void> {
    const ticket = this.tickets.get(ticketId);
    if (!ticket) return;
    ticket.release ??= this.#release(ticket).finally(() => (ticket.release = undefined));
    await ticket.release;
  }

  /** Ends a ticket of the page that asks for it. */
  async releaseOwned(ticketId: string, owner: TicketOwner): Promise<void> {
    if (this.#find(ticketId, owner)) await this.release(ticketId);
  }

  isCurrent(ticket: StandardWebTicket): boolean {
    const { descriptor, owner, closing, isInvalid, source, browserPage, registration } = ticket;
    if (closing || isInvalid || this.tickets.get(descriptor.id) !== ticket) return false;
    if (owner.window.isClosed || !owner.isCurrent || browserPage?.isCurrent() === false) {
      return false;
    }
    const match = this.#matcher.matchUrl(descriptor.url);
    if (match.type !== 'matched' || match.appId !== registration.manifest.appId) return false;
    try {
      source.assertCurrent();
      return true;
    } catch {
      return false;
    }
  }

  assertCurrent(ticket: StandardWebTicket): void {
    if (!this.isCurrent(ticket)) throw invalid();
  }

  /** Traces one step of an opening, if the page has named it properly. */
  recordOpeningRequest(
    request: Pick<OpenRequest, 'openingTrace'>,
    phase: string,
    startedAt: number,
    result?: string,
  ): void {
    const { operationId, requestId } = isRecord(request.openingTrace) ? request.openingTrace : {};
    const isNamed =
      typeof operationId === 'string' &&
      uuidPattern.test(operationId) &&
      Number.isSafeInteger(requestId) &&
      Number(requestId) >= 0;
    if (!isNamed) return;
    this.#deps.log.info('Standard Web opening request', {
      operationId,
      requestId,
      phase,
      elapsedMs: Math.round(performance.now() - startedAt),
      producerEpochMs: Math.round(Date.now()),
      ...(result !== undefined && { result }),
    });
  }

  /** Returns the ticket of a tab in the in-app browser that shows the address already. */
  #findInBrowser({ url, source }: OpenRequest, owner: TicketOwner): StandardWebTicket | undefined {
    return Array.from(this.tickets.values()).find(
      (ticket) =>
        ticket.container &&
        ticket.owner.page === owner.page &&
        ticket.descriptor.url === url &&
        sameStandardWebSource(ticket.source.target, source) &&
        this.isCurrent(ticket),
    );
  }

  #createTicket(
    owner: TicketOwner,
    source: CapturedSource,
    registration: StandardWebRegistration,
    {
      environment,
      ordinary = false,
      ...target
    }: Pick<StandardWebOpening, 'url' | 'resourceNavigation'> &
      Pick<OpenRequest, 'environment' | 'ordinary'>,
    browserPage?: BrowserPage,
  ): StandardWebTicket {
    const { getLanguage, onReleased } = this.#deps;
    const id = randomUUID();
    const ticket: StandardWebTicket = {
      descriptor: { id, appId: registration.manifest.appId, ...target },
      owner,
      admitted: false,
      source,
      registration,
      environment: normalizeNavigationEnvironment(environment, getLanguage()),
      controller: new AbortController(),
      ordinary,
      usesOneTimeNavigation: false,
      closing: false,
      isInvalid: false,
      browserPage,
      cleanup: [],
    };
    const end = (): void => void this.release(id).catch(() => {});
    const stopListening = [owner.window.onClosed(end)];
    // A page of the in-app browser stays open while its window loads anew.
    if (!browserPage) stopListening.push(owner.page.onUnloaded(end));
    ticket.cleanup = [
      () => onReleased(id),
      () => ticket.container?.release(),
      () => this.#announceRelease(ticket),
      ...stopListening,
    ];
    this.tickets.set(id, ticket);
    return ticket;
  }

  /** Gives the ticket its guest. If it ends meanwhile, nothing of it stays open or signed in. */
  async #start(ticket: StandardWebTicket, openContainer = async (): Promise<void> => {}) {
    const { id } = ticket.descriptor;
    try {
      await openContainer();
      this.assertCurrent(ticket);
      await this.#createGuestRecord(ticket);
      this.assertCurrent(ticket);
    } catch (error) {
      const wasClosing = ticket.closing;
      await this.release(id).catch(() => {});
      if (wasClosing) await this.#releaseLate(ticket);
      throw error;
    }
  }

  /** Releases what a ticket got only after its own release. */
  async #releaseLate({ container, record }: StandardWebTicket): Promise<void> {
    container?.release();
    if (record) await this.#deps.guests.release(record.descriptor.handle);
  }

  async #createGuestRecord(ticket: StandardWebTicket): Promise<void> {
    const { descriptor, owner, registration, container, browserPage } = ticket;
    const { guests, localApps } = this.#deps;
    const { allowedOrigins, ui } = registration.manifest;
    ticket.record = await guests.create({
      ticketId: descriptor.id,
      owner: owner.window,
      admitted: () => ticket.admitted,
      current: () => this.isCurrent(ticket),
      setup: () => ({ url: descriptor.url, bridge: false }),
      ...((container || browserPage) && {
        navigateInBrowser: (url: string) => container?.navigate(url, descriptor.url) ?? false,
      }),
      businessOrigin: (url) => this.#businessOrigin(ticket, url),
      invalidated: () => void (ticket.isInvalid = true),
      uiPermissions: ui?.permissions ?? {},
      origins: allowedOrigins,
      port: container?.port ?? browserPage?.port,
      mayUseLoopback: allowedOrigins.some((origin) => localApps.origins.includes(origin)),
    });
  }

  async #prepare(ticket: StandardWebTicket): Promise<StandardWebOpening> {
    const { descriptor, environment, registration, ordinary, controller } = ticket;
    const { url } = descriptor;
    try {
      const prepared = await this.#deps.navigation.prepare({
        url,
        manifest: registration.manifest,
        environment,
        ordinary,
        matchBusinessUrl: (candidate) => ({
          appId: this.#findAppOfOrigin(registration, candidate),
        }),
        assertCurrent: () => this.assertCurrent(ticket),
        signal: controller.signal,
      });
      this.assertCurrent(ticket);
      ticket.nativeUrl = prepared.url;
      ticket.usesOneTimeNavigation = prepared.usesSignOn;
      const { openingFailure: _failure, openingDiagnostic: _diagnostic, ...target } = descriptor;
      ticket.descriptor = { ...target, navigationUrl: url };
    } catch (error) {
      ticket.preparation = undefined;
      this.assertCurrent(ticket);
      const openingFailure = classifyStandardWebOpeningFailure(error);
      if (!openingFailure) throw error;
      const openingDiagnostic = httpDiagnostic(error);
      const { id: ticketId } = descriptor;
      this.#deps.log.warn('Failed to sign the user in to a business page', {
        ticketId,
        openingFailure,
        ...openingDiagnostic,
      });
      ticket.descriptor = { ...descriptor, openingFailure, openingDiagnostic };
    }
    return ticket.descriptor;
  }

  async #release(ticket: StandardWebTicket): Promise<void> {
    ticket.closing = true;
    ticket.controller.abort();
    ticket.cleanup = ticket.cleanup.filter((step) => {
      try {
        step();
        return false;
      } catch (error) {
        this.#deps.log.warn('Failed to clean up a business page', { error });
        return true;
      }
    });
    const { record, descriptor } = ticket;
    if (record) await this.#deps.guests.release(record.descriptor.handle);
    if (ticket.cleanup.length > 0) {
      const message = 'Standard Web App cleanup is incomplete';
      throw new CodedError('STANDARD_WEB_CLEANUP_INCOMPLETE', { message });
    }
    this.tickets.delete(descriptor.id);
  }

  #announceRelease({ descriptor, owner, record }: StandardWebTicket): void {
    if (owner.window.isClosed || !owner.isCurrent) return;
    const {
      handle = '',
      generation = 0,
      documentGeneration = 0,
      deliveryNonce = '',
    } = record?.descriptor ?? {};
    this.#deps.notify(owner.window.id, {
      type: 'ticket-released',
      ticketId: descriptor.id,
      guestHandle: handle,
      guestGeneration: generation,
      documentGeneration,
      deliveryNonce,
    });
  }

  #businessOrigin({ registration }: StandardWebTicket, url: string): string | undefined {
    return this.#findAppOfOrigin(registration, url) ? new URL(url).origin : undefined;
  }

  #findAppOfOrigin({ manifest }: StandardWebRegistration, url: string): string | undefined {
    return this.#matcher.matchesAppOrigin(manifest.appId, url) ? manifest.appId : undefined;
  }

  #findRegistration(match: StandardWebMatch): StandardWebRegistration | undefined {
    if (match.type !== 'matched') return undefined;
    return this.#catalog.find(({ manifest }) => manifest.appId === match.appId);
  }

  #find(ticketId: string, owner: TicketOwner): StandardWebTicket | undefined {
    const ticket = this.tickets.get(ticketId);
    return ticket?.owner.page === owner.page ? ticket : undefined;
  }

  #require(ticketId: string, owner: TicketOwner): StandardWebTicket {
    const ticket = this.#find(ticketId, owner);
    if (!ticket) throw invalid();
    this.assertCurrent(ticket);
    return ticket;
  }
}

/** Names the document that the ticket's guest shows now. */
export function identifyDocument({ record }: StandardWebTicket): string {
  return `${record?.descriptor.handle}:${record?.descriptor.documentGeneration}`;
}

/** Returns whether both name the same conversation or task. */
function sameStandardWebSource(a: StandardWebSource, b: StandardWebSource): boolean {
  if ('chatId' in a) {
    return 'chatId' in b && a.chatId === b.chatId && a.subChatId === b.subChatId;
  }
  if (!('cloudSource' in b)) return false;
  return identifySource(a.cloudSource) === identifySource(b.cloudSource);
}

type CloudSource = Extract<StandardWebSource, { cloudSource: unknown }>['cloudSource'];

function identifySource(source: CloudSource): string {
  const { kind, scope } = source;
  const ids = 'draftId' in source ? [source.draftId] : [source.taskId];
  if ('deviceId' in source) ids.push(source.deviceId);
  return JSON.stringify([kind, scope.runtimeId, scope.generation, ...ids]);
}

function invalid(message = 'Standard Web App ticket is no longer valid'): CodedError {
  return new CodedError('STANDARD_WEB_TICKET_INVALID', { message });
}

function changed(message: string): CodedError {
  return new CodedError('STANDARD_WEB_TARGET_CHANGED', { message });
}
