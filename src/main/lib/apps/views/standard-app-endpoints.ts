import { randomUUID } from 'node:crypto';
import { observeViewEventOwner } from '#main/lib/desktop/activation/view-event-owner.ts';
import type { Sender } from '#platform/shell/api.ts';
import { toFailureEnvelope } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import {
  type AppViewAuthorization,
  type AppViewBinding,
  type AppViewConversation,
  type AppViewDocument,
  type AppViewMessage,
  type AppViewOpening,
  type AppViewPush,
  type AppViewReply,
  createAppViewContainerId,
  type InstalledAppEntry,
} from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { parseNuvikWorkAppViewUrl } from '#shared/embedded-apps/app-view-url.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { createDocument } from './create-document.ts';
import { startNkappConnectionStage } from './view-diagnostics.ts';
import { signInViewFrames } from './view-sign-on.ts';
import type { NkappViewMountService } from './view-mount-service.ts';
import { capabilityError } from './view-mount-records.ts';
import type { NkappViewMountRegistry } from './view-mounts.ts';
import type { UiRoute, ViewUiBridge } from './view-ui-bridge.ts';

/** The page that has registered a document. */
export type EndpointOwner = Pick<
  Sender,
  'window' | 'page' | 'documentId' | 'isCurrent' | 'waitingBytes'
>;

type AuthorizationMessage = Extract<AppViewMessage, { kind: `authorization-code${string}` }>;

/** Signs the user in to the own service of an application. */
export interface AuthorizationCodes {
  /** Returns undefined if documents of the application get no codes. */
  register: (document: {
    readonly documentId: string;
    /** Names the page that has registered the document. */
    readonly senderId: string;
    readonly appId: string;
    readonly isCurrent: () => boolean;
    readonly release: Dispose;
  }) => AppViewAuthorization | undefined;
  answer: (senderId: string, documentId: string, message: AuthorizationMessage) => Promise<unknown>;
  /** Ends what a document has asked for that has gone. */
  forget: (senderId: string, documentId: string) => void;
}

interface Deps {
  registry: Pick<NkappViewMountRegistry, 'attach'>;
  mounts: Pick<NkappViewMountService, 'findOpened' | 'restoreForContainer'>;
  findApp: (appId: string) => InstalledAppEntry | undefined;
  getBridge: (scope: AppScope) => ViewUiBridge;
  findBridge: (scope: AppScope) => ViewUiBridge | undefined;
  /** Tests whether the identity has this conversation. */
  hasConversation: (conversation: AppViewConversation) => boolean;
  getAuthorizationCodes: () => AuthorizationCodes | undefined;
  /** Returns the origins to which the user is signed in inside a view. */
  listSignOnOrigins: (appId: string, viewId: string) => readonly string[];
}

interface Endpoint {
  readonly owner: EndpointOwner;
  readonly identity: LocalIdentityScope;
  readonly scope: AppScope;
  readonly installationRevision: string;
  readonly pushes: Emitter<AppViewPush>;
  readonly stopObserving: Dispose;
  document: AppViewDocument;
  bindingId?: string;
}

/** More would fill the memory of the application, until the page loses its connection. */
const maxWaitingBytes = 64 << 20;

const revoked = (message: string) => capabilityError('CAPABILITY_REVOKED', message);

/** Connects the documents of views, which pages show, with their applications. */
export class StandardAppEndpoints {
  readonly #deps: Deps;
  readonly #endpoints = new Map<string, Endpoint>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers a document for a view in a tab or slot of the page. */
  async open(
    owner: EndpointOwner,
    identity: LocalIdentityScope,
    { appId, layoutId, viewInstanceId: openedId, conversation, ...intent }: AppViewOpening,
  ): Promise<AppViewDocument> {
    const app = this.#deps.findApp(appId);
    if (!app) throw capabilityError('VIEW_NOT_FOUND', 'The App is unavailable');
    const { installationId, installationRevision } = app;
    this.#assertConversation(conversation);
    const assertCurrent = (): void => {
      if (!owner.isCurrent) throw revoked('The page has changed');
    };
    const { mounts } = this.#deps;
    const opened =
      openedId === undefined
        ? undefined
        : mounts.findOpened(appId, openedId, intent, layoutId, owner.page.id);
    const { entry, viewInstanceId, viewId } =
      opened ??
      (await mounts.restoreForContainer(
        appId,
        createAppViewContainerId(appId, intent.viewId, installationRevision),
        intent,
        layoutId,
        owner.page.id,
        { assertCurrent },
      ));
    assertCurrent();
    const documentId = randomUUID();
    const document = createDocument(
      app,
      { documentId, viewInstanceId, viewId, title: entry.title },
      conversation,
    );
    const closed = new AbortController();
    const stopObservingOwner = observeViewEventOwner(
      {
        page: owner.page,
        isClosed: owner.window.isClosed,
        onClosed: owner.window.onClosed,
      },
      () => this.release(documentId),
      documentId,
    );
    const stopObserving = (): void => {
      stopObservingOwner();
      closed.abort();
    };
    const endpoint: Endpoint = {
      owner,
      identity,
      scope: { appId, installationId },
      installationRevision,
      pushes: new Emitter(),
      stopObserving,
      document,
    };
    this.#endpoints.set(documentId, endpoint);
    const authorization = this.#registerForCodes(endpoint);
    if (authorization) endpoint.document = { ...document, authorization };
    this.#startMain({ appId, installationId }).catch(() => {
      // The document learns of the failure when it connects.
    });
    await signInViewFrames({
      page: owner.page,
      documentId,
      appId,
      viewInstanceId,
      origins: this.#deps.listSignOnOrigins(appId, viewId),
      isFrame: ({ url }) => parseNuvikWorkAppViewUrl(url)?.routeId === documentId,
      signal: closed.signal,
    });
    return endpoint.document;
  }

  #registerForCodes(endpoint: Endpoint): AppViewAuthorization | undefined {
    const { owner, identity, scope, document } = endpoint;
    const { documentId } = document;
    return this.#deps.getAuthorizationCodes()?.register({
      documentId,
      senderId: owner.documentId,
      appId: scope.appId,
      isCurrent: () => {
        try {
          return this.#require(owner, identity, documentId) === endpoint;
        } catch {
          return false;
        }
      },
      release: () => this.release(documentId),
    });
  }

  /** Starts the code of the application while the page loads the document. */
  async #startMain(scope: AppScope): Promise<void> {
    await this.#deps.getBridge(scope).prepareRuntime();
  }

  /** Moves a view to another conversation. Its document stays, and connects again. */
  rebind(
    owner: EndpointOwner,
    identity: LocalIdentityScope,
    documentId: string,
    conversation: AppViewConversation | undefined,
  ): AppViewDocument {
    const endpoint = this.#require(owner, identity, documentId);
    this.#assertConversation(conversation);
    const { document, bindingId } = endpoint;
    endpoint.document = {
      ...document,
      conversation: conversation ?? null,
      bindingRevision: document.bindingRevision + 1,
    };
    if (bindingId) {
      endpoint.pushes.emit({ method: 'app/binding', message: { bindingId, kind: 'reset' } });
    }
    return endpoint.document;
  }

  #assertConversation(conversation: AppViewConversation | undefined): void {
    if (!conversation || this.#deps.hasConversation(conversation)) return;
    throw capabilityError('SESSION_NOT_FOUND', 'The conversation beside the View is unavailable');
  }

  /** Calls back with what the application tells a document. */
  subscribe(
    owner: EndpointOwner,
    identity: LocalIdentityScope,
    documentId: string,
    listener: (push: AppViewPush) => void,
  ): Dispose {
    return this.#require(owner, identity, documentId).pushes.on(listener);
  }

  /** Delivers what a bridge tells one of its routes. Closes the view if its application says more than the page can take. */
  push({ routeId }: Pick<UiRoute, 'routeId'>, push: AppViewPush): void {
    const endpoint = this.#endpoints.get(routeId);
    if (endpoint && endpoint.owner.waitingBytes > maxWaitingBytes) this.release(routeId);
    else endpoint?.pushes.emit(push);
  }

  /** Answers a page's request for a document. Failures are answers too. */
  async handleStandardAppEndpoint(
    owner: EndpointOwner,
    identity: LocalIdentityScope,
    documentId: string,
    message: AppViewMessage,
  ): Promise<AppViewReply> {
    try {
      if (message.kind === 'release') {
        const endpoint = this.#endpoints.get(documentId);
        if (endpoint?.owner.documentId === owner.documentId) this.release(documentId);
        return { ok: true, value: null };
      }
      const endpoint = this.#require(owner, identity, documentId);
      const value = await this.#run(endpoint, message);
      // The application may have been replaced in the meantime.
      if (message.kind !== 'detach') this.#require(owner, identity, documentId);
      return { ok: true, value };
    } catch (error) {
      return toFailureEnvelope(error);
    }
  }

  async #run(endpoint: Endpoint, message: Exclude<AppViewMessage, { kind: 'release' }>) {
    const { document, scope } = endpoint;
    const { documentId, viewInstanceId } = document;
    const bridge = this.#deps.getBridge(scope);
    switch (message.kind) {
      case 'connect':
        return this.#connect(endpoint, bridge, message.requestId);
      case 'cancel':
        return bridge.cancel(viewInstanceId, documentId, message.requestId, message.delivery);
      case 'invoke':
        return bridge.invoke(viewInstanceId, documentId, message);
      case 'session-context':
        this.#assertBinding(endpoint, message.bindingId);
        return { conversation: document.conversation };
      case 'detach':
        if (endpoint.bindingId !== message.bindingId) return { detached: false };
        endpoint.bindingId = undefined;
        return bridge.detach(viewInstanceId, documentId);
      case 'close': {
        this.#assertBinding(endpoint, message.bindingId);
        return bridge.closeView(viewInstanceId, documentId, message);
      }
      case 'authorization-code-available':
      case 'authorization-code':
      case 'authorization-code-cancel':
        return this.#authorize(endpoint, message);
    }
  }

  async #connect(
    endpoint: Endpoint,
    bridge: ViewUiBridge,
    requestId: string,
  ): Promise<AppViewBinding> {
    const { document, scope, owner, identity } = endpoint;
    const { documentId, viewInstanceId, viewId, conversation, bindingRevision } = document;
    const view = this.#deps.findApp(scope.appId)?.views.find((each) => each.viewId === viewId);
    if (view?.mainSession === 'required' && !conversation) {
      const message = 'The View works only beside a conversation';
      throw capabilityError('NO_ACTIVE_APP_CONTEXT', message);
    }
    const bindingId = randomUUID();
    const viewOrigin = this.#deps.registry.attach(scope, viewId, {
      mountId: viewInstanceId,
      routeId: documentId,
      bindingId,
      webContentsId: owner.page.id,
    });
    const handshake = {
      routingSessionId: viewInstanceId,
      routeId: documentId,
      bindingId,
      bindingRevision,
      identityGeneration: identity.identityVersion,
      caller: {
        view: { viewId },
        ...(conversation && {
          mainSession: { id: conversation.subChatId, revision: bindingRevision },
        }),
      },
      viewOrigin,
      webContentsId: owner.page.id,
    };
    const finish = startNkappConnectionStage('connect', { ...scope, ...handshake, viewId });
    try {
      const route = await bridge.connect(handshake, requestId);
      endpoint.bindingId = bindingId;
      finish('succeeded', { fields: bridge.connectionDiagnosticFields(route) });
      return { bindingId, bindingRevision, preparesClose: bridge.preparesClose };
    } catch (error) {
      finish('failed', { error });
      throw error;
    }
  }

  async #authorize(
    { owner, document: { documentId } }: Endpoint,
    message: AuthorizationMessage,
  ): Promise<unknown> {
    const refusal =
      message.kind === 'authorization-code' ? { ok: false, code: 'TARGET_INVALID' } : false;
    const codes = this.#deps.getAuthorizationCodes();
    try {
      return (await codes?.answer(owner.documentId, documentId, message)) ?? refusal;
    } catch {
      // A page never learns why.
      return refusal;
    }
  }

  #assertBinding({ bindingId }: Endpoint, given: string): void {
    if (bindingId !== given) throw revoked('The View document has changed');
  }

  /** Ends the registration of a document. The view keeps its place. */
  release(documentId: string): void {
    const endpoint = this.#endpoints.get(documentId);
    if (!endpoint) return;
    this.#endpoints.delete(documentId);
    endpoint.stopObserving();
    const { owner, scope, document, bindingId } = endpoint;
    this.#deps.getAuthorizationCodes()?.forget(owner.documentId, documentId);
    this.#deps.findBridge(scope)?.detach(document.viewInstanceId, documentId);
    const message = { bindingId: bindingId ?? '', kind: 'closed' } as const;
    endpoint.pushes.emit({ method: 'app/binding', message });
  }

  /** Returns a document that is still what it was when it was registered. */
  #require(owner: EndpointOwner, identity: LocalIdentityScope, documentId: string): Endpoint {
    const endpoint = this.#endpoints.get(documentId);
    const app = endpoint && this.#deps.findApp(endpoint.scope.appId);
    const isCurrent =
      endpoint?.owner.documentId === owner.documentId &&
      owner.isCurrent &&
      endpoint.identity.identityKey === identity.identityKey &&
      app?.enabled === true &&
      app.installationId === endpoint.scope.installationId &&
      app.installationRevision === endpoint.installationRevision;
    if (isCurrent) return endpoint;
    throw revoked('The View document has changed');
  }
}
