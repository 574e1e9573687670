import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { errorCode, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AnswerNotes, UpstreamFailure } from '../model-connections/model-connection.ts';
import { type ContextPolicy, ModelRequestContextBudget } from './context-budget.ts';
import { type ForwardDeps, forwardRequest } from './forward-request.ts';
import type { ModelUpstream } from './model-upstreams.ts';
import { type ProxyListener, startProxyListener } from './proxy-listener.ts';
import type { AuxiliaryRegistration, ProxyRoute } from './proxy-route.ts';
import { ModelProxyRequestError, readLocalKey, validateRequestPolicy } from './request-policy.ts';
import { AUXILIARY_EXECUTION_HEADER } from '../model-gateway/upstream-headers.ts';

interface Deps extends ForwardDeps {
  openUpstream: (route: { sessionId: string; ownKeyModelKey?: string }) => ModelUpstream;
  log: CategoryLogger;
}

interface RouteRequest {
  runtimeScopeId: string;
  sessionId?: string;
  ownKeyModelKey?: string;
  keepsLocalKey?: boolean;
  contextPolicy?: ContextPolicy;
  geminiNative?: boolean;
}

interface RouteHandle {
  routeId: string;
  runtimeScopeId: string;
  sessionId?: string;
  baseUrl: string;
  apiKey: string;
}

export interface AuxiliaryHandle {
  /** The headers that the execution's model requests must carry. */
  headers: Readonly<Record<string, string>>;
  release(): void;
}

/**
 * Lets engines call models without holding a credential. Each engine runtime gets a route with a random key, which
 * the proxy exchanges for the gateway's key or the user's own.
 */
export class InProcessLocalModelProxy {
  readonly #deps: Deps;
  readonly #routes = new Map<string, ProxyRoute>();
  readonly #keySecret = randomBytes(32);
  #start: { listener: Promise<ProxyListener>; cancel: AbortController } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts the listener once. After a failure or `close`, the next call starts a new one. */
  ensureStarted(): Promise<{ port: number }> {
    if (this.#start) return this.#start.listener;
    const cancel = new AbortController();
    const listener = startProxyListener(
      (request, reply) => void this.#handle(request, reply),
      cancel.signal,
      this.#deps,
    );
    this.#start = { listener, cancel };
    listener.catch(() => {
      if (this.#start?.listener === listener) this.#start = undefined;
    });
    return listener;
  }

  async openRoute(request: RouteRequest): Promise<RouteHandle> {
    const { ownKeyModelKey, contextPolicy: policy, geminiNative = false } = request;
    const runtimeScopeId = request.runtimeScopeId.trim();
    if (!runtimeScopeId) throw new Error('runtimeScopeId must not be empty');
    const sessionId = request.sessionId?.trim() || undefined;
    const upstream = this.#deps.openUpstream({
      sessionId: sessionId ?? runtimeScopeId,
      ownKeyModelKey,
    });
    const started = this.ensureStarted();
    const { port } = await started;
    if (this.#start?.listener !== started) throw closedEarly();

    const keyName = request.keepsLocalKey
      ? JSON.stringify([runtimeScopeId, sessionId])
      : randomUUID();
    const apiKey = createHmac('sha256', this.#keySecret).update(keyName).digest('hex');
    const ids = { routeId: randomUUID(), runtimeScopeId, sessionId };
    this.#routes.set(ids.routeId, {
      ...ids,
      tokenHash: sha256Hex(apiKey),
      upstream,
      controllers: new Set(),
      auxiliary: new Map(),
      contextPolicy: policy && { ...policy, limits: { ...policy.limits } },
      geminiNative,
      contextBudget: new ModelRequestContextBudget(),
    });
    return { ...ids, baseUrl: `http://127.0.0.1:${port}/v1`, apiKey };
  }

  /** Aborts the route's requests. Its key is refused from now on. */
  closeRoute(routeId: string): void {
    for (const controller of this.#routes.get(routeId)?.controllers ?? []) controller.abort();
    this.#routes.delete(routeId);
  }

  /** Returns and forgets the failure of the route's latest model request, if it failed. */
  takeLastFailure(routeId: string): UpstreamFailure | undefined {
    const route = this.#routes.get(routeId);
    const failure = route?.lastFailure;
    if (route) route.lastFailure = undefined;
    return failure;
  }

  getAnswerNotes(routeId: string): AnswerNotes {
    return this.#routes.get(routeId)?.answerNotes ?? { isCut: false, summaries: 0 };
  }

  /** Returns undefined if the runtime has no open route. */
  registerAuxiliary(registration: AuxiliaryRegistration): AuxiliaryHandle | undefined {
    const { runtimeScopeId, sessionId, executionId } = registration;
    const route = [...this.#routes.values()].findLast(
      (open) => open.runtimeScopeId === runtimeScopeId && open.sessionId === sessionId,
    );
    if (!route) return undefined;
    route.auxiliary.set(executionId, { ...registration, modelCalls: 0 });
    return {
      headers: { [AUXILIARY_EXECUTION_HEADER]: executionId },
      release: () => void route.auxiliary.delete(executionId),
    };
  }

  /** Fails a start that is in progress. It has no effect on a running listener. */
  cancelPendingStart(error: Error): void {
    this.#start?.cancel.abort(error);
  }

  async close(): Promise<void> {
    this.cancelPendingStart(closedEarly());
    const starting = this.#start?.listener;
    this.#start = undefined;
    for (const routeId of this.#routes.keys()) this.closeRoute(routeId);
    // A failed start has closed its own listener, and its callers have the error.
    const listener = await starting?.catch(() => undefined);
    await listener?.close();
  }

  async #handle(request: IncomingMessage, reply: ServerResponse): Promise<void> {
    const controller = new AbortController();
    const { signal } = controller;
    let route: ProxyRoute | undefined;
    try {
      validateRequestPolicy(request);
      const url = new URL(request.url ?? '/', 'http://127.0.0.1');
      const localKey = readLocalKey(request.headers, url);
      route = this.#requireRoute(localKey);
      route.controllers.add(controller);
      reply.once('close', () => controller.abort());
      await forwardRequest({ route, request, reply, url, localKey, signal }, this.#deps);
    } catch (error) {
      // Breaking the connection keeps the engine from taking a partial answer for a whole one.
      if (signal.aborted || reply.headersSent) reply.destroy();
      else this.#refuse(error, reply, route);
    } finally {
      route?.controllers.delete(controller);
    }
  }

  #requireRoute(localKey: string): ProxyRoute {
    const tokenHash = sha256Hex(localKey);
    const route = [...this.#routes.values()].find((open) => open.tokenHash === tokenHash);
    if (route) return route;
    throw new ModelProxyRequestError(
      401,
      'UNAUTHORIZED',
      'The model proxy key is missing or unknown',
    );
  }

  #refuse(error: unknown, reply: ServerResponse, route: ProxyRoute | undefined): void {
    const { status, code, message } = toRequestError(error);
    this.#deps.log.warn('Failed to forward a model request', { status, code });
    const body = JSON.stringify({ type: 'error', error: { type: code, code, message } });
    if (route) route.lastFailure = { status, body };
    reply.writeHead(status, { 'content-type': 'application/json' }).end(body);
  }
}

function closedEarly(): Error {
  return new Error('Model proxy closed before route registration');
}

/** The messages are fixed, because an error of the network layer may quote a header. */
function toRequestError(error: unknown): ModelProxyRequestError {
  if (error instanceof ModelProxyRequestError) return error;
  const code = errorCode(error) ?? errorCode((error as Error | undefined)?.cause) ?? 'UNKNOWN';
  const isUnauthorized = hasErrorCode(
    error,
    'IDENTITY_REQUIRED',
    'IDENTITY_SCOPE_STALE',
    'UNAUTHORIZED',
    'CUSTOM_MODEL_KEY_UNAVAILABLE',
  );
  if (isUnauthorized)
    return new ModelProxyRequestError(401, code, 'No model credential is available');
  // The gateway's refusal to issue a key, such as a 402, keeps its status.
  if (error instanceof ApiHttpError) {
    return new ModelProxyRequestError(error.status, code, 'The model gateway issued no credential');
  }
  // Codex repeats a request after a 502, and would wait several times as long for a silent server.
  const status = code === 'UND_ERR_HEADERS_TIMEOUT' ? 408 : 502;
  return new ModelProxyRequestError(status, code, `The model's server cannot be reached (${code})`);
}
