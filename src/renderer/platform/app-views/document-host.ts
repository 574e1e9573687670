import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { APP_VIEW_METHODS } from '#shared/apps/views.ts';
import {
  assertAnnotationMessageSupported,
  getAnnotationMessageLimit,
  hasAnnotationRepresentation,
} from '#shared/embedded-apps/annotation-rules.ts';
import type { RequestOptions } from '#shared/embedded-apps/options.ts';
import { ANNOTATIONS_EXTENSION, NAVIGATE_METHOD } from '#shared/embedded-apps/protocol.ts';
import { hasOnlyKeys } from '#shared/embedded-apps/json-data.ts';
import { isRecord } from '#shared/json.ts';
import { bindAgentEventSource } from '../embedded-apps/agent-events/bind-agent-event-source.ts';
import { AppHostConnection } from '../embedded-apps/app-connection/app-host-connection.ts';
import type { MethodCodec } from '../embedded-apps/connection/types.ts';
import type { HostContext } from '../embedded-apps/host-context/host-context.ts';
import type { AppTransport } from '../embedded-apps/transports/app-transport.ts';
import { type AuthorizationCodeOptions, AuthorizationCodeOwner } from './authorization-code.ts';
import { capabilitiesOf, REFERENCE_METHODS, serveDocument } from './document-methods.ts';
import type { DocumentOwners } from './document-owners.ts';
import { viewError } from './errors.ts';
import type { ReferencesSnapshot } from './input-material.ts';
import { LiveSource } from './live-source.ts';
import type { ViewBinding, ViewContext, ViewRequest } from './view-binding.ts';

interface Options {
  readonly binding: ViewBinding;
  readonly owners: DocumentOwners;
  readonly hostContext: HostContext;
  readonly authorization?: AuthorizationCodeOptions;
  readonly report: (error: unknown) => void;
  readonly onReady?: () => void;
  /** The document has broken off the connection. */
  readonly onLost?: () => void;
  /** Replaces the method that finds out whether closing the document would lose the user's work. */
  readonly beforeClose?: { readonly method: string; readonly codec: MethodCodec };
}

export type CloseDecision = 'allowed' | 'confirmed' | 'cancelled';

const suspendCheckMs = 3000;
const closeCheckMs = 5000;
const teardownMs = 1000;

/** The page's end of one document of a view. It serves the document's requests while its binding lasts. */
export class StandardAppDocumentHost {
  readonly #options: Options;
  readonly #lifetime = new AbortController();
  readonly #bridge: AppHostConnection;
  readonly #beforeCloseMethod: string;
  readonly #authorizationCode: AuthorizationCodeOwner | undefined;
  #initialized = false;
  #closing: Promise<void> | undefined;
  #closeRequest: Promise<CloseDecision> | undefined;
  #navigationSend: { started: boolean; finish: (isSent: boolean) => void } | undefined;
  /** The document's latest registration for annotations that the user opens. Zero if it has none. */
  #activationRegistration = 0;
  readonly #annotations: LiveSource;
  readonly #references: LiveSource;

  constructor(options: Options) {
    this.#options = options;
    const { owners, hostContext, authorization, binding, report } = options;
    const info = { name: 'NuvikWork', version: '1' };
    this.#bridge = new AppHostConnection('host', info, capabilitiesOf(owners), { hostContext });
    this.#authorizationCode =
      authorization &&
      AuthorizationCodeOwner.create({
        ...authorization,
        documentId: binding.documentId,
        isDocumentCurrent: () => this.isLocallyCurrent(),
      });
    this.#annotations = new LiveSource((signal) => this.#bindAnnotations(signal));
    this.#references = new LiveSource((signal) => this.#bindReferences(signal));
    const bridge = this.#bridge;
    serveDocument(this, { bridge, owners, authorizationCode: this.#authorizationCode });
    const { beforeClose } = options;
    this.#beforeCloseMethod = beforeClose?.method ?? APP_VIEW_METHODS.checkBeforeClose;
    if (beforeClose) bridge.registerExtensionMethod(beforeClose.method, beforeClose.codec);
    if (owners.agentEvents) bindAgentEventSource(bridge, owners.agentEvents);
    bridge.addErrorListener((error) => {
      if (!this.#closing) report(error);
    });
    bridge.addInitialized(() => {
      this.#initialized = true;
      options.onReady?.();
    });
    bridge.addClosing(() => {
      if (!this.#closing) options.onLost?.();
    });
  }

  get initialized(): boolean {
    return this.#initialized;
  }

  /** The connection itself, for the tools that the document offers. */
  get connection(): AppHostConnection {
    return this.#bridge;
  }

  /** Returns a checked copy of what the document is bound to now. */
  captureBinding(): ViewBinding {
    const { binding, owners } = this.#options;
    const current = owners.captureBinding?.(binding) ?? binding;
    const { chatId, subChatId, cloud, cloudDraft, remote } = current;
    const markers = [cloud, cloudDraft, remote].filter(Boolean).length;
    const isValid =
      current.viewId === binding.viewId &&
      current.documentId === binding.documentId &&
      current.appId === binding.appId &&
      (chatId === undefined) === (subChatId === undefined) &&
      markers <= (chatId === undefined ? 1 : 0);
    if (!isValid) throw new Error('Standard App owner returned an invalid binding');
    return Object.freeze({ ...current });
  }

  isLocallyCurrent(): boolean {
    return !this.#lifetime.signal.aborted && this.#isDocumentCurrent(this.captureBinding());
  }

  isCurrent(): boolean {
    return this.isLocallyCurrent() && this.#options.owners.isCurrent(this.captureBinding());
  }

  #isDocumentCurrent(binding: ViewBinding): boolean {
    const { isDocumentCurrent, isCurrent } = this.#options.owners;
    return (isDocumentCurrent ?? isCurrent)(binding);
  }

  /** Returns a context that ends with the request, with this host, and when the conversation is left. */
  observationContext({ binding, signal, inputMaterialPage }: ViewRequest): ViewContext {
    const { observation, isCurrent, isDocumentCurrent } = this.#options.owners;
    const observed = observation ? [observation.signal(binding)] : [];
    const combined = AbortSignal.any([signal, this.#lifetime.signal, ...observed]);
    const request = { binding, signal: combined, ...(inputMaterialPage && { inputMaterialPage }) };
    return {
      ...request,
      assertCurrent() {
        combined.throwIfAborted();
        if (!isCurrent(binding)) throw new Error('Standard App observation binding changed');
        if (observation) observation.assertPageSelected?.(request);
        else if (isDocumentCurrent?.(binding) === false) {
          throw new Error('Standard App observation Document changed');
        }
      },
    };
  }

  contextFor(signal: AbortSignal): ViewContext {
    return this.observationContext({ binding: this.captureBinding(), signal });
  }

  /** Connects with the document, which then begins the handshake. */
  async connect(transport: AppTransport): Promise<void> {
    if (!this.isLocallyCurrent()) {
      throw viewError('TARGET_INVALID', 'Standard App Document is no longer current');
    }
    await this.#bridge.connect(this.#observeNavigation(transport));
  }

  /** Returns the transport, which also tells whether a navigation has left this page. */
  #observeNavigation(transport: AppTransport): AppTransport {
    const send: AppTransport['send'] = async (message, ...rest) => {
      const isNavigation = 'method' in message && message.method === NAVIGATE_METHOD;
      const navigation = isNavigation ? this.#navigationSend : undefined;
      if (navigation) navigation.started = true;
      try {
        await transport.send(message, ...rest);
        navigation?.finish(true);
      } catch (error) {
        navigation?.finish(false);
        throw error;
      }
    };
    return new Proxy(transport, {
      get(target, key) {
        if (key === 'send') return send;
        const value: unknown = Reflect.get(target, key, target);
        const isMethod = key === 'start' || key === 'close';
        return isMethod ? (value as () => Promise<void>).bind(target) : value;
      },
      // The transport keeps its state in private fields, which only the transport itself has.
      set: (target, key, value) => Reflect.set(target, key, value, target),
    });
  }

  /**
   * Shows another input in the document. Returns false if the document has not taken it, so that it has to be loaded
   * again.
   */
  async navigate(input: unknown): Promise<boolean> {
    if (!this.#initialized || this.#navigationSend) return false;
    let isSent = false;
    this.#navigationSend = { started: false, finish: (isDone) => (isSent = isDone) };
    try {
      await this.request(NAVIGATE_METHOD, { input }, { timeout: closeCheckMs });
      return isSent;
    } catch {
      return false;
    } finally {
      this.#navigationSend = undefined;
    }
  }

  /** Calls an extension method of the document. */
  request(method: string, params: object, options: RequestOptions): Promise<unknown> {
    return this.#bridge.requestExtension(method, params, options);
  }

  /** Tells the document what has changed around it, such as the theme. */
  async updateHostContext(change: HostContext): Promise<void> {
    if (!this.#bridge.mutable()) return;
    const bridge = this.#bridge;
    if (this.#initialized) await bridge.sendHostContextChange(change);
    // The document gets it with the handshake.
    else await bridge.setHostContext({ ...this.#options.hostContext, ...change });
  }

  /** Shows or hides the view's page of material in the composer. `check` throws once this is out of date. */
  async setInputPageVisibility(isVisible: boolean, check: () => void): Promise<void> {
    const { pages, isDocumentCurrent, validateDocumentBinding, authorizePageVisibility } =
      this.#options.owners;
    if (!pages) return;
    const { signal } = this.#lifetime;
    if (isVisible) {
      check();
      await this.run('internal.ui.input.pages.setActive', signal, async (context) => {
        const assertCurrent = (): void => {
          context.assertCurrent();
          check();
        };
        assertCurrent();
        await pages.setVisibility(true, { ...context, assertCurrent });
        assertCurrent();
      });
      check();
      return;
    }
    const binding = this.captureBinding();
    const assertCurrent = (): void => {
      signal.throwIfAborted();
      check();
      const isAllowed =
        binding.chatId !== undefined &&
        binding.subChatId !== undefined &&
        this.#options.owners.isCurrent(binding) &&
        isDocumentCurrent?.(binding) === true &&
        validateDocumentBinding !== undefined &&
        authorizePageVisibility?.(binding) === true;
      if (!isAllowed) throw new Error('Input page source is no longer current');
    };
    assertCurrent();
    await validateDocumentBinding!(binding);
    assertCurrent();
    await pages.setVisibility(false, { binding, signal, assertCurrent });
    assertCurrent();
  }

  /**
   * Runs an operation for the document, if the document may do that now. One in the background needs no user who works
   * in the view.
   */
  async run<Result>(
    operation: string,
    signal: AbortSignal,
    work: (context: ViewContext) => Promise<Result>,
    { isBackground = false } = {},
  ): Promise<Result> {
    const context = this.contextFor(signal);
    context.assertCurrent();
    if (!(await this.#options.owners.authorize(operation, { ...context, isBackground }))) {
      throw viewError('PERMISSION_DENIED', 'The view may not do this now');
    }
    context.assertCurrent();
    return work(context);
  }

  async removeReference(input: unknown, signal: AbortSignal): Promise<ReferencesSnapshot> {
    const { references } = this.#options.owners;
    if (!references) {
      throw viewError('CAPABILITY_UNSUPPORTED', 'Reference management is unavailable');
    }
    const isValid =
      isRecord(input) &&
      hasOnlyKeys(input, ['id', 'expectedVersion']) &&
      typeof input.id === 'string' &&
      input.id.trim() !== '' &&
      Number.isSafeInteger(input.expectedVersion) &&
      (input.expectedVersion as number) >= 1;
    if (!isValid) throw viewError('INVALID_INPUT', 'Invalid reference removal');
    const { id, expectedVersion } = input as { id: string; expectedVersion: number };
    return this.run('internal.ui.input.references.remove', signal, (context) =>
      references.remove({ id, expectedVersion }, context),
    );
  }

  /** Returns whether the view can be unloaded without asking anybody. */
  async canSuspend(): Promise<boolean> {
    const isIdle = (): boolean => !this.#closing && !this.#closeRequest && this.isCurrent();
    if (!this.#initialized || !isIdle()) return false;
    try {
      const isRequired = await this.#checkBeforeClose(suspendCheckMs);
      return isIdle() && isRequired === false;
    } catch (error) {
      if (isIdle()) this.#options.report(error);
      return false;
    }
  }

  /** Finds out whether the view may close, and asks the user if work would be lost. */
  prepareCloseDecision(): Promise<CloseDecision> {
    if (this.#closing) {
      const allow = (): CloseDecision => 'allowed';
      return this.#closing.then(allow, allow);
    }
    if (this.#closeRequest) return this.#closeRequest;
    const request = this.#decideClose().finally(() => (this.#closeRequest = undefined));
    this.#closeRequest = request;
    return request;
  }

  async #decideClose(): Promise<CloseDecision> {
    const { validateDocumentBinding, confirmClose, ...owners } = this.#options.owners;
    const binding = this.captureBinding();
    const assertCurrent = (): void => {
      const isCurrent = (owners.isDocumentCurrent ?? owners.isCurrent)(binding);
      if (!isCurrent || this.#lifetime.signal.aborted) {
        throw new Error('Standard App close Document changed');
      }
    };
    assertCurrent();
    await validateDocumentBinding?.(binding);
    assertCurrent();
    if (!confirmClose) return 'allowed';
    let isRequired: unknown = true;
    try {
      isRequired = await this.#checkBeforeClose(closeCheckMs);
    } catch (error) {
      assertCurrent();
      this.#options.report(error);
    }
    assertCurrent();
    if (isRequired === false) return 'allowed';
    if (!(await confirmClose(binding))) return 'cancelled';
    assertCurrent();
    return 'confirmed';
  }

  async #checkBeforeClose(timeout: number): Promise<unknown> {
    const params = { reason: 'user-close' };
    const { signal } = this.#lifetime;
    const answer = await this.request(this.#beforeCloseMethod, params, {
      signal,
      timeout,
    });
    return isRecord(answer) ? answer.confirmationRequired : undefined;
  }

  /** Keeps the composer's references up to date with the document from now on. */
  ensureReferenceSource(): Promise<void> {
    return this.#references.ensure(this.#lifetime.signal);
  }

  /** Connects the references again after the document has got another conversation. */
  refreshReferences(): Promise<void> {
    return this.#references.refresh(this.#lifetime.signal);
  }

  ensureAnnotationSource(): Promise<void> {
    return this.#annotations.ensure(this.#lifetime.signal);
  }

  /** What the document was told about annotations is out of date from now on. */
  revokeAnnotationSource(): void {
    this.#activationRegistration = 0;
    this.#annotations.revoke();
  }

  /** Lets the user open annotations in the document, or no longer. */
  registerActivation(registrationVersion: number, enabled: boolean): void {
    this.#activationRegistration = enabled ? registrationVersion : 0;
  }

  async #bindAnnotations(signal: AbortSignal): Promise<Dispose | undefined> {
    const { annotations } = this.#options.owners;
    if (!annotations) return undefined;
    const context = this.contextFor(signal);
    return annotations.bindSource(
      context,
      (change) => {
        if (!hasAnnotationRepresentation(this.#bridge.getPeerCapabilities())) return;
        this.#tellAnnotations('changed', change, context);
      },
      (annotation) => {
        const registrationVersion = this.#activationRegistration;
        if (registrationVersion === 0) return;
        const { annotationId } = annotation;
        const message = { registrationVersion, annotationId, annotation };
        this.#tellAnnotations('activate', message, context);
      },
    );
  }

  #tellAnnotations(operation: 'changed' | 'activate', params: object, context: ViewContext): void {
    try {
      assertAnnotationMessageSupported(this.#bridge, operation, 'params', params);
    } catch (error) {
      this.#options.report(error);
      return;
    }
    this.#tell(`${ANNOTATIONS_EXTENSION}/${operation}`, params, context);
  }

  #tell(method: string, params: object, { signal }: ViewContext): void {
    this.request(method, params, { signal }).catch(this.#options.report);
  }

  async #bindReferences(signal: AbortSignal): Promise<Dispose | undefined> {
    const { references } = this.#options.owners;
    if (!references) return undefined;
    const context = this.contextFor(signal);
    const changed = (): void => {
      references
        .snapshot(context)
        .then((snapshot) => this.#tell(REFERENCE_METHODS.changed, snapshot, context))
        .catch(this.#options.report);
    };
    const unsubscribe = await references.subscribe(changed, context);
    try {
      const unbind = await references.bindSource(context, (id) =>
        this.#tell(REFERENCE_METHODS.activate, { id }, context),
      );
      return () => disposeAll([unsubscribe, unbind]);
    } catch (error) {
      unsubscribe();
      throw error;
    }
  }

  /** Returns the largest annotation message that both ends accept. It is empty if this page takes none. */
  annotationBudget(): { annotationMessageBytes?: number } {
    const bridge = this.#bridge;
    if (!bridge.mutable()) return {};
    const host = getAnnotationMessageLimit(bridge.getLocalCapabilities());
    if (host === undefined) return {};
    const app = getAnnotationMessageLimit(bridge.getPeerCapabilities());
    return { annotationMessageBytes: Math.min(host, app ?? host) };
  }

  /** Ends everything that the document has here. With `teardown` the document is told first. */
  release(teardown: boolean): Promise<void> {
    if (this.#closing) return this.#closing;
    const { owners, report } = this.#options;
    const failures: unknown[] = [];
    const attempt = (
      step: () => void,
      fail = (error: unknown): void => void failures.push(error),
    ) => {
      try {
        step();
      } catch (error) {
        fail(error);
      }
    };
    // Set before the first step, since a step may ask for the release itself.
    let settle = (_end: Promise<void>): void => {};
    const closing = new Promise<void>((resolve) => (settle = resolve));
    this.#closing = closing;
    attempt(() => owners.pages?.release(this.captureBinding()), report);
    attempt(() => this.#lifetime.abort());
    attempt(() => this.#authorizationCode?.dispose());
    attempt(() => this.revokeAnnotationSource());
    attempt(() => this.#references.revoke());
    settle(this.#finish(teardown, failures));
    return closing;
  }

  close(): Promise<void> {
    return this.release(true);
  }

  async #finish(teardown: boolean, failures: readonly unknown[]): Promise<void> {
    const { owners, report } = this.#options;
    try {
      owners.clearModelContext?.();
    } catch (error) {
      report(error);
    }
    try {
      if (teardown && this.#initialized && this.#bridge.getState() === 'ready') {
        await this.#bridge.request('ui/resource-teardown', {}, { timeout: teardownMs });
      }
    } catch (error) {
      report(error);
    } finally {
      await this.#bridge.close();
    }
    if (failures.length > 0) throw failures[0];
  }
}
