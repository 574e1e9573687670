import * as z from 'zod';
import { getSubChatRecord } from '#main/lib/data/chats/page-records.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppToolCatalog } from '#shared/apps/tool-catalog.ts';
import type { AppViewConversation, AppViewDisplayResult, ViewOrigin } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AppViewLocation } from '#shared/embedded-apps/app-view-url.ts';
import { isPlainRecord } from '#shared/json.ts';
import { createAppServerName } from '../constants.ts';
import type {
  CapabilityContext,
  CapabilityHandler,
  InvokeOptions,
} from '../runtime/app-runtime.ts';
import { nkappInstalledDeskComponentCatalog } from './app-catalogs.ts';
import {
  type AgentSessionViews,
  NativeViews,
  type NativeViewSource,
  type SessionHostBinding,
} from './native-views.ts';
import {
  observeMountedViewWindowClosed,
  resolveMountedViewWindowId,
  viewRequests,
} from './page-requests.ts';
import { type AuthorizationCodes, StandardAppEndpoints } from './standard-app-endpoints.ts';
import { getHostOperations } from './operations/host-operations.ts';
import type { ViewCaller } from './operations/view-operations.ts';
import { getNkappPresentationDiagnostic, safeError } from './view-diagnostics.ts';
import { handleAppViewRequest, type AppViewResource } from './view-documents.ts';
import type { SessionViewPort } from './session-view-port.ts';
import { type LaunchOptions, NkappViewMountService } from './view-mount-service.ts';
import { capabilityError } from './view-mount-records.ts';
import { NkappViewMountRegistry } from './view-mounts.ts';
import { unknownEvent, ViewUiBridge } from './view-ui-bridge.ts';

/** The running applications, as far as their views need them. */
export interface AppViewHost {
  readViewResource: (location: AppViewLocation) => Promise<AppViewResource | undefined>;
  /** Starts the application if it does not run. Returns the id of its Main, which changes with each start. */
  startMain: (scope: AppScope) => Promise<string>;
  /** Calls the Main. Throws `WORKER_NOT_READY` if it does not run. */
  invokeMain: (
    scope: AppScope,
    operation: string,
    payload: unknown,
    options: InvokeOptions,
  ) => Promise<unknown>;
  readRuntimeDescription: (
    appId: string,
  ) => Pick<AppToolCatalog, 'contract' | 'viewCloseLifecycle'> | undefined;
  /** Returns what the views of an application may ask of the host itself, while it can be used. */
  readViewRights: (
    appId: string,
  ) => Pick<ViewCaller, 'appVersion' | 'trustLevel' | 'uiCapabilities'> | undefined;
  /** Returns the origins to which the user is signed in inside a view. */
  readonly listSignOnOrigins?: (appId: string, viewId: string) => readonly string[];
  /** Asks the application how a conversation with its agent can begin. Returns undefined if it has nothing to say. */
  readHome: (appId: string, environment: object, signal?: AbortSignal) => Promise<unknown>;
  /** Throws if the application may not start now. */
  assertInstalledAppCanLaunch: (appId: string, options: LaunchOptions) => Promise<void>;
  /** Throws while the identity may not use applications. */
  assertAdmitted: () => void;
  readonly authorizationCodes?: AuthorizationCodes;
  /** The sessions of applications' own agents. Without them, views work only beside the user's tasks. */
  readonly agentSessions?: AgentSessionViews & {
    findBinding: (sessionId: string, mustBeActive: boolean) => SessionHostBinding | undefined;
    findSource: (subChatId: string) => NativeViewSource | undefined;
  };
}

const homeSchema = z.object({
  suggestions: z
    .array(
      z.object({ title: z.string().trim().min(1).max(120), text: z.string().min(1).max(4000) }),
    )
    .max(6),
});
type AppHome = z.infer<typeof homeSchema>;

const log = createCategoryLogger('AppViews');

let host: AppViewHost | undefined;

/** Called by the host of installed applications. Until then, no view is available. */
export function provideAppViewHost(next: AppViewHost): Dispose {
  host = next;
  return () => {
    if (host !== next) return;
    host = undefined;
    views?.disposeBridges();
  };
}

function requireHost(): AppViewHost {
  if (host) return host;
  throw capabilityError('RUNTIME_UNAVAILABLE', 'Applications are not available');
}

let views: AppViews | undefined;

export function getAppViews(): AppViews {
  views ??= new AppViews();
  return views;
}

const findApp = (appId: string) =>
  nkappInstalledDeskComponentCatalog.read().entries.find((entry) => entry.appId === appId);

/** Returns a check that throws once the conversation is gone, or undefined if the identity has no such one. */
function findConversation(subChatId: string): NativeViewSource | undefined {
  const isThere = (): string | undefined => {
    const chat = getSubChatRecord(subChatId)?.chat;
    return chat && !chat.deletedAt ? chat.id : undefined;
  };
  const chatId = isThere();
  if (chatId === undefined) return undefined;
  const assertCurrent = (): void => {
    if (isThere() === chatId) return;
    throw capabilityError('CAPABILITY_REVOKED', 'The Host Session has changed');
  };
  return { chatId, subChatId, kind: 'native', assertCurrent };
}

const systemWindows = {
  resolve: resolveMountedViewWindowId,
  observeClosed: observeMountedViewWindowClosed,
};

const workbench: Omit<SessionViewPort, 'resolveWindow'> = {
  async display(kind, projection, request, check, webContentsId) {
    const { appId, container } = projection;
    const serverName = createAppServerName(appId);
    const subChatId = container.kind === 'session' ? container.session.sessionId : '';
    const options = { ...request, webContentsId, assertCurrent: check };
    const sent = { kind, serverName, subChatId, projection };
    try {
      const value = await viewRequests.send(sent, options);
      check();
      return (isPlainRecord(value) ? value : {}) as AppViewDisplayResult;
    } catch (error) {
      const fields = getNkappPresentationDiagnostic(projection.viewInstanceId);
      log.warn('The window did not show a view', { ...fields, kind, errorCode: safeError(error) });
      throw error;
    }
  },
  require(sessionId) {
    const conversation = findConversation(sessionId);
    if (conversation) {
      const { assertCurrent } = conversation;
      return { session: { kind: 'native', sessionId }, assertCurrent };
    }
    const binding = host?.agentSessions?.findBinding(sessionId, true);
    if (!binding) throw capabilityError('SESSION_NOT_FOUND', 'The Session does not exist');
    return {
      session: { kind: binding.reference.kind, sessionId },
      assertCurrent: () => {
        if (host?.agentSessions?.findBinding(sessionId, true)) return;
        throw capabilityError('CAPABILITY_REVOKED', 'The Host Session has changed');
      },
    };
  },
};

/** The views of installed applications: their files, where they are shown, and how they reach their application. */
export class AppViews {
  readonly #bridges = new Map<string, ViewUiBridge>();
  readonly registry: NkappViewMountRegistry;
  readonly mounts: NkappViewMountService;
  readonly endpoints: StandardAppEndpoints;
  readonly nativeViews: NativeViews;

  constructor(windows = systemWindows) {
    this.registry = new NkappViewMountRegistry({
      assertAdmitted: () => requireHost().assertAdmitted(),
      isViewAvailable: ({ scope, viewId, installationRevision, runtimeRevision }) => {
        const app = findApp(scope.appId);
        return (
          app?.enabled === true &&
          app.available &&
          app.installationId === scope.installationId &&
          app.installationRevision === installationRevision &&
          app.views.some(
            (view) => view.viewId === viewId && view.runtimeRevision === runtimeRevision,
          )
        );
      },
      observeWindowClosed: windows.observeClosed,
    });
    this.mounts = new NkappViewMountService({
      registry: this.registry,
      port: { ...workbench, resolveWindow: windows.resolve },
      findApp,
      assertInstalledAppCanLaunch: (appId, options) =>
        requireHost().assertInstalledAppCanLaunch(appId, options),
    });
    this.endpoints = new StandardAppEndpoints({
      registry: this.registry,
      mounts: this.mounts,
      findApp,
      getBridge: (scope) => this.#getBridge(scope),
      findBridge: (scope) => this.#bridges.get(toBridgeKey(scope)),
      hasConversation: ({ chatId, subChatId }: AppViewConversation) =>
        findConversation(subChatId)?.chatId === chatId,
      getAuthorizationCodes: () => host?.authorizationCodes,
      listSignOnOrigins: (...view) => host?.listSignOnOrigins?.(...view) ?? [],
    });
    this.nativeViews = new NativeViews({
      registry: this.registry,
      findSessionBinding(sessionId, mustBeActive) {
        const conversation = findConversation(sessionId);
        if (!conversation) return host?.agentSessions?.findBinding(sessionId, mustBeActive);
        return { reference: { kind: 'native', sessionId }, target: conversation };
      },
      findNativeSource: (subChatId) =>
        host?.agentSessions?.findSource(subChatId) ?? findConversation(subChatId),
      agents: {
        get isReady() {
          return host?.agentSessions?.isReady ?? false;
        },
        listActiveSessions: (appId) => host?.agentSessions?.listActiveSessions(appId) ?? [],
        isDeskSessionOf: (...session) => host?.agentSessions?.isDeskSessionOf(...session) ?? false,
        isDockSessionOf: (...session) => host?.agentSessions?.isDockSessionOf(...session) ?? false,
      },
    });
  }

  /** Answers a request of the scheme "nkapp". */
  serve(request: Request): Promise<Response> {
    return handleAppViewRequest(request, {
      readViewResource: async (location) => host?.readViewResource(location),
    });
  }

  /** Returns the suggestions of an application for a new conversation with its agent. */
  async readHome(appId: string, environment: object, signal?: AbortSignal): Promise<AppHome> {
    const applications = requireHost();
    applications.assertAdmitted();
    await applications.assertInstalledAppCanLaunch(appId, { signal });
    const home = await applications.readHome(appId, environment, signal);
    if (home === undefined) return { suggestions: [] };
    const { data } = homeSchema.safeParse(home);
    if (data) return data;
    throw capabilityError('INVALID_REQUEST', 'provideHome must return a list of suggestions');
  }

  /** Serves the capability "views" of application code: events for the open views. */
  readonly handleCapability = (
    { operation, payload }: Parameters<CapabilityHandler>[0],
    { identity }: Pick<CapabilityContext, 'identity'>,
  ): null => {
    const { event, payload: value = null } = isPlainRecord(payload) ? payload : {};
    if (operation !== 'emit' || typeof event !== 'string') {
      throw capabilityError('INVALID_REQUEST', `Unknown request: views.${operation}`);
    }
    // An author learns of a wrong name also while no view is open.
    const { contract } = host?.readRuntimeDescription(identity.appId) ?? {};
    if (contract && !contract.events.some(({ name }) => name === event)) throw unknownEvent(event);
    this.#bridges.get(toBridgeKey(identity))?.emit(event, value);
    return null;
  };

  /** Called when the Main of an application has ended. Its views attach to the next one. */
  mainStopped(scope: AppScope): void {
    this.#bridges.get(toBridgeKey(scope))?.mainStopped();
  }

  /** Ends the views of an application that is disabled, replaced or removed. Their pages may open them again. */
  disconnect(scope: AppScope): void {
    const key = toBridgeKey(scope);
    this.#bridges.get(key)?.dispose();
    this.#bridges.delete(key);
    for (const record of this.registry.list(scope)) this.registry.close(record);
  }

  /** Tells one document about something that the host knows. */
  emitTo({ routeId, bindingId }: ViewOrigin, event: string, payload: unknown): void {
    const message = { bindingId, event, payload };
    this.endpoints.push({ routeId }, { method: 'app/event', message });
  }

  /** Returns the connection with an application whose views are open. */
  requireBridge(scope: AppScope): ViewUiBridge {
    const bridge = this.#bridges.get(toBridgeKey(scope));
    if (bridge) return bridge;
    throw capabilityError('CAPABILITY_REVOKED', 'The View has no connection');
  }

  disposeBridges(): void {
    for (const bridge of this.#bridges.values()) bridge.dispose();
    this.#bridges.clear();
  }

  #getBridge(scope: AppScope): ViewUiBridge {
    const key = toBridgeKey(scope);
    const known = this.#bridges.get(key);
    if (known) return known;
    const applications = requireHost();
    const { contract, viewCloseLifecycle } = applications.readRuntimeDescription(scope.appId) ?? {};
    const bridge = new ViewUiBridge({
      scope,
      push: (route, push) => this.endpoints.push(route, push),
      prepareRuntime: () => applications.startMain(scope),
      invokeMain: (...call) => applications.invokeMain(scope, ...call),
      hostOperations: {
        has: (name) => getHostOperations().operations.has(name),
        async invoke(name, caller, input) {
          const rights = requireHost().readViewRights(scope.appId);
          if (!rights) throw capabilityError('CAPABILITY_REVOKED', 'The App is unavailable');
          return getHostOperations().operations.invoke(name, { ...caller, ...rights }, input);
        },
      },
      releaseViewFeedback: (...view) => getHostOperations().toasts.releaseView(...view),
      contract,
      viewCloseLifecycle,
      viewMounts: {
        assertCurrent: (origin) => this.registry.requireCurrent(scope, origin).assertCurrent(),
        release: (origin) => this.registry.release(scope, origin),
        readInput: (origin) => this.registry.requireCurrent(scope, origin).context.input,
      },
      mainSessions: {
        assertCurrent(_viewInstanceId, { id }) {
          if (findConversation(id)) return;
          throw capabilityError('CAPABILITY_REVOKED', 'The conversation beside the View has gone');
        },
      },
    });
    this.#bridges.set(key, bridge);
    return bridge;
  }
}

const toBridgeKey = ({ appId, installationId }: AppScope): string => `${appId} ${installationId}`;
