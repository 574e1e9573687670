import type { InvokeOptions } from '../runtime/app-runtime.ts';
import { AppRuntimeError, type HostErrorCode, toFailureEnvelope } from '#shared/apps/errors.ts';
import { isBoundedIdentifier } from '#shared/apps/descriptors/identifiers.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import type { AppContract } from '#shared/apps/tool-catalog.ts';
import type {
  AppViewCloseReason,
  AppViewCloseRequest,
  AppViewCloseResult,
  AppViewClosePhase,
  AppViewInvokeReply,
  AppViewPush,
  ViewOrigin,
} from '#shared/apps/views.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorName, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

interface MainSession {
  readonly id: string;
  readonly revision: number;
}

/** What the document of a view presents when it connects. */
export interface ViewHandshake {
  readonly routingSessionId: string;
  readonly routeId: string;
  readonly bindingId: string;
  /** Rises when the view moves to another conversation. */
  readonly bindingRevision: number;
  readonly identityGeneration: number;
  readonly caller: {
    readonly view: { readonly viewId: string };
    readonly mainSession?: MainSession;
  };
  readonly viewOrigin?: ViewOrigin;
  readonly webContentsId: number;
  /** Set for a view in a window that floats over the desktop. */
  readonly floatingSurfaceWebContentsId?: number;
}

interface ViewCloseRequest {
  readonly operationId: string;
  readonly reason: AppViewCloseReason;
  readonly deadlineAt: number;
}

/** The connection of one document of a view. */
export interface UiRoute extends ViewHandshake {
  /** True while the route is attached to the running Main of the application. */
  connected: boolean;
  attachedMainInstanceId?: string;
  detachCause?: { readonly type: 'connection-replaced' };
  /** Aborts everything that the document has asked for. */
  readonly bindingAbort: AbortController;
  closeRequest?: ViewCloseRequest;
  closeMainGeneration?: number;
  /** The last phase that the application was told. Absent until then. */
  closeLastPhase?: AppViewClosePhase;
  closeInFlight: number;
  closePreflightAbort?: AbortController;
  closeResult?: AppViewCloseResult;
  /** Ends the presentation of the view, with the promise that it settles with. */
  releasePresentation?: (settled: Promise<unknown>) => void;
}

export const unknownEvent = (event: string): AppRuntimeError =>
  new AppRuntimeError('TARGET_NOT_FOUND', `The application has no event "${event}"`);

export interface ViewCommand {
  readonly bindingId: string;
  readonly requestId: string;
  readonly operation: string;
  readonly input: unknown;
  readonly timeoutMs?: number;
}

export interface ViewUiBridgeOptions {
  readonly scope: AppScope;
  readonly push: (route: UiRoute, push: AppViewPush) => void;
  /** Starts the application if it does not run. Returns the id of its running Main. */
  readonly prepareRuntime?: () => Promise<string>;
  /** Calls the code of the Main. */
  readonly invokeMain: (
    operation: string,
    payload: unknown,
    options: InvokeOptions,
  ) => Promise<unknown>;
  /** What the host itself does for views. These names never reach the application. */
  readonly hostOperations?: {
    readonly has: (name: string) => boolean;
    readonly invoke: (name: string, caller: ViewRouteCaller, input: unknown) => Promise<unknown>;
  };
  /** What the views may call. Without it, everything that the Main offers them. */
  readonly contract?: AppContract;
  /** The application takes part in the closing of its views. */
  readonly viewCloseLifecycle?: 'prepare-commit-v1';
  readonly viewMounts: {
    assertCurrent: (origin: ViewOrigin) => void;
    release: (origin: ViewOrigin) => void;
    /** Returns what the view was opened with. */
    readInput?: (origin: ViewOrigin) => unknown;
  };
  readonly mainSessions?: {
    assertCurrent: (viewInstanceId: string, session: MainSession) => void;
  };
  readonly releaseViewFeedback?: (webContentsId: number, routeId: string) => void;
}

/** Which document asks the host for something. */
export interface ViewRouteCaller {
  readonly scope: AppScope;
  readonly identityGeneration: number;
  readonly routingSessionId: string;
  readonly origin: ViewOrigin;
  /** What the view was opened with. */
  readonly input: unknown;
  /** The conversation beside the view. */
  readonly subChatId?: string;
  /** Throws once the document is no longer the current one. */
  readonly assertCurrent: () => void;
  readonly signal: AbortSignal;
}

interface EarlyCancellation {
  readonly bindingId: string;
  readonly expiresAt: number;
}

type AbortCause = 'ui-request-cancelled' | 'ui-view-detached';

const maxEarlyCancellations = 128;
/** A command follows its cancellation at once, if it comes at all. */
const earlyCancellationMs = 30_000;
const defaultCommandTimeoutMs = 60_000;

const CLOSE_STATE_UNKNOWN = 'VIEW_CLOSE_STATE_UNKNOWN';
const CLOSE_NOT_DISPATCHED = 'VIEW_CLOSE_NOT_DISPATCHED';

const fail = (code: HostErrorCode, message: string): AppRuntimeError =>
  new AppRuntimeError(code, message);

// No id contains this character, so no two routes share a prefix.
const separator = '\0';
const toRouteKey = (routingSessionId: string, routeId: string): string =>
  JSON.stringify([routingSessionId, routeId]);

/** The main process's end of all views of one running installation. */
export class ViewUiBridge {
  readonly #options: ViewUiBridgeOptions;
  readonly #routes = new Map<string, UiRoute>();
  readonly #activeInvocations = new Map<string, AbortController>();
  readonly #earlyCancellations = new Map<string, EarlyCancellation>();
  readonly #mainChanged = new Emitter();
  #mainInstanceId: string | undefined;
  #preparation: Promise<void> | undefined;
  #mainGeneration = 0;
  #isDisposed = false;

  constructor(options: ViewUiBridgeOptions) {
    this.#options = options;
  }

  /** True if closing a view runs through several phases. */
  get preparesClose(): boolean {
    return this.#options.viewCloseLifecycle !== undefined;
  }

  /** Connects a document. It takes the place of an earlier one with the same route. */
  async connect(
    handshake: ViewHandshake,
    requestId: string,
    options: { signal?: AbortSignal } = {},
  ): Promise<UiRoute> {
    const { routingSessionId, routeId, bindingRevision, bindingId } = handshake;
    assertIds(routingSessionId, routeId);
    if (this.#isDisposed) throw fail('WORKER_EXITED', 'View runtime was disposed');
    const key = toRouteKey(routingSessionId, routeId);
    const existing = this.#routes.get(key);
    if (existing) this.replaceBoundRoute(existing, bindingRevision, bindingId);
    const route: UiRoute = {
      ...handshake,
      connected: false,
      bindingAbort: new AbortController(),
      closeInFlight: 0,
    };
    this.#routes.set(key, route);
    try {
      await this.#track(route, requestId, options.signal, (signal) => this.#attach(route, signal));
      return route;
    } catch (error) {
      if (this.#routes.get(key) === route) this.#remove(route, error);
      throw error;
    }
  }

  /** Returns the route of a connected document. Throws `ROUTE_FORBIDDEN` if it is no longer the current one. */
  requireRoute(routingSessionId: string, routeId: string): UiRoute {
    assertIds(routingSessionId, routeId);
    const route = this.#routes.get(toRouteKey(routingSessionId, routeId));
    if (!route) {
      throw fail('ROUTE_FORBIDDEN', 'NKAPP UI route is not handshaken or has closed');
    }
    const { viewOrigin, caller } = route;
    if (viewOrigin) this.#options.viewMounts.assertCurrent(viewOrigin);
    if (caller.mainSession) this.#options.mainSessions?.assertCurrent(routeId, caller.mainSession);
    return route;
  }

  /** Calls a command of the application's Main for its view. */
  async invoke(
    routingSessionId: string,
    routeId: string,
    command: ViewCommand,
  ): Promise<AppViewInvokeReply> {
    const route = this.requireRoute(routingSessionId, routeId);
    const { requestId, bindingId, operation, input } = command;
    if (route.bindingId !== bindingId) {
      throw fail('ROUTE_FORBIDDEN', 'NKAPP UI route belongs to another binding');
    }
    let lastProgressSequence = 0;
    const onProgress = (progress: unknown): void => {
      if (route.bindingAbort.signal.aborted) return;
      lastProgressSequence += 1;
      const message = { kind: 'progress', requestId, sequence: lastProgressSequence, progress };
      this.#push(route, { method: 'app/binding', message: { bindingId, ...message } as never });
    };
    try {
      const { contract, hostOperations } = this.#options;
      if (hostOperations?.has(operation)) {
        const value = await this.#track(route, requestId, undefined, (signal) =>
          hostOperations.invoke(operation, this.#toCaller(route, signal), input),
        );
        return { lastProgressSequence, result: { ok: true, value } };
      }
      if (contract && !contract.commands.some(({ name }) => name === operation)) {
        throw fail('TARGET_NOT_FOUND', `The application has no command "${operation}"`);
      }
      const value = await this.#track(route, requestId, undefined, (signal) =>
        this.#callMain(
          route,
          'runtime.command.invoke',
          { name: operation, input },
          { signal, timeoutMs: command.timeoutMs ?? defaultCommandTimeoutMs, onProgress },
        ),
      );
      return { lastProgressSequence, result: { ok: true, value } };
    } catch (error) {
      return { lastProgressSequence, result: toFailureEnvelope(error) };
    }
  }

  #toCaller(route: UiRoute, signal: AbortSignal): ViewRouteCaller {
    const { routingSessionId, routeId, bindingId, identityGeneration, viewOrigin } = route;
    if (!viewOrigin) throw fail('ROUTE_FORBIDDEN', 'The View has no place in a window');
    return {
      scope: this.#options.scope,
      identityGeneration,
      routingSessionId,
      origin: viewOrigin,
      input: this.#options.viewMounts.readInput?.(viewOrigin),
      subChatId: route.caller.mainSession?.id,
      assertCurrent: () => {
        signal.throwIfAborted();
        if (this.requireRoute(routingSessionId, routeId).bindingId === bindingId) return;
        throw fail('ROUTE_FORBIDDEN', 'NKAPP UI route belongs to another binding');
      },
      signal,
    };
  }

  /** An application that was idle has ended. Its next call starts it again. */
  async #callMain(
    route: UiRoute,
    operation: string,
    payload: object,
    options: InvokeOptions & { signal: AbortSignal },
  ): Promise<unknown> {
    const { viewId } = route.caller.view;
    const { mainSession } = route.caller;
    const call = async (): Promise<unknown> => {
      if (!route.connected) await this.#attach(route, options.signal);
      return this.#options.invokeMain(operation, payload, {
        ...options,
        trustedContext: {
          view: { viewId, routeId: route.routeId },
          ...(mainSession && { mainSession }),
        },
      });
    };
    try {
      return await call();
    } catch (error) {
      // The call has not reached the application.
      if (!hasErrorCode(error, 'WORKER_NOT_READY') || !this.#options.prepareRuntime) throw error;
      this.#mainInstanceId = undefined;
      for (const each of this.#routes.values()) each.connected = false;
      return call();
    }
  }

  /** Runs work that a page can cancel by its request id, also before the request has arrived. */
  async #track<Value>(
    route: UiRoute,
    requestId: string,
    outer: AbortSignal | undefined,
    work: (signal: AbortSignal) => Promise<Value>,
  ): Promise<Value> {
    const key = this.#toInvocationKey(route, requestId);
    const early = this.#earlyCancellations.get(key);
    this.#earlyCancellations.delete(key);
    if (early?.bindingId === route.bindingId && early.expiresAt > Date.now()) {
      throw toCancellation('ui-request-cancelled', 'NKAPP View request was cancelled');
    }
    if (this.#activeInvocations.has(key)) {
      throw fail('INVALID_MESSAGE', 'NKAPP UI requestId is already in use');
    }
    const controller = new AbortController();
    this.#activeInvocations.set(key, controller);
    const signals = [controller.signal, route.bindingAbort.signal, ...(outer ? [outer] : [])];
    const signal = AbortSignal.any(signals);
    try {
      return await untilAborted(work(signal), signal);
    } catch (error) {
      if (!signal.aborted || error !== signal.reason) throw error;
      throw toCancellation(error, 'NKAPP View request was cancelled');
    } finally {
      if (this.#activeInvocations.get(key) === controller) this.#activeInvocations.delete(key);
    }
  }

  #toInvocationKey({ routingSessionId, routeId }: UiRoute, requestId: string): string {
    return toRouteKey(routingSessionId, routeId) + separator + requestId;
  }

  async #attach(route: UiRoute, signal: AbortSignal): Promise<void> {
    await this.prepareRuntime(signal);
    await this.waitForMainReady(signal);
    route.attachedMainInstanceId = this.#mainInstanceId;
    route.connected = true;
  }

  /** Starts the application if it does not run. Calls in the meantime share one start. */
  async prepareRuntime(signal = new AbortController().signal): Promise<void> {
    const { prepareRuntime } = this.#options;
    if (!prepareRuntime || this.#mainInstanceId !== undefined) return;
    this.#preparation ??= prepareRuntime()
      .then((instanceId) => this.mainStarted(instanceId))
      .finally(() => (this.#preparation = undefined));
    await this.#untilConnectCancelled(this.#preparation, signal);
  }

  /** Waits until the Main runs, or the bridge has gone. */
  async waitForMainReady(signal: AbortSignal): Promise<void> {
    if (this.#mainInstanceId === undefined && !this.#isDisposed) {
      let stop: Dispose = () => undefined;
      const ready = new Promise<void>((resolve) => {
        stop = this.#mainChanged.on(() => {
          if (this.#mainInstanceId !== undefined || this.#isDisposed) resolve();
        });
      });
      try {
        await this.#untilConnectCancelled(ready, signal);
      } finally {
        stop();
      }
    }
    if (this.#isDisposed) throw fail('WORKER_EXITED', 'View runtime was disposed');
    if (signal.aborted) throw toCancellation(signal.reason, connectCancelled);
  }

  async #untilConnectCancelled<Value>(work: Promise<Value>, signal: AbortSignal): Promise<Value> {
    try {
      return await untilAborted(work, signal);
    } catch (error) {
      if (!signal.aborted) throw error;
      throw toCancellation(signal.reason, connectCancelled);
    }
  }

  /** Called when the Main of the application runs. A restarted one has another id. */
  mainStarted(instanceId: string): void {
    if (this.#isDisposed || this.#mainInstanceId === instanceId) return;
    if (this.#mainInstanceId !== undefined) this.mainStopped();
    this.#mainInstanceId = instanceId;
    this.#mainGeneration += 1;
    this.#mainChanged.emit();
  }

  /** Called when the Main has ended. The views stay and attach to the next one. */
  mainStopped(): void {
    if (this.#mainInstanceId === undefined) return;
    this.#mainInstanceId = undefined;
    for (const route of this.#routes.values()) this.invalidateRouteMain(route);
  }

  invalidateRouteMain(route: UiRoute): void {
    const { closeRequest, closeMainGeneration } = route;
    if (closeRequest && closeMainGeneration !== undefined) {
      if (!isCloseSettled(route) || route.closeInFlight > 0) {
        // The application may or may not have done what it was told.
        route.closeResult = {
          ...closeRequest,
          phase: 'unknown',
          outcome: 'unknown',
          code: CLOSE_STATE_UNKNOWN,
        };
      }
    }
    const restarting = fail('WORKER_EXITED', 'View Main is restarting');
    this.#abortInvocationsOf(route, restarting);
    route.connected = false;
    route.attachedMainInstanceId = undefined;
  }

  /** Sends an event of the application to its open views. */
  emit(event: string, payload: unknown): void {
    const { contract } = this.#options;
    if (contract && !contract.events.some(({ name }) => name === event)) throw unknownEvent(event);
    for (const route of this.#routes.values()) {
      const { bindingId } = route;
      this.#push(route, { method: 'app/event', message: { bindingId, event, payload } });
    }
  }

  /** Cancels a request. One that has not arrived yet is refused when it does. */
  cancel(
    routingSessionId: string,
    routeId: string,
    requestId: string,
    delivery?: 'standard-v1',
  ): { cancelled: boolean } {
    assertIds(routingSessionId, routeId);
    const key = toRouteKey(routingSessionId, routeId) + separator + requestId;
    const running = this.#activeInvocations.get(key);
    if (running) {
      running.abort('ui-request-cancelled' satisfies AbortCause);
      return { cancelled: true };
    }
    if (delivery === 'standard-v1') this.#rememberCancellation(key, routingSessionId, routeId);
    return { cancelled: false };
  }

  #rememberCancellation(key: string, routingSessionId: string, routeId: string): void {
    const now = Date.now();
    for (const [known, { expiresAt }] of this.#earlyCancellations) {
      if (expiresAt <= now) this.#earlyCancellations.delete(known);
    }
    const isFull = this.#earlyCancellations.size >= maxEarlyCancellations;
    if (isFull && !this.#earlyCancellations.has(key)) {
      throw fail('INVALID_MESSAGE', 'Too many early command cancellations');
    }
    const { bindingId } = this.requireRoute(routingSessionId, routeId);
    this.#earlyCancellations.set(key, { bindingId, expiresAt: now + earlyCancellationMs });
  }

  /** Forgets a document. Nothing of it remains in the application, so this cannot fail half-way. */
  detach(routingSessionId: string, routeId: string): { detached: boolean } {
    assertIds(routingSessionId, routeId);
    const route = this.#routes.get(toRouteKey(routingSessionId, routeId));
    if (!route) return { detached: false };
    this.#remove(route, fail('ROUTE_FORBIDDEN', 'View was detached'));
    return { detached: true };
  }

  #remove(route: UiRoute, rejection: unknown): void {
    this.#routes.delete(toRouteKey(route.routingSessionId, route.routeId));
    route.connected = false;
    this.abortRouteInvocations(route, rejection);
    if (route.viewOrigin) this.#options.viewMounts.release(route.viewOrigin);
  }

  /** Makes room for a newer connection of the same view. */
  replaceBoundRoute(route: UiRoute, bindingRevision: number, bindingId: string): void {
    const isStale =
      bindingRevision < route.bindingRevision ||
      (bindingRevision === route.bindingRevision && bindingId === route.bindingId);
    if (isStale) throw fail('ROUTE_FORBIDDEN', 'NKAPP UI route binding revision is stale');
    const { closeRequest, closeLastPhase, closeResult } = route;
    const isClosing = closeRequest?.reason === 'external-open' && closeLastPhase !== undefined;
    if (isClosing && closeResult?.outcome !== 'aborted') {
      const message = 'The original external close must be settled before replacement';
      throw fail('ROUTE_FORBIDDEN', message);
    }
    route.detachCause = { type: 'connection-replaced' };
    this.#remove(route, fail('ROUTE_FORBIDDEN', 'View connection was replaced'));
  }

  /** Ends the route of a view that is shown in this floating window. */
  revokeFloatingSurfaceRoute(
    routingSessionId: string,
    routeId: string,
    floatingSurfaceWebContentsId: number,
  ): void {
    const route = this.#routes.get(toRouteKey(routingSessionId, routeId));
    if (route?.floatingSurfaceWebContentsId !== floatingSurfaceWebContentsId) return;
    this.#remove(route, fail('ROUTE_FORBIDDEN', 'View owner was revoked'));
  }

  /** Returns how the close of a view stands. Throws if none has begun. */
  requireCloseResult(routingSessionId: string, routeId: string): AppViewCloseResult {
    const result = this.#routes.get(toRouteKey(routingSessionId, routeId))?.closeResult;
    if (result) return result;
    throw fail('ROUTE_FORBIDDEN', 'The View is not being closed');
  }

  /** Runs one phase of closing a view. */
  async closeView(
    routingSessionId: string,
    routeId: string,
    { phase, operationId, reason, deadlineAt }: AppViewCloseRequest,
  ): Promise<AppViewCloseResult> {
    const route = this.requireRoute(routingSessionId, routeId);
    const request = { operationId, reason, deadlineAt };
    if (phase === 'prepare') {
      if (route.closeRequest && route.closeInFlight > 0) {
        throw fail('ROUTE_FORBIDDEN', 'The View is being closed already');
      }
      route.closeRequest = request;
      route.closeResult = route.closeLastPhase = route.closeMainGeneration = undefined;
      return this.#runClosePhase(route, request, phase);
    }
    if (route.closeRequest?.operationId !== operationId) {
      throw fail('ROUTE_FORBIDDEN', 'The View close was not prepared');
    }
    if (phase === 'cancel' && route.closeLastPhase === undefined) {
      this.#abortClosePreflight(route, 'ui-request-cancelled');
      return (route.closeResult ??= notDispatched(request));
    }
    if (phase === 'commit' && route.closeResult?.outcome !== 'prepared') {
      throw fail('ROUTE_FORBIDDEN', 'The View close was not prepared');
    }
    return this.#runClosePhase(route, request, phase);
  }

  async #runClosePhase(
    route: UiRoute,
    request: ViewCloseRequest,
    phase: AppViewClosePhase,
  ): Promise<AppViewCloseResult> {
    const outcome = ({ prepare: 'prepared', commit: 'committed', cancel: 'cancelled' } as const)[
      phase
    ];
    if (!this.#options.viewCloseLifecycle) {
      route.closeLastPhase = phase;
      return (route.closeResult = { ...request, phase, outcome });
    }
    const preflight = new AbortController();
    route.closePreflightAbort = preflight;
    const late = setTimeout(
      () => preflight.abort('deadline-exceeded'),
      Math.max(1, request.deadlineAt - Date.now()),
    );
    const signal = AbortSignal.any([preflight.signal, route.bindingAbort.signal]);
    try {
      if (!route.connected) await this.#attach(route, signal);
      signal.throwIfAborted();
    } catch {
      clearTimeout(late);
      return (route.closeResult ??= notDispatched(request));
    }
    route.closeLastPhase = phase;
    route.closeMainGeneration = this.#mainGeneration;
    route.closeInFlight += 1;
    const generation = this.#mainGeneration;
    const finish = (result: Partial<AppViewCloseResult>): AppViewCloseResult => {
      // The Main has ended meanwhile, so its answer is not known to be the last word.
      if (generation !== this.#mainGeneration || route.closeResult?.outcome === 'unknown') {
        return route.closeResult!;
      }
      return (route.closeResult = { ...request, phase, outcome, ...result });
    };
    try {
      const payload = { name: phase, input: { viewId: route.caller.view.viewId, ...request } };
      const answer = await untilAborted(
        this.#options.invokeMain('runtime.view.close', payload, { signal }),
        signal,
      );
      const isBlocked = phase === 'prepare' && isRecord(answer) && answer.blocked === true;
      return finish(isBlocked ? { outcome: 'blocked' } : {});
    } catch (error) {
      // A failed preparation has changed nothing. After the other phases nobody knows.
      if (phase === 'prepare') return finish({ outcome: 'blocked', code: codeOf(error) });
      return finish({ phase: 'unknown', outcome: 'unknown', code: CLOSE_STATE_UNKNOWN });
    } finally {
      clearTimeout(late);
      route.closeInFlight -= 1;
    }
  }

  #abortClosePreflight(route: UiRoute, cause: AbortCause): void {
    if (route.closeLastPhase !== undefined) return;
    route.closePreflightAbort?.abort(cause);
    if (route.closeRequest?.reason === 'external-open') {
      route.closeResult = notDispatched(route.closeRequest);
    }
  }

  /** Ends everything that a document has asked for. */
  abortRouteInvocations(route: UiRoute, rejection?: unknown): void {
    route.bindingAbort.abort('ui-view-detached' satisfies AbortCause);
    this.#abortInvocationsOf(route, rejection);
  }

  #abortInvocationsOf(route: UiRoute, rejection?: unknown): void {
    this.#abortClosePreflight(route, 'ui-view-detached');
    const settled = rejection === undefined ? Promise.resolve() : Promise.reject(rejection);
    settled.catch(() => undefined);
    route.releasePresentation?.(settled);
    route.releasePresentation = undefined;
    this.#options.releaseViewFeedback?.(route.webContentsId, route.routeId);
    const prefix = this.#toInvocationKey(route, '');
    for (const key of this.#earlyCancellations.keys()) {
      if (key.startsWith(prefix)) this.#earlyCancellations.delete(key);
    }
    for (const [key, controller] of this.#activeInvocations) {
      if (!key.startsWith(prefix)) continue;
      this.#activeInvocations.delete(key);
      controller.abort(rejection ?? ('ui-view-detached' satisfies AbortCause));
    }
  }

  /** Returns the fields that every log about a connection carries. */
  connectionDiagnosticFields(route: UiRoute): Readonly<Record<string, unknown>> {
    const { routeId, bindingId, bindingRevision, identityGeneration, webContentsId } = route;
    return {
      ...this.#options.scope,
      routeId,
      bindingId,
      bindingRevision,
      identityGeneration,
      viewId: route.caller.view.viewId,
      mountId: route.viewOrigin?.mountId,
      webContentsId,
      attachedMainInstanceId: route.attachedMainInstanceId,
    };
  }

  /** Ends all routes and tells their pages. */
  dispose(): void {
    if (this.#isDisposed) return;
    this.#isDisposed = true;
    this.#mainChanged.emit();
    const disposed = fail('WORKER_EXITED', 'View runtime was disposed');
    for (const route of Array.from(this.#routes.values())) {
      this.#remove(route, disposed);
      this.#pushClosed(route, route.bindingId);
    }
  }

  #pushClosed(route: UiRoute, bindingId: string): void {
    this.#push(route, { method: 'app/binding', message: { bindingId, kind: 'closed' } });
  }

  #push(route: UiRoute, push: AppViewPush): void {
    try {
      this.#options.push(route, push);
    } catch {
      // The page has gone, and its route is about to go too.
    }
  }
}

function assertIds(routingSessionId: string, routeId: string): void {
  const ids = { sessionId: routingSessionId, routeId };
  for (const [name, id] of Object.entries(ids)) {
    if (!isBoundedIdentifier(id)) throw fail('INVALID_MESSAGE', `NKAPP UI ${name} is invalid`);
  }
}

const connectCancelled = 'NKAPP View connect was cancelled';

/** Returns the error for what an aborted signal gives as its reason. */
function toCancellation(reason: unknown, message: string): AppRuntimeError {
  if (reason instanceof AppRuntimeError) return reason;
  const isLate = reason === 'deadline-exceeded' || errorName(reason) === 'TimeoutError';
  return fail(isLate ? 'INVOCATION_TIMEOUT' : 'INVOCATION_CANCELLED', message);
}

const notDispatched = (request: ViewCloseRequest): AppViewCloseResult => ({
  ...request,
  phase: 'aborted',
  outcome: 'aborted',
  code: CLOSE_NOT_DISPATCHED,
});

const codeOf = (error: unknown): string => toFailureEnvelope(error).error.code;

function isCloseSettled({ closeResult, closeLastPhase }: UiRoute): boolean {
  const { outcome } = closeResult ?? {};
  if (outcome === 'blocked') return closeLastPhase === 'prepare';
  return outcome === 'committed' || outcome === 'aborted' || outcome === 'cancelled';
}
