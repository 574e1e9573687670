import { randomUUID } from 'node:crypto';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope, captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatLifecycle } from '#main/lib/chat-sessions/lifecycle/chat-lifecycle.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { observeConversation } from '#main/lib/data/session-history/conversation-facts.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { BuiltinToolRegistry } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import { captureBrowserTaskSource } from '#main/lib/in-app-browser/cloud/task-source.ts';
import { getStandardWebLinks } from '#main/lib/in-app-browser/links/standard-web-links.ts';
import {
  followInAppBrowser,
  getInAppBrowser,
  sitePermissions,
} from '#main/lib/in-app-browser/start.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { Sender } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';
import type {
  StandardWebCloseDecision,
  StandardWebCloseQuestion,
  StandardWebNotice,
  StandardWebSource,
  StandardWebToolCall,
} from '#shared/standard-web/opening.ts';
import { acquireSiteSession } from '../sign-on/site-sessions.ts';
import { PageAgentEvents } from './agent-events.ts';
import { BusinessBrowserPages } from './browser-pages.ts';
import { StandardWebTambloNavigationService } from './business-navigation.ts';
import { StandardWebGuestService } from './guest-service.ts';
import { browserContainerGate, linkRulesGate, resourceNavigationGate } from './link-rules.ts';
import { getLocalApps } from './local-apps.ts';
import { LocalEventProjection } from './local-event-projection.ts';
import { type CapturedSource, StandardWebOpenings } from './openings.ts';
import { PageCalls } from './page-calls.ts';
import { BusinessPageTools, createPageTools } from './page-tools.ts';

/** The user may be asked whether to lose unsaved work. The tab stays open if nobody answers. */
const closeTimeoutMs = 60_000;

type StandardWeb = ReturnType<typeof createStandardWeb>;

const standardWeb = new LazyService(createStandardWeb);

/** The service of business pages. It is created when the first of them opens. */
export const getStandardWeb = standardWeb.get;

function createStandardWeb() {
  const log = createCategoryLogger('StandardWeb');
  const notices = new Emitter<{ windowId: number; notice: StandardWebNotice }>();
  const notify = (windowId: number, notice: StandardWebNotice): void =>
    notices.emit({ windowId, notice });
  const guests = new StandardWebGuestService({
    guests: getShell().guests,
    resolveSession: acquireSiteSession,
    notify,
    log,
  });
  const links = getStandardWebLinks();
  const openings = new StandardWebOpenings({
    guests,
    navigation: new StandardWebTambloNavigationService(),
    captureSource,
    readSnapshot: linkRulesGate.get,
    listBusinessApps: () => links.standardWebAppCatalog,
    localApps: getLocalApps(),
    isResourceNavigationEnabled: resourceNavigationGate.get,
    openContainer: async (ticket, toPublicUrl) =>
      browserContainerGate.get()
        ? browserPages.openContainer(getInAppBrowser(), ticket, toPublicUrl)
        : undefined,
    notify,
    onReleased(ticketId) {
      tools.forget(ticketId);
      agentEvents.forget(ticketId);
    },
    getLanguage,
    log,
  });
  const toolCalls = new PageCalls<StandardWebToolCall>();
  const closeQuestions = new PageCalls<StandardWebCloseQuestion>();
  const tools = new BusinessPageTools({ openings, guests, calls: toolCalls });
  const browserPages = new BusinessBrowserPages({
    openings,
    findWindow: (id) => windowManager.getAll().find((window) => window.id === id),
    async askClose({ descriptor, owner }, tabId) {
      const { id } = owner.window;
      if (!closeQuestions.isAnswered(id)) return 'allowed';
      const question = { ticketId: descriptor.id, tabId };
      const signal = AbortSignal.timeout(closeTimeoutMs);
      return (await closeQuestions.ask(id, question, signal)) as StandardWebCloseDecision;
    },
    onPagesChanged: (windowId) => notify(windowId, pagesChanged),
    log,
  });
  const agentEvents = new PageAgentEvents(openings);
  return { openings, guests, tools, agentEvents, toolCalls, closeQuestions, browserPages, notices };
}

const pagesChanged: StandardWebNotice = {
  type: 'browser-pages-changed',
  ticketId: '',
  guestHandle: '',
  guestGeneration: 0,
  documentGeneration: 0,
  deliveryNonce: '',
};

/** Keeps the business pages in line with the application, from the first one on, until disposed. */
export function followStandardWeb(): Dispose {
  const allowsPermission: StandardWeb['guests']['allowPermission'] = (origin, permission) =>
    getStandardWeb().guests.allowPermission(origin, permission);
  return standardWeb.follow(({ openings, browserPages, tools }) => {
    const registry = BuiltinToolRegistry.getInstance();
    const recheck = (): void => openings.applyLinkRules(linkRulesGate.get());
    sitePermissions.add(allowsPermission);
    const disposals = [
      ...createPageTools(tools).map((tool) => registry.registerTool(tool)),
      tools.onChanged(() => registry.announceVisibilityChange()),
      getStandardWebLinks().onChanged(recheck),
      onIdentityChanged(getAuthManagerV2(), recheck),
      getChatLifecycle().deletion.registerSubChatCleanup((subChatId) => {
        for (const { source, descriptor } of Array.from(openings.tickets.values())) {
          const { target } = source;
          if (!('subChatId' in target) || target.subChatId !== subChatId) continue;
          void openings.release(descriptor.id).catch(() => {});
        }
      }),
      followInAppBrowser((browser) => browserPages.follow(browser)),
      () => void sitePermissions.delete(allowsPermission),
    ];
    return () => disposeAll(disposals);
  });
}

/** Checks that the page may open something for this conversation or task, and watches that this stays so. */
function captureSource(
  owner: Pick<Sender, 'isCurrent'>,
  source: StandardWebSource,
): CapturedSource {
  const scope = captureLocalIdentityScope();
  if ('subChatId' in source) {
    assertSubChatIdentityAccess(source.subChatId, scope, source.chatId);
    const { subChatId } = source;
    return {
      target: source,
      assertCurrent: () => assertLocalIdentityScope(scope),
      subscribeAgentEvents(sink) {
        const ids = { sessionId: subChatId, idPrefix: randomUUID() };
        const projection = new LocalEventProjection({ ...ids, t });
        return observeConversation(subChatId, (fact) => {
          // A page follows only what happens now, so it holds no messages that could be stale.
          if (fact.kind === 'invalidated') return;
          for (const event of projection.apply(fact)) sink.event(event);
        });
      },
    };
  }
  const captured = captureBrowserTaskSource(
    owner as Sender,
    source.cloudSource,
    getInAppBrowser().cloudSources,
  );
  return {
    target: source,
    assertCurrent() {
      if (!owner.isCurrent) throw new CodedError('STANDARD_WEB_TICKET_INVALID');
      assertLocalIdentityScope(scope);
      captured.assertCurrent();
    },
    ...('subscribeAgentEvents' in captured && {
      subscribeAgentEvents: (sink) =>
        captured.subscribeAgentEvents({
          assertCurrent: () => captured.assertCurrent(),
          event: (event) => sink.event(event),
          error: (reason) => sink.end(reason),
        }),
    }),
  };
}
