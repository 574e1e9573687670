import type { Dispose } from '#shared/async/disposable.ts';
import {
  APP_VIEW_METHODS,
  APP_VIEW_PORT_OFFER,
  type AppViewBinding,
  type AppViewCloseRequest,
  type AppViewCloseResult,
  type AppViewDocument,
  type AppViewInvokeReply,
  type AppViewMessage,
  type AppViewPush,
  type AppViewReply,
} from '#shared/apps/views.ts';
import { copyJson } from '#shared/embedded-apps/json-data.ts';
import { RPC_SERVER_ERROR, RpcError } from '#shared/embedded-apps/errors.ts';
import { isRecord } from '#shared/json.ts';
import { stopFloodingPort } from '../design/flooding-frames.ts';
import type { HostContext } from '../embedded-apps/host-context/host-context.ts';
import { MessagePortTransport } from '../embedded-apps/transports/message-port-transport.ts';
import type { AuthorizationCodeOptions } from './authorization-code.ts';
import {
  type CommandCall,
  type CommandResult,
  type DesktopBinding,
  DesktopBindingChannel,
  type OwnerContext,
} from './binding-channel.ts';
import { StandardAppDocumentHost } from './document-host.ts';
import type { CapabilityCall, DocumentOwners } from './document-owners.ts';
import { AppViewError, bindingChanged, viewError } from './errors.ts';
import type { ViewBinding, ViewContext } from './view-binding.ts';

/** The conversation for which a request was made. Another snapshot means that the view has moved. */
export interface ConversationTarget {
  readonly chatId: string | undefined;
  readonly subChatId: string | undefined;
  readonly revision: number;
}

type Registration = Pick<
  AppViewDocument,
  'documentId' | 'operations' | 'conversation' | 'bindingRevision'
>;

type HostOwners = Omit<
  DocumentOwners,
  'authorize' | 'isCurrent' | 'isDocumentCurrent' | 'invokeCommand' | 'invokeCapability'
>;

interface Options {
  readonly grant: AppViewDocument;
  readonly binding: ViewBinding;
  readonly owners: HostOwners;
  readonly hostContext: HostContext;
  readonly authorization?: AuthorizationCodeOptions;
  /** Throws unless the document is still registered. */
  readonly validate: (signal?: AbortSignal) => Promise<void>;
  readonly validateBinding?: (target: ConversationTarget, signal?: AbortSignal) => Promise<void>;
  readonly send: (
    message: AppViewMessage,
    target: ConversationTarget,
    signal?: AbortSignal,
  ) => Promise<AppViewReply>;
  readonly isCurrentDocument: () => boolean;
  /** Returns whether the user works in the view, so that it may ask for something. */
  readonly isInteractive: () => boolean | Promise<boolean>;
  readonly isLocallyCurrentBinding?: (lease: ConversationTarget) => boolean;
  readonly isCurrentBinding?: (lease: ConversationTarget) => boolean;
  /** Registers the conversation again. */
  readonly refreshBinding?: () => Promise<void>;
  readonly beforeConversationRebind?: () => Promise<void>;
  readonly releaseEndpoint: () => Promise<void>;
  /** Serves capabilities that only some applications have. */
  readonly ui?: (request: object) => Promise<AppViewReply>;
  /** Lets the product's own views manage references, annotations and pages of material. */
  readonly internalInput?: boolean;
  /** Finds the paths of files that are dropped on the view. */
  readonly nativeFiles?: { offer: (window: Window, origin: string) => void; close: Dispose };
  readonly createAnnotationSession?: (binding: DesktopBinding) => Dispose;
  readonly releaseAppInfo?: Dispose;
  readonly releaseOpen?: Dispose;
  readonly record?: (stage: 'started' | 'refresh_returned' | 'failed', startedAt: number) => void;
  readonly report: (error: unknown) => void;
  readonly onReady?: () => void;
  /** Called when the main process refuses to connect the document with its application. */
  readonly onRefused?: (error: unknown) => void;
  readonly onClosed?: () => void;
}

/** What a view may do with the conversation beside it, but only while the user works in the view. */
const arrangingOperations: ReadonlySet<string> = new Set([
  'ui.session.open',
  'chat.setActiveSession',
  'chat.clearActiveSession',
  'chat.setAgentDockWidth',
]);
const internalPrefixes = ['internal.ui.input.references.', 'internal.ui.input.pages.'];
const internalOperations = [
  ...['snapshot', 'update', 'remove'].map((name) => `${internalPrefixes[0]}${name}`),
  `${internalPrefixes[1]}setActive`,
  'internal.ui.input.annotations.onactivate',
];

/** Lists what a document may use of a page with these owners. */
export function listStandardAppApiFeatures(
  owners: Partial<DocumentOwners> & { publishTools?: unknown },
): string[] {
  const { replaceModelContext, clearModelContext } = owners;
  const features = {
    ready: true,
    call: true,
    on: true,
    'ui.input.prefill': owners.prefill,
    'ui.input.addAttachment': owners.addAttachment,
    sendMessage: owners.sendMessage,
    updateModelContext: replaceModelContext && clearModelContext,
    registerTool: owners.publishTools,
    sendToolListChanged: owners.publishTools,
    onbeforeclose: owners.confirmClose,
  };
  return Object.entries(features).flatMap(([name, owner]) => (owner ? [`api.${name}`] : []));
}

/** The conversation that a view stands beside. Only its latest snapshot is current. */
class ConversationLease {
  #current: ConversationTarget | undefined;

  constructor(registration: Registration) {
    this.replace(registration);
  }

  replace({ conversation, bindingRevision }: Registration): void {
    this.#current = Object.freeze({
      chatId: conversation?.chatId,
      subChatId: conversation?.subChatId,
      revision: bindingRevision,
    });
  }

  capture(): ConversationTarget {
    if (this.#current) return this.#current;
    throw revoked();
  }

  isCurrent(target: ConversationTarget): boolean {
    return target === this.#current;
  }

  revoke(): void {
    this.#current = undefined;
  }
}

/**
 * Gives one document of a view its port, and carries what the document and its application tell each other. Whatever a
 * document asks for is checked again after each wait, since the view may have moved to another conversation.
 */
export class StandardAppPortBroker {
  readonly host: StandardAppDocumentHost;
  readonly desktop: DesktopBindingChannel;
  readonly #options: Options;
  readonly #lease: ConversationLease;
  readonly #desktopTargets = new Map<string, ConversationTarget>();
  readonly #desktopReleases = new Map<string, Promise<void>>();
  #registration: Registration;
  #desktopBinding: DesktopBinding | undefined;
  #preparesClose = false;
  #capabilities: readonly string[] = [];
  #features: ReadonlySet<string> = new Set();
  #sessionAnnotations: Dispose | undefined;
  #inputPageVisibilityRevision = 0;
  #inputPageVisibilityTarget: DesktopBinding | undefined;
  #generation = 0;
  #contextRefresh = 0;
  #isConnected = false;
  #closing: Promise<void> | undefined;

  constructor(options: Options) {
    this.#options = options;
    this.#registration = options.grant;
    this.#lease = new ConversationLease(options.grant);
    const { binding, owners, hostContext, authorization, report, onReady } = options;
    const { onRefused = report } = options;
    this.host = new StandardAppDocumentHost({
      binding,
      hostContext,
      authorization,
      report,
      onReady: () => {
        // Events reach only a view that is connected with its application.
        this.desktop
          .connect()
          .catch((error: unknown) => (this.#closing ? report : onRefused)(error));
        onReady?.();
      },
      onLost: () => void this.close().catch(report),
      owners: {
        ...owners,
        isCurrent: () => this.#isLocallyCurrentLease(),
        isDocumentCurrent: () => options.isCurrentDocument(),
        authorize: (operation, context) => this.authorize(operation, context),
        invokeCommand: (call, signal) => this.desktop.invoke(call, signal),
        ...(options.ui && {
          invokeCapability: (call, signal) =>
            this.capability(call, { signal, assertCurrent: () => signal.throwIfAborted() }),
        }),
      },
    });
    const deliver =
      (method: string) =>
      async (message: object, limits: { signal?: AbortSignal; timeout?: number }) =>
        (await this.host.request(method, message, limits)) as { accepted: boolean };
    this.desktop = new DesktopBindingChannel({
      report,
      owners: {
        connectMain: (context) => this.#connectMain(context),
        bound: (bound) => this.#bind(bound),
        invokeCommand: (call, context) => this.#invokeCommand(call, context),
        isCurrent: ({ bindingId }) => {
          const target = this.#desktopTargets.get(bindingId);
          return target !== undefined && this.#lease.isCurrent(target);
        },
        isDocumentCurrent: () => !this.#closing && this.host.isLocallyCurrent(),
        resetBinding: () => this.resetBinding(),
        release: ({ bindingId }) => this.releaseDesktopTarget(bindingId),
      },
      endpoint: {
        calls: {
          deliverEvent: deliver(APP_VIEW_METHODS.event),
          deliverProgress: deliver(APP_VIEW_METHODS.progress),
          deliverState: deliver(APP_VIEW_METHODS.state),
          deliverContext: (message) => this.host.updateHostContext({ session: message }),
        },
        dispose: () => undefined,
      },
    });
  }

  get preparesClose(): boolean {
    return this.#preparesClose;
  }

  get bindingId(): string | undefined {
    return this.#desktopBinding?.bindingId;
  }

  /** Gives the document its port. `origin` is the logical one, and `toPageOrigin` names it as the browser does. */
  async offer(
    targetWindow: Pick<Window, 'postMessage'>,
    origin: string,
    toPageOrigin = (logical: string): string => logical,
  ): Promise<void> {
    const { validate, grant, nativeFiles } = this.#options;
    const assertCurrent = (): void => {
      if (!this.host.isLocallyCurrent()) {
        throw new Error('Standard App document expired before port transfer');
      }
    };
    await validate();
    assertCurrent();
    if (!origin.startsWith('nkapp://') || origin.includes('*')) {
      throw new Error('Invalid native Standard App origin');
    }
    const { port1, port2 } = new MessageChannel();
    stopFloodingPort(port1, targetWindow as Window);
    try {
      await this.host.connect(new MessagePortTransport(port1));
      this.#isConnected = true;
      assertCurrent();
      nativeFiles?.offer(targetWindow as Window, origin);
      const message = { type: APP_VIEW_PORT_OFFER, grant: copyJson(grant) };
      targetWindow.postMessage(message, toPageOrigin(origin), [port2]);
    } catch (error) {
      nativeFiles?.close();
      port1.close();
      port2.close();
      await this.close().catch(() => undefined);
      throw error;
    }
  }

  // What the document asks of its application

  async #connectMain(context: OwnerContext): Promise<Omit<DesktopBinding, 'generation'>> {
    const { send, report } = this.#options;
    context.assertCurrent();
    const target = this.#lease.capture();
    await this.#validate(target, context.signal);
    context.assertCurrent();
    this.#assertLease(target);
    const requestId = crypto.randomUUID();
    const reply = send({ kind: 'connect', requestId }, target, context.signal);
    const cancel = (): void => {
      send({ kind: 'cancel', requestId, delivery: 'standard-v1' }, target).catch(report);
    };
    if (context.signal.aborted) cancel();
    else context.signal.addEventListener('abort', cancel, { once: true });
    try {
      const received = await reply;
      this.#assertLease(target);
      context.assertCurrent();
      const { bindingId, preparesClose } = unwrap(received) as AppViewBinding;
      this.#desktopTargets.set(bindingId, target);
      this.#preparesClose = preparesClose;
      const { chatId, subChatId } = target;
      return { bindingId, ...(chatId && { chatId }), ...(subChatId && { subChatId }) };
    } finally {
      context.signal.removeEventListener('abort', cancel);
    }
  }

  #bind(binding: DesktopBinding): void {
    const { owners, internalInput, createAnnotationSession, report } = this.#options;
    this.#desktopBinding = binding;
    this.#features = new Set([
      ...listStandardAppApiFeatures(owners),
      ...(internalInput ? internalOperations.map((operation) => `api.${operation}`) : []),
    ]);
    this.#capabilities = this.#registration.operations;
    this.#sessionAnnotations = createAnnotationSession?.(binding);
    this.refreshSessionContext().catch(report);
  }

  async #invokeCommand(
    { binding, callId, operation, input, timeoutMs }: CommandCall,
    context: OwnerContext,
  ): Promise<CommandResult> {
    context.assertCurrent();
    // Otherwise a view could take the conversation away in which they are writing.
    if (arrangingOperations.has(operation) && !(await this.#options.isInteractive())) {
      throw viewError('PERMISSION_DENIED', 'The view may not do this now');
    }
    const { bindingId } = binding;
    const target = this.#desktopTargets.get(bindingId);
    if (!target)
      throw new AppViewError('INVOCATION_CANCELLED', 'Standard App binding is unavailable');
    const message = {
      kind: 'invoke',
      bindingId,
      delivery: 'standard-v1',
      requestId: callId,
      operation,
      input,
      ...(timeoutMs !== undefined && { timeoutMs }),
    } as const;
    const cancel = (): void => {
      const cancellation = { kind: 'cancel', bindingId, requestId: callId } as const;
      this.#options
        .send({ ...cancellation, delivery: 'standard-v1' }, target)
        .catch(this.#options.report);
    };
    context.signal.addEventListener('abort', cancel, { once: true });
    let reply: unknown;
    try {
      reply = unwrap(await this.#send(message, { target, signal: context.signal }));
    } finally {
      context.signal.removeEventListener('abort', cancel);
    }
    const { lastProgressSequence, result } = (
      isRecord(reply) ? reply : {}
    ) as Partial<AppViewInvokeReply>;
    if (!result || !Number.isSafeInteger(lastProgressSequence) || lastProgressSequence! < 0) {
      throw new Error('Invalid Gateway progress watermark');
    }
    return result.ok
      ? { ok: true, value: result.value, lastProgressSequence: lastProgressSequence! }
      : { ok: false, error: toError(result.error), lastProgressSequence: lastProgressSequence! };
  }

  /** Calls a capability that the owner of the view serves. */
  async capability(
    { callId, capability, operation, input, timeoutMs }: CapabilityCall,
    { signal, assertCurrent }: OwnerContext,
  ): Promise<unknown> {
    assertCurrent();
    const { ui } = this.#options;
    if (!ui) {
      throw new AppViewError('CAPABILITY_UNAVAILABLE', 'Standard capability owner is unavailable');
    }
    return unwrap(
      await ui({
        method: 'capability.invoke',
        requestId: callId,
        payload: { capability, operation, payload: input },
        timeoutMs,
        capabilities: this.#capabilities,
        signal,
        assertCurrent,
        send: (message: AppViewMessage) => this.#send(message, { signal }),
      }),
    );
  }

  /** Sends a message for the current binding. Throws if that has changed before the reply arrives. */
  async #send(
    message: AppViewMessage,
    {
      target = this.#currentTarget(),
      signal,
    }: { target?: ConversationTarget; signal?: AbortSignal },
  ): Promise<AppViewReply> {
    const binding = this.#desktopBinding;
    const generation = this.#generation;
    const check = (): void => {
      signal?.throwIfAborted();
      this.#assertLease(target);
      if (this.#desktopBinding !== binding || this.#generation !== generation) {
        throw bindingChanged(changedMessage);
      }
    };
    check();
    try {
      await this.#validate(target, signal);
    } catch (error) {
      // A view can do something about a changed binding, but nothing about a refusal.
      check();
      throw error;
    }
    check();
    const bound = binding ? { bindingId: binding.bindingId, ...message } : message;
    const reply = await this.#options.send(bound as AppViewMessage, target, signal);
    check();
    return reply;
  }

  #currentTarget(): ConversationTarget {
    const bindingId = this.#desktopBinding?.bindingId;
    return (bindingId && this.#desktopTargets.get(bindingId)) || this.#lease.capture();
  }

  async #validate(target: ConversationTarget, signal?: AbortSignal): Promise<void> {
    const { validateBinding, validate } = this.#options;
    await (validateBinding ? validateBinding(target, signal) : validate(signal));
  }

  #assertLease(target: ConversationTarget): void {
    if (!this.host.isLocallyCurrent()) throw revoked();
    if (!this.#isCurrentTarget(target)) throw bindingChanged(changedMessage);
  }

  #isCurrentTarget(target: ConversationTarget): boolean {
    const { isLocallyCurrentBinding, isCurrentBinding } = this.#options;
    const isBound = isLocallyCurrentBinding ?? isCurrentBinding;
    return this.#lease.isCurrent(target) && isBound?.(target) !== false;
  }

  #isLocallyCurrentLease(): boolean {
    try {
      return this.#isCurrentTarget(this.#lease.capture());
    } catch {
      return false;
    }
  }

  // What the application tells the document

  /** Passes on what the main process has pushed. Anything for an earlier binding is dropped. */
  deliver({ method, message }: AppViewPush): void {
    const binding = this.#desktopBinding;
    const isOwn = binding?.bindingId === message.bindingId && this.host.isLocallyCurrent();
    if (!isOwn) return;
    this.#route(binding, { method, message } as AppViewPush).catch(this.#options.report);
  }

  async #route(binding: DesktopBinding, push: AppViewPush): Promise<void> {
    if (push.method === 'app/event') {
      const { event, payload } = push.message;
      if (typeof event === 'string') await this.desktop.deliverEvent(binding, event, payload);
      return;
    }
    const { message } = push;
    switch (message.kind) {
      case 'progress': {
        const { requestId, sequence, progress } = message;
        if (typeof requestId !== 'string' || !Number.isSafeInteger(sequence)) return;
        await this.desktop.deliverProgress(binding, requestId, sequence, progress);
        return;
      }
      case 'context':
        await this.desktop.deliverContext(binding, copyJson(message.context));
        return;
      case 'reset':
        await this.reset();
        return;
      case 'closed':
        await this.close();
    }
  }

  /** Tells the document what has changed around it. Does nothing until it is connected with its application. */
  async tellEvent(event: string, payload: object): Promise<void> {
    const binding = this.#desktopBinding;
    if (!binding || !this.host.isLocallyCurrent()) return;
    await this.desktop.deliverEvent(binding, event, payload);
  }

  /** Tells the document beside which conversation it stands. Only the newest of several calls does so. */
  async refreshSessionContext(): Promise<void> {
    const binding = this.#desktopBinding;
    const target = binding && this.#desktopTargets.get(binding.bindingId);
    if (!target || this.#closing || !this.host.isLocallyCurrent()) return;
    this.#contextRefresh += 1;
    const ticket = this.#contextRefresh;
    const isCurrent = (): boolean =>
      !this.#closing &&
      this.#desktopBinding === binding &&
      this.host.isLocallyCurrent() &&
      this.#contextRefresh === ticket;
    try {
      await this.#validate(target);
      const { bindingId } = binding;
      const reply = await this.#send({ kind: 'session-context', bindingId }, { target });
      const context = unwrap(reply);
      if (isCurrent() && isRecord(context)) {
        await this.desktop.deliverContext(binding, copyJson(context));
      }
    } catch (error) {
      if (isCurrent()) throw error;
    }
  }

  // Changes of the binding

  /** Registers the conversation again, and drops the binding unless that has happened already. */
  async resetBinding(): Promise<void> {
    const { refreshBinding, beforeConversationRebind, record, report } = this.#options;
    const binding = this.#desktopBinding;
    const startedAt = Date.now();
    record?.('started', startedAt);
    try {
      await (refreshBinding ?? beforeConversationRebind)?.();
      if (refreshBinding && !this.#closing && !this.host.isCurrent()) {
        throw new Error('Standard App binding refresh is not confirmed');
      }
      if (!this.#closing && this.#desktopBinding === binding) await this.reset();
      record?.('refresh_returned', startedAt);
    } catch (error) {
      record?.('failed', startedAt);
      report(error);
      throw new AppViewError('BINDING_REFRESH_FAILED', 'Standard App binding refresh failed');
    }
  }

  /** Drops the binding and everything that was granted for it. */
  async reset(): Promise<void> {
    this.#assertConnected();
    const bindingId = this.#desktopBinding?.bindingId;
    this.#desktopBinding = undefined;
    this.#endGrants();
    this.#inputPageVisibilityRevision += 1;
    this.#inputPageVisibilityTarget = undefined;
    this.host.revokeAnnotationSource();
    this.host.refreshReferences().catch(this.#options.report);
    this.#generation += 1;
    await this.desktop.reset();
    if (bindingId !== undefined) this.#desktopTargets.delete(bindingId);
  }

  #endGrants(): void {
    this.#capabilities = [];
    this.#features = new Set();
    this.#sessionAnnotations?.();
    this.#sessionAnnotations = undefined;
  }

  /** Moves the view to another conversation. The document and its port stay. */
  async rebind(registration: Registration, migrate?: () => Promise<void>): Promise<void> {
    this.#assertConnected();
    if (registration.documentId !== this.#registration.documentId) {
      throw new Error('Cannot move a Standard App to another Document');
    }
    this.#registration = registration;
    this.#lease.replace(registration);
    await migrate?.();
    await this.reset();
  }

  #assertConnected(): void {
    if (!this.#isConnected) throw new Error('Standard App transport is not connected');
  }

  /** Shows or hides the view's page of material in the composer. A later call replaces this one. */
  async setInputPageVisibility(isVisible: boolean): Promise<void> {
    const target = this.#desktopBinding;
    if (!target || !this.host.initialized) return;
    this.#inputPageVisibilityRevision += 1;
    const revision = this.#inputPageVisibilityRevision;
    this.#inputPageVisibilityTarget = target;
    await this.host.setInputPageVisibility(isVisible, () => {
      const isLatest =
        this.#inputPageVisibilityRevision === revision &&
        this.#inputPageVisibilityTarget === target;
      if (!isLatest) throw bindingChanged(changedMessage);
    });
  }

  /** Returns whether the document may do this now. */
  authorize(
    operation: string,
    context: Pick<ViewContext, 'binding'> & { isBackground?: boolean },
  ): boolean | Promise<boolean> {
    const isInternal =
      operation === 'internal.ui.input.annotations.onactivate' ||
      internalPrefixes.some((prefix) => operation.startsWith(prefix));
    if (isInternal && !(this.#options.internalInput && this.#features.has(`api.${operation}`))) {
      return false;
    }
    const tested = isInternal ? 'input.addAttachment' : operation;
    if (!this.#registration.operations.some((declared) => declared === tested)) return false;
    if (tested === 'input.addAttachment' && context.isBackground) return true;
    const isForUser = ['message', 'input.prefill', 'input.addAttachment'].includes(tested);
    return !isForUser || this.#options.isInteractive();
  }

  // The end of the view

  /** Passes on a step of closing the view, in which its application takes part. */
  async closeView(
    request: AppViewCloseRequest,
    bindingId: string,
    signal?: AbortSignal,
  ): Promise<AppViewCloseResult> {
    const binding = this.#desktopBinding;
    const target = this.#desktopTargets.get(bindingId);
    const check = (): void => {
      signal?.throwIfAborted();
      const isHeld =
        binding?.bindingId === bindingId &&
        target !== undefined &&
        !this.#closing &&
        this.host.isLocallyCurrent() &&
        this.#desktopBinding === binding &&
        this.#desktopTargets.get(bindingId) === target;
      if (!isHeld) {
        const message = 'The original standard View close binding changed';
        throw new AppViewError('APP_CHANNEL_CLOSED', message);
      }
      if (request.phase === 'commit' && !this.#lease.isCurrent(target)) {
        const message = 'The original standard View conversation changed';
        throw new AppViewError('APP_CHANNEL_CLOSED', message);
      }
    };
    check();
    await this.#options.validate(signal);
    check();
    const message = { kind: 'close', bindingId, ...request } as const;
    const reply = await this.#options.send(message, target!, signal);
    check();
    return unwrap(reply) as AppViewCloseResult;
  }

  /** Ends everything that the document has here. A call after a failure tries again. */
  close(): Promise<void> {
    if (this.#closing) return this.#closing;
    const closing = this.#close().catch((error: unknown) => {
      this.#options.report(error);
      this.#closing = undefined;
      throw error;
    });
    this.#closing = closing;
    return closing;
  }

  async #close(): Promise<void> {
    const { releaseAppInfo, releaseOpen, releaseEndpoint, report, onClosed } = this.#options;
    releaseAppInfo?.();
    releaseOpen?.();
    this.#endGrants();
    this.#lease.revoke();
    onClosed?.();
    await this.host.close().catch(report);
    await this.desktop.disconnect();
    for (const bindingId of this.#desktopTargets.keys()) {
      await this.releaseDesktopTarget(bindingId);
    }
    await releaseEndpoint();
    this.#desktopTargets.clear();
  }

  /** Tells the main process that a binding is no longer used. */
  releaseDesktopTarget(bindingId: string): Promise<void> {
    const pending = this.#desktopReleases.get(bindingId);
    if (pending) return pending;
    const target = this.#desktopTargets.get(bindingId);
    if (!target) return Promise.resolve();
    const release = this.#detach(bindingId, target).finally(() =>
      this.#desktopReleases.delete(bindingId),
    );
    this.#desktopReleases.set(bindingId, release);
    return release;
  }

  async #detach(bindingId: string, target: ConversationTarget): Promise<void> {
    unwrap(await this.#options.send({ kind: 'detach', bindingId }, target));
    if (this.#desktopTargets.get(bindingId) === target) this.#desktopTargets.delete(bindingId);
  }
}

const changedMessage = 'Standard App conversation binding changed';
const revoked = (): Error => new Error('Standard App document revoked');

function unwrap(reply: AppViewReply): unknown {
  if (reply.ok) return reply.value;
  throw toError(reply.error);
}

/** The view receives the code and the details of a failure in its application. */
function toError({ code, message, retryable, details }: (AppViewReply & { ok: false })['error']) {
  const data = { code, ...(retryable && { retryable }), ...(details && { details }) };
  return new RpcError(RPC_SERVER_ERROR, message, data);
}
