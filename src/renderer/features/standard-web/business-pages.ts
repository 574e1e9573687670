import type { useStore } from 'jotai';
import type { AgentEventObserver } from '#renderer/platform/embedded-apps/agent-events/bind-agent-event-source.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import type { HostContext } from '#renderer/platform/embedded-apps/host-context/host-context.ts';
import type { PageIdentityScope } from '#renderer/platform/identity/page-identity-scope.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { openLink } from '#renderer/platform/workbench/open-link.ts';
import type { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTab } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type {
  StandardWebAgentEvent,
  StandardWebNotice,
  StandardWebOpening,
  StandardWebSource,
} from '#shared/standard-web/opening.ts';
import { OFFICE_APPS_EVENTS } from '#shared/tracking-events/markets.ts';
import { businessPageTab, placeOfPage, urlOf } from './business-page-tabs.ts';
import { rateLimitStandardWebDiagnostic } from './diagnostics.ts';
import { StandardWebObservationRegistry } from './observation-registry.ts';
import { confirmClose, createPageOwners, noKeys } from './page-owners.ts';
import { StandardWebAppHost } from './standard-web-app-host.ts';

type Panel = ReturnType<typeof useTaskPanel>;

/** The conversation beside which a page stands. */
export interface PagePlace {
  readonly chatId: string;
  readonly subChatId: string;
  /** Set for a task in the background, whose own id stands for its conversation. */
  readonly cloudScope?: CloudScope;
  readonly panel: Panel;
}

export interface BusinessPagesOptions {
  readonly session: PageSession;
  readonly identity: Pick<PageIdentityScope, 'onChanged'>;
  readonly store: ReturnType<typeof useStore>;
}

const diagnose = rateLimitStandardWebDiagnostic(createPageLogger('StandardWeb'));
const report = (error: unknown): void =>
  diagnose('warn', 'Business page failed', () => ({ error: String(error) }));

/** The business pages of one window, for one identity. */
export class BusinessPages {
  readonly #options: BusinessPagesOptions;
  readonly #hosts = new Map<string, StandardWebAppHost>();
  /** The hosts of pages that the in-app browser shows, by their tickets. */
  readonly #browserHosts = new Map<string, StandardWebAppHost>();
  readonly #openings = new SingleFlight<string, boolean>();
  readonly #closings = new SingleFlight<string, boolean>();
  readonly #stop: Dispose;
  readonly #changes = new Emitter();
  /** Fires when a tab has got its page. */
  readonly onChanged = this.#changes.on;
  readonly #browserPages = new Emitter();
  /** Fires when other pages of the in-app browser want a connection. */
  readonly onBrowserPagesChanged = this.#browserPages.on;
  readonly #observations: StandardWebObservationRegistry<StandardWebAgentEvent>;
  #environment: HostContext = {};

  constructor(options: BusinessPagesOptions) {
    this.#options = options;
    const { standardWeb } = options.session.rpc;
    const subscriptions = [
      standardWeb.notices.subscribe(undefined, {
        onData: (notice) => this.#receive(notice),
        onError: report,
      }),
      standardWeb.toolCalls.subscribe(undefined, {
        onData: (call) => void this.#callTool(call).catch(report),
        onError: report,
      }),
      standardWeb.closeQuestions.subscribe(undefined, {
        onData: ({ callId, ticketId }) => void this.#answerClose(callId, ticketId).catch(report),
        onError: report,
      }),
    ];
    this.#observations = new StandardWebObservationRegistry((receive, fail) => {
      const handlers = { onData: receive, onError: fail };
      const subscription = standardWeb.agentEvents.subscribe(undefined, handlers);
      return () => subscription.unsubscribe();
    });
    const stopFollowing = options.identity.onChanged(() => {
      if (!options.session.isCurrent()) this.#dispose();
    });
    this.#stop = () => {
      stopFollowing();
      for (const subscription of subscriptions) subscription.unsubscribe();
    };
  }

  get(place: string): StandardWebAppHost | undefined {
    return this.#hosts.get(place);
  }

  setEnvironment(environment: HostContext): void {
    this.#environment = environment;
    for (const host of this.#all()) host.setEnvironment(environment);
  }

  /** Opens the page of a tab if it is not there yet. */
  show(tab: PanelTab, at: PagePlace, ticket?: StandardWebOpening): void {
    const place = placeOfPage(tab, at.chatId);
    if (this.#hosts.has(place)) return;
    const host = this.#create(at, tab, ticket);
    this.#hosts.set(place, host);
    void host.open();
    this.#changes.emit();
  }

  /** Closes the page of a tab. Returns false if the user wants to keep it because of unsaved work. */
  close(place: string): Promise<boolean> {
    return this.#closings.run(place, async () => {
      const host = this.#hosts.get(place);
      if (!host) return true;
      if (!(await host.close())) return false;
      this.#hosts.delete(place);
      return true;
    });
  }

  /** Opens a link beside the conversation if it leads to a business page. Returns whether it does. */
  openLink(url: string, at: PagePlace): Promise<boolean> {
    // Users click twice.
    return this.#openings.run(`${at.chatId} ${url}`, () => this.#openLink(url, at));
  }

  async #openLink(url: string, at: PagePlace): Promise<boolean> {
    const { subChatId, panel } = at;
    const open = await this.#findOpen(url, at);
    if (open) {
      panel.open(open);
      return true;
    }
    const { standardWeb } = this.#options.session.rpc;
    const { theme, locale, timeZone } = this.#environment;
    const answer = await standardWeb.request.mutate({
      kind: 'open',
      url,
      source: sourceOf(at),
      environment: { theme, locale, timeZone },
    });
    if (answer === null) return false;
    if (answer === 'external') return true;
    const ticket = answer as StandardWebOpening;
    const moved = await this.#moveOpen(ticket, at);
    if (moved) {
      await standardWeb.request.mutate({ kind: 'release', ticketId: ticket.id });
      panel.open(moved);
      return true;
    }
    const { managedBrowserPage } = ticket;
    if (managedBrowserPage) {
      if (!this.#browserHosts.has(ticket.id)) this.#serveBrowserPage(ticket, at);
      panel.open({ kind: 'site', id: managedBrowserPage.tabId, data: { subChatId } });
      return true;
    }
    const tab = businessPageTab(ticket.id, url, subChatId);
    this.show(tab, at, ticket);
    panel.open(tab);
    return true;
  }

  /** Connects the pages of the in-app browser that belong to the conversation. */
  async followBrowserPages(at: PagePlace): Promise<void> {
    const { standardWeb } = this.#options.session.rpc;
    const tickets = (await standardWeb.request.mutate({
      kind: 'browser-pages',
    })) as StandardWebOpening[];
    for (const [id, host] of this.#browserHosts) {
      if (!host.isBorrowed || tickets.some((ticket) => ticket.id === id)) continue;
      this.#browserHosts.delete(id);
      host.release('close').catch(report);
    }
    for (const ticket of tickets) {
      if (isBeside(ticket, at) && !this.#browserHosts.has(ticket.id))
        this.#serveBrowserPage(ticket, at);
    }
  }

  #serveBrowserPage(ticket: StandardWebOpening, at: PagePlace): void {
    const host = this.#create(at, undefined, ticket);
    this.#browserHosts.set(ticket.id, host);
    void host.open();
  }

  #receive(notice: StandardWebNotice): void {
    if (notice.type === 'browser-pages-changed') this.#browserPages.emit();
    for (const host of this.#all()) host.receive(notice);
  }

  async #callTool(call: Parameters<StandardWebAppHost['callTool']>[0]): Promise<void> {
    for (const host of this.#all()) if (await host.callTool(call)) return;
    const { standardWeb } = this.#options.session.rpc;
    await standardWeb.answerTool.mutate({
      callId: call.callId,
      error: 'The page is not open any more',
    });
  }

  /** Throws if the page may not follow the agent. */
  async #observeAgent(
    subscription: { ticketId: string; documentId: string; subscriptionId: string },
    { receive, end }: AgentEventObserver,
  ): Promise<Dispose> {
    const { standardWeb } = this.#options.session.rpc;
    const { documentId, subscriptionId } = subscription;
    const stopReceiving = this.#observations.register(documentId, subscriptionId, {
      receive: (event) => (event.type === 'end' ? end(event.code) : receive(event.events)),
      unavailable: () => end('SOURCE_UNAVAILABLE'),
    });
    try {
      const isObserved = await standardWeb.observeAgent.mutate({ ...subscription, isActive: true });
      if (!isObserved) throw new Error('The page may not follow the agent');
    } catch (error) {
      stopReceiving();
      throw error;
    }
    return () => {
      stopReceiving();
      // The main process ends it by itself once the page has gone.
      standardWeb.observeAgent.mutate({ ...subscription, isActive: false }).catch(() => undefined);
    };
  }

  async #answerClose(callId: string, ticketId: string): Promise<void> {
    const host = this.#browserHosts.get(ticketId);
    // If another document has taken the place of the one that was asked, the user may try again.
    const decision =
      (await host?.prepareCloseDecision().catch(() => 'cancelled' as const)) ?? 'allowed';
    await this.#options.session.rpc.standardWeb.answerClose.mutate({ callId, decision });
  }

  #all(): StandardWebAppHost[] {
    return [...this.#hosts.values(), ...this.#browserHosts.values()];
  }

  /** Returns the tab that shows the address already. */
  async #findOpen(url: string, at: PagePlace): Promise<PanelTab | undefined> {
    for (const [tab, host] of this.#tabsOf(at)) {
      if (urlOf(tab) !== url) continue;
      const { state } = host.getView();
      // A suspended page opens again when its tab is shown.
      const isThere = state === 'opening' || state === 'suspended';
      if (isThere || (await host.checkReuse())) return tab;
    }
    return undefined;
  }

  /** Lets an open page of the same application show the resource, if it can. */
  async #moveOpen(ticket: StandardWebOpening, at: PagePlace): Promise<PanelTab | undefined> {
    const { resourceNavigation, appId, url } = ticket;
    if (!resourceNavigation) return undefined;
    for (const [tab, host] of this.#tabsOf(at)) {
      const isSameApp = host.ticket?.appId === appId;
      if (isSameApp && (await host.moveTo(url, resourceNavigation.resourceId))) return tab;
    }
    return undefined;
  }

  #tabsOf({ chatId, panel }: PagePlace): [PanelTab, StandardWebAppHost][] {
    return Array.from(this.#hosts).flatMap(([place, host]) => {
      const [owner, id] = place.split('/');
      const tab = owner === chatId ? panel.find(businessPageTab(id!, '', '')) : undefined;
      return tab ? [[tab, host]] : [];
    });
  }

  #create(
    at: PagePlace,
    tab: PanelTab | undefined,
    ticket: StandardWebOpening | undefined,
  ): StandardWebAppHost {
    const { session } = this.#options;
    const { rpc } = session;
    const { chatId, subChatId, panel } = at;
    const change = (update: (current: PanelTab) => PanelTab): void => {
      const current = tab && panel.find(tab);
      if (current) panel.put(update(current));
    };
    const place = tab && placeOfPage(tab, chatId);
    const host: StandardWebAppHost = new StandardWebAppHost({
      procedures: rpc.standardWeb,
      url: ticket?.url ?? urlOf(tab!),
      source: sourceOf(at),
      conversation: { chatId, subChatId },
      ticket,
      environment: this.#environment,
      owners: createPageOwners(this.#options, at, () => host.slot),
      observeAgent: (subscription, observer) => this.#observeAgent(subscription, observer),
      isCurrent: () => session.isCurrent(),
      onMetadata: ({ title, icon }) =>
        change((current) => ({
          ...current,
          ...(title && { title }),
          data: { ...current.data, ...(icon && { icon }) },
        })),
      onUrl: (url) => change((current) => ({ ...current, data: { ...current.data, url } })),
      openLink: (url) => void openLink(url, noKeys).catch(showErrorToast),
      confirmClose,
      onEnded: () => {
        if (place) this.#hosts.delete(place);
        else if (ticket) this.#browserHosts.delete(ticket.id);
        if (tab) panel.close(tab);
      },
      track: (action, appId) => {
        const event = { event_type: OFFICE_APPS_EVENTS.ACTION_CLK, action, item_id: appId };
        // Statistics are no reason to disturb the user.
        rpc.app.trackMarketEvent.mutate(event).catch(() => undefined);
      },
      diagnose,
    });
    return host;
  }

  /** The main process closes the guests of an identity that has gone. */
  #dispose(): void {
    this.#stop();
    for (const host of this.#all()) host.release('close').catch(() => undefined);
    this.#hosts.clear();
    this.#browserHosts.clear();
    if (current?.pages === this) current = undefined;
  }
}

function sourceOf({ chatId, subChatId, cloudScope: scope }: PagePlace): StandardWebSource {
  if (!scope) return { chatId, subChatId };
  return { cloudSource: { kind: 'cloud', scope, taskId: subChatId } };
}

/** Returns whether the in-app browser shows the page beside the conversation. */
function isBeside(
  { browserPage }: StandardWebOpening,
  { subChatId, cloudScope, panel }: PagePlace,
): boolean {
  if (!browserPage) return false;
  if (!cloudScope) return browserPage.subChatId === subChatId;
  return panel.find({ kind: 'site', id: browserPage.tabId }) !== undefined;
}

let current: { session: PageSession; pages: BusinessPages } | undefined;

/** Returns the business pages of the session. */
export function getBusinessPages(options: BusinessPagesOptions): BusinessPages {
  if (current?.session !== options.session) {
    current = { session: options.session, pages: new BusinessPages(options) };
  }
  return current.pages;
}

/** Closes the page of a tab, if the user agrees. */
export async function closeBusinessPage(tab: PanelTab, chatId: string): Promise<boolean> {
  return (await current?.pages.close(placeOfPage(tab, chatId))) ?? true;
}
