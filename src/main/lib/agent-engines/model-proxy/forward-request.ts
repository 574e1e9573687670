import type { IncomingMessage, ServerResponse } from 'node:http';
import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import type { ModelRequestTrace } from '#main/lib/observability/traces/receiver/model-request.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import {
  type ModelApiFormat,
  modelApiFormats,
  modelApiFormatSchema,
} from '#shared/model-api/model-api-format.ts';
import { ownServerTimeouts } from '../model-connections/own-server-timeouts.ts';
import { finishBrokenAnswer } from './messages-stream.ts';
import type { UpstreamTarget } from './model-upstreams.ts';
import type { OwnServer } from './own-server.ts';
import { pipeResponse } from './pipe-response.ts';
import { chargeAuxiliaryCall, type ProxyRoute } from './proxy-route.ts';
import { ModelProxyRequestError, parseGeminiModelRequest } from './request-policy.ts';
import type { TurnTransportContextRegistry } from '../model-gateway/turn-transport-context.ts';
import {
  AUXILIARY_EXECUTION_HEADER,
  buildUpstreamHeaders,
} from '../model-gateway/upstream-headers.ts';
import { resultOfFailure } from '../model-gateway/request-traces.ts';
import { watchAnswer } from './watch-answer.ts';

export interface ForwardDeps {
  fetch: NetworkFetch;
  turns: Pick<TurnTransportContextRegistry, 'getSnapshot'>;
}

/** A request that has presented the key of its route. */
interface Exchange {
  route: ProxyRoute;
  request: IncomingMessage;
  reply: ServerResponse;
  url: URL;
  localKey: string;
  signal: AbortSignal;
}

interface Destination {
  endpoint: string;
  /** The headers that say which turn the request belongs to. */
  attribution: Record<string, string>;
}

const maxRequestBytes = 64 * 1024 * 1024;
const maxErrorBytes = 1024 * 1024;
const keptErrorLength = 4096;
/** OpenCode waits in silence for as long as a server asks, which can be a day. */
const maxRetryAfterSeconds = 60;
/** Local servers take placeholders such as "none", which also occur in ordinary sentences. */
const minSecretLength = 8;

/** Sends the engine's request to the route's server and streams the response back. */
export async function forwardRequest(exchange: Exchange, deps: ForwardDeps): Promise<void> {
  const { route, request, reply, url, signal } = exchange;
  const endpoint = readEndpoint(url, route);
  const attribution = attribute(exchange, deps);
  const body = await readBody(request);
  const { contextPolicy, contextBudget } = route;
  const tap = contextPolicy && contextBudget.observe(contextPolicy, request.headers, body);
  const call = new UpstreamCall(exchange, { endpoint, attribution }, deps);
  // A side task of the turn says nothing about the engine's own answers.
  const isAuxiliary = request.headers[AUXILIARY_EXECUTION_HEADER] !== undefined;
  const trace = traceRequest(exchange, body, isAuxiliary, deps);
  try {
    const response = await exchangeBodies(route, endpoint, body, call);
    trace?.respond(response);
    const isMessages = endpoint === modelApiFormats.anthropic.path;
    const answer = isMessages ? finishBrokenAnswer(response, call) : response;
    const watcher = isAuxiliary ? undefined : watchAnswer(route, body);
    const tracing = trace && { write: trace.write, end: () => trace.end() };
    const taps = [tap, watcher, tracing].filter((each) => each !== undefined);
    await pipeResponse(answer, reply, signal, taps);
  } catch (error) {
    trace?.end(resultOfFailure(error, signal));
    throw error;
  }
}

/** Adds the request to the trace of the running turn, if there is one. */
function traceRequest(
  { route, request }: Exchange,
  body: Buffer,
  isAuxiliary: boolean,
  { turns }: ForwardDeps,
): ModelRequestTrace | undefined {
  const { runtimeScopeId } = route;
  const turnId = turns.getSnapshot(runtimeScopeId)?.turnId;
  // An engine's look at the list of models is no call of a model.
  if (turnId === undefined || request.method !== 'POST') return undefined;
  const turn = { sessionId: runtimeScopeId, runtimeScopeId, turnId };
  const traceparent = request.headers.traceparent?.toString();
  return agentTraceService.modelRequest({ ...turn, traceparent, body, isAuxiliary });
}

/** Repairs what the user's own servers get wrong. The gateway follows the formats. */
async function exchangeBodies(
  route: ProxyRoute,
  endpoint: string,
  body: Buffer<ArrayBuffer>,
  call: UpstreamCall,
): Promise<Response> {
  if (route.upstream.isGateway) return call.post(body);
  const format = modelApiFormatSchema.options.find(
    (name) => modelApiFormats[name].path === endpoint,
  );
  if (!format) return call.post(body);
  route.ownServer ??= await openOwnServer(format);
  return route.ownServer.exchange(body, call);
}

async function openOwnServer(format: ModelApiFormat): Promise<OwnServer> {
  switch (format) {
    case 'anthropic':
      return new (await import('./own-messages-server.ts')).OwnMessagesServer();
    case 'openai':
      return new (await import('./own-chat-server.ts')).OwnChatServer();
    case 'openai_responses':
      return new (await import('./own-responses-server.ts')).OwnResponsesServer();
  }
}

/** Sends one request of an engine with the real credential, and keeps that out of what comes back. */
class UpstreamCall {
  readonly signal: AbortSignal;
  readonly #exchange: Exchange;
  readonly #destination: Destination;
  readonly #deps: ForwardDeps;
  #token = '';

  constructor(exchange: Exchange, destination: Destination, deps: ForwardDeps) {
    this.signal = exchange.signal;
    this.#exchange = exchange;
    this.#destination = destination;
    this.#deps = deps;
  }

  async post(body: Buffer<ArrayBuffer>): Promise<Response> {
    const { route, request } = this.#exchange;
    const target = await route.upstream.resolve(this.#destination.endpoint);
    const send = (current: UpstreamTarget): Promise<Response> => this.#send(current, body);
    const response = await sendWithRenewal(target, send, async () => target.renew?.());
    const { safe, errorText } = await withoutCredential(response, this.#token);
    // An engine's look at the list of models says nothing about its turn.
    if (request.method === 'POST') {
      const failure = { status: safe.status, body: errorText.slice(0, keptErrorLength) };
      route.lastFailure = safe.ok ? undefined : failure;
    }
    return safe;
  }

  reportBrokenAnswer(reason: string): string {
    const error = { type: 'api_error', message: redact(reason, this.#token) };
    const body = JSON.stringify({ type: 'error', error });
    this.#exchange.route.lastFailure = { status: 500, body };
    return body;
  }

  #send(target: UpstreamTarget, body: Buffer<ArrayBuffer>): Promise<Response> {
    const { request, url, signal } = this.#exchange;
    this.#token = target.token;
    return this.#deps.fetch(withQuery(target.url, url), {
      method: request.method,
      headers: toHeaders(this.#exchange, target, this.#destination.attribution),
      body: body.length > 0 ? body : undefined,
      // A redirect would carry the credential to another host.
      redirect: 'manual',
      signal,
      ...(!this.#exchange.route.upstream.isGateway && ownServerTimeouts),
    });
  }
}

function readEndpoint({ pathname }: URL, { geminiNative }: ProxyRoute): string {
  const gemini = geminiNative ? parseGeminiModelRequest(pathname) : undefined;
  if (gemini) {
    const method = gemini.stream ? 'streamGenerateContent' : 'generateContent';
    return `models/${encodeURIComponent(gemini.model)}:${method}`;
  }
  const endpoint = /^\/v1\/([\w/-]+)$/.exec(pathname)?.[1];
  if (endpoint) return endpoint;
  throw new ModelProxyRequestError(404, 'NOT_FOUND', 'The model proxy does not serve this path');
}

function attribute({ route, request }: Exchange, { turns }: ForwardDeps): Record<string, string> {
  const executionId = request.headers[AUXILIARY_EXECUTION_HEADER];
  const headers = {
    ...turns.getSnapshot(route.runtimeScopeId)?.headers,
    ...(executionId !== undefined && chargeAuxiliaryCall(route, String(executionId))),
  };
  return route.upstream.isGateway ? headers : {};
}

async function readBody(request: IncomingMessage): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > maxRequestBytes) {
      throw new ModelProxyRequestError(413, 'REQUEST_TOO_LARGE', 'The model request is too large');
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

function withQuery(address: string, { searchParams }: URL): URL {
  const url = new URL(address);
  for (const [name, value] of searchParams) {
    // Gemini clients may send the local key here.
    if (name !== 'key') url.searchParams.append(name, value);
  }
  return url;
}

function toHeaders(
  { request, localKey, route }: Exchange,
  target: UpstreamTarget,
  attribution: Record<string, string>,
): Headers {
  const upstream = { headers: { ...attribution, ...target.headers } };
  const headers = new Headers();
  const built = buildUpstreamHeaders(request, upstream, target, localKey, route.sessionId);
  for (const [name, values] of built) {
    for (const value of [values].flat()) headers.append(name, value);
  }
  if (!target.token) for (const name of ['authorization', 'x-api-key']) headers.delete(name);
  return headers;
}

function redact(text: string, token: string): string {
  return token.length < minSecretLength ? text : text.replaceAll(token, '[API key]');
}

/** Servers repeat request headers in their own headers and errors, which would hand the credential to the engine. */
async function withoutCredential(
  response: Response,
  token: string,
): Promise<{ safe: Response; errorText: string }> {
  const { status, ok, body } = response;
  const headers = new Headers();
  for (const [name, value] of response.headers) headers.append(name, redact(value, token));
  if (ok || !body) return { safe: new Response(body, { status, headers }), errorText: '' };
  const bytes = await readBoundedBody(response, maxErrorBytes);
  const errorText = redact(Buffer.from(bytes).toString(), token);
  headers.delete('content-length');
  // A date counts as too long, because it is seldom meant for a short wait.
  const isShortWait = Number(headers.get('retry-after')) <= maxRetryAfterSeconds;
  if (!isShortWait) for (const name of ['retry-after', 'retry-after-ms']) headers.delete(name);
  return { safe: new Response(errorText, { status, headers }), errorText };
}
