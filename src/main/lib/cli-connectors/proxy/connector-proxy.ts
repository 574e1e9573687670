import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import type { CliServerConfig } from '#main/lib/mcp/connector-service/cli/cli-config.ts';
import {
  cliHttpLimits,
  isTargetUrlAllowed,
} from '#main/lib/mcp/connector-service/cli/http-policy.ts';
import type {
  CliIdentityBinding,
  CliIdentityBindings,
} from '#main/lib/mcp/connector-service/cli/identity-binding.ts';
import type { AuthorizedConnection } from '#main/lib/mcp/connectors/connector-auth.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { CliIdentityTicketOwner } from '#main/lib/mcp/oauth/cli-identity-tickets.ts';
import type { ConnectorAuthorizations } from '#main/lib/mcp/oauth/connector-authorizations.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { TurnReference } from '#main/lib/observability/traces/agent-trace-service.ts';
import type { AgentTurnTrace } from '#main/lib/observability/traces/trace-runtime.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { isSameSecret } from '#platform/system/same-secret.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { redactToolText } from '../service-tools/tool-output.ts';
import { McpSessions } from './mcp-sessions.ts';
import {
  capabilityHeader,
  HttpProxyError,
  readBody,
  requestHeaders,
  sessionHeader,
  sourceIdentityHeader,
  targetUrlHeader,
} from './proxy-request.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName'>;
  bindings: Pick<CliIdentityBindings, 'captureCliIdentityBinding' | 'assertCliIdentityBinding'>;
  authorizations: Pick<ConnectorAuthorizations, 'prepare'>;
  tickets: Pick<CliIdentityTicketOwner, 'issue' | 'resolve' | 'revoke'>;
  /** Returns the tools that the user has switched off, by connector. */
  getDisabledTools: (scope: LocalIdentityScope) => ReadonlyMap<string, readonly string[]>;
  /** Returns the trace of a running turn, if it is recorded. */
  findTrace: (turn: TurnReference) => Pick<AgentTurnTrace, 'traceId' | 'traceparent'> | undefined;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

type Caller = Pick<HostToolCall, 'subChatId' | 'turnId'>;

/** Lets one run of a tool reach the server of its connector. */
export interface ServerLease {
  /** The variables from which the tool learns how to reach the server. */
  env: Record<string, string>;
  /** Must be called when the tool has ended. */
  close: Dispose;
}

interface Lease {
  config: CliServerConfig;
  record: ConnectorRecord;
  binding: CliIdentityBinding;
  caller: Caller;
  ticket: string;
  revocation: AbortController;
  connection?: Promise<AuthorizedConnection>;
}

interface ToolRequest {
  method: string;
  headers: Headers;
  body: Buffer;
  signal: AbortSignal;
}

const maxSearchedBytes = 64 * 1024;
const pathPattern = /^\/cli-connectors\/([0-9a-f]+)\/proxy$/;
/** The body is passed on decoded and in one piece. */
const replacedHeaders = new Set([
  'connection',
  'content-encoding',
  'content-length',
  'transfer-encoding',
]);

/**
 * Forwards the requests of connectors' command-line tools and adds the user's credentials, so that no tool sees a token
 * and none reaches more than its connector may. A tool sends its requests to the address in `NKWORK_CONNECTOR_URL`.
 */
export class CliConnectorProxyService {
  readonly #deps: Deps;
  readonly #leases = new Map<string, Lease>();
  readonly #sessions = new McpSessions();
  #origin: Promise<string> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws if the connector has changed since its tool was prepared. */
  async openLease(
    config: CliServerConfig,
    scope: LocalIdentityScope,
    caller: Caller,
  ): Promise<ServerLease> {
    const { store, bindings, tickets } = this.#deps;
    const { serverName, sourceIdentity } = config;
    const record = store.byName(scope, serverName);
    if (record?.config.url === undefined) return { env: {}, close() {} };
    const binding = bindings.captureCliIdentityBinding(scope, serverName, config);
    this.#origin ??= this.#listen().catch((error: unknown) => {
      // The next tool may find a free port.
      this.#origin = undefined;
      throw error;
    });
    const origin = await this.#origin;
    bindings.assertCliIdentityBinding(binding);
    const { connectorId, configRevision } = binding;
    const ticket = tickets.issue({ identityKey: scope.identityKey, connectorId, configRevision });
    const id = randomBytes(16).toString('hex');
    const revocation = new AbortController();
    this.#leases.set(id, { config, record, binding, caller, ticket, revocation });
    return {
      env: {
        NKWORK_CONNECTOR_URL: `${origin}/cli-connectors/${id}/proxy`,
        NKWORK_CONNECTOR_CAPABILITY: ticket,
        NKWORK_CONNECTOR_SOURCE_IDENTITY: sourceIdentity,
      },
      close: () => this.#revoke(id),
    };
  }

  /** Refuses every further request of the connector's tools, and aborts the current ones. */
  closeServerLeases(serverName: string): void {
    for (const [id, { config }] of this.#leases) {
      if (config.serverName === serverName) this.#revoke(id);
    }
  }

  #revoke(id: string): void {
    const lease = this.#leases.get(id);
    if (!lease) return;
    this.#leases.delete(id);
    this.#deps.tickets.revoke(lease.ticket);
    const message = 'Connector invocation revoked';
    lease.revocation.abort(new HttpProxyError(409, 'authorization_changed', message));
  }

  async #listen(): Promise<string> {
    const server = createServer((incoming, outgoing) => void this.#respond(incoming, outgoing));
    await once(server.listen(0, '127.0.0.1').unref(), 'listening');
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  }

  async #respond(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
    const disconnected = new AbortController();
    outgoing.once('close', () => disconnected.abort());
    try {
      const lease = this.#authenticate(incoming);
      const { response, content } = await this.#serve(lease, incoming, disconnected.signal);
      const headers = Array.from(response.headers).filter(([name]) => !replacedHeaders.has(name));
      outgoing.writeHead(response.status, Object.fromEntries(headers)).end(content);
    } catch (error) {
      const { status, code, message } = toProxyError(error);
      // The tool gets the answer only once its whole request was read.
      incoming.resume();
      outgoing.writeHead(status, { 'content-type': 'application/json' });
      outgoing.end(JSON.stringify({ error: { code, message } }));
    }
  }

  /** Returns the lease that the address names. Throws unless the request comes from its run. */
  #authenticate({ url = '', headers }: IncomingMessage): Lease {
    const [, id = ''] = pathPattern.exec(url) ?? [];
    const lease = this.#leases.get(id);
    if (!lease || headers[sourceIdentityHeader] !== lease.config.sourceIdentity) {
      throw new HttpProxyError(404, 'connector_invocation_not_found');
    }
    const { ticket, config } = lease;
    const isOwn = isSameSecret(ticket, String(headers[capabilityHeader]));
    if (!isOwn || !this.#deps.tickets.resolve(ticket)) {
      const { serverName } = config;
      this.#deps.log.warn('CLI proxy capability does not match established lease', { serverName });
      throw new HttpProxyError(401, 'connector_capability_rejected');
    }
    return lease;
  }

  async #serve(lease: Lease, incoming: IncomingMessage, disconnected: AbortSignal) {
    const { config, revocation } = lease;
    const {
      allowedMethods = ['POST'],
      timeoutMs = cliHttpLimits.timeout_ms,
      maxRequestBytes = cliHttpLimits.max_request_bytes,
      maxResponseBytes = cliHttpLimits.max_response_bytes,
    } = config.httpPolicy ?? {};
    await this.#assertCurrent(lease, disconnected);
    const method = allowedMethods.find((each) => each === incoming.method);
    if (!method) throw new HttpProxyError(405, 'method_not_allowed');
    const headers = requestHeaders(incoming.rawHeaders);
    const target = headers.get(targetUrlHeader)!;
    if (!isTargetUrlAllowed(config, target)) {
      throw new HttpProxyError(403, 'target_url_not_allowed');
    }
    const body = await readBody(incoming, maxRequestBytes);
    const timeout = AbortSignal.timeout(timeoutMs);
    const signal = AbortSignal.any([revocation.signal, disconnected, timeout]);
    try {
      const response = await this.#forward(lease, { method, headers, body, signal });
      const content = await readBoundedBody(response, maxResponseBytes);
      this.#logAnswer(config.serverName, target, response, content);
      await this.#assertCurrent(lease, signal);
      return { response, content };
    } catch (error) {
      revocation.signal.throwIfAborted();
      if (!(error instanceof HttpProxyError)) {
        const fields = { serverName: config.serverName, error: errorMessage(error) };
        this.#deps.log.warn('CLI proxy gateway request failed', fields);
      }
      throw error;
    }
  }

  /** Of what the tool gets, only the reason of a failure is logged. */
  #logAnswer(
    serverName: string,
    target: string,
    { ok, status }: Response,
    content: Uint8Array,
  ): void {
    const { log } = this.#deps;
    const fields = { serverName, target: new URL(target).origin, status, bytes: content.length };
    const text = Buffer.from(content.subarray(0, maxSearchedBytes)).toString();
    const [, event = text] = /^data: (.*)$/m.exec(text) ?? [];
    const message = parseJson(event);
    const reason = ok ? isRecord(message) && message.error : text;
    if (ok && !reason) log.info('CLI proxy forwarded a request', fields);
    else {
      const error = redactToolText(typeof reason === 'string' ? reason : JSON.stringify(reason));
      log.warn('CLI proxy gateway returned an error', { ...fields, error });
    }
  }

  /** Waits while the user's sign-in is being renewed. */
  async #assertCurrent({ binding }: Lease, signal: AbortSignal): Promise<void> {
    try {
      await waitForChatIdentityScope(binding.scope, signal);
      this.#deps.bindings.assertCliIdentityBinding(binding);
    } catch (error) {
      throw new HttpProxyError(409, 'authorization_changed', errorMessage(error));
    }
  }

  async #forward(lease: Lease, { method, headers, body, signal }: ToolRequest): Promise<Response> {
    const { config, record, caller, binding } = lease;
    const { config: server, fetch } = await this.#connect(lease);
    if (server.url === undefined) throw new HttpProxyError(503, 'connector_binding_unavailable');
    const target = headers.get(targetUrlHeader)!;
    const isMcp = config.executionMode === 'managed_mcp_proxy';
    const isGateway = record.config.authType === 'gateway-oauth';
    const address = isMcp || isGateway ? server.url : target;
    // The credentials belong to one server, whatever else the market has published.
    if (new URL(address).origin !== new URL(server.url).origin) {
      throw new HttpProxyError(403, 'target_url_not_allowed');
    }
    if (isGateway) {
      const { subChatId: conversationId, turnId } = caller;
      addTurnHeaders(headers, turnId, this.#deps.findTrace({ conversationId, turnId }));
    } else {
      headers.delete(targetUrlHeader);
      headers.delete(sourceIdentityHeader);
    }
    for (const [name, value] of Object.entries(server.headers ?? {})) headers.set(name, value);
    const options = { method, signal, redirect: 'manual' } as const;
    const send = (content: BodyInit | null, session: string | null = null): Promise<Response> => {
      const all = new Headers(headers);
      if (session !== null) all.set(sessionHeader, session);
      return fetch(address, { ...options, headers: all, body: content });
    };
    if (!isMcp) return send(method === 'GET' ? null : new Uint8Array(body));
    // Servers refuse clients that do not accept both.
    headers.set('accept', 'application/json, text/event-stream');
    const text = body.toString();
    const message = parseJson(text);
    // Some servers read more than strict JSON, such as a text that begins with a byte order mark.
    if (message === undefined) throw new HttpProxyError(400, 'invalid_request_body');
    const messages = [message].flat().filter(isRecord);
    this.#assertToolsEnabled(lease, messages);
    const isHandshake = messages.some(({ method: called }) => called === 'initialize');
    if (isHandshake || headers.has(sessionHeader)) return send(text);
    const { connectorId, configRevision } = binding;
    const key = JSON.stringify([connectorId, configRevision, caller.subChatId, target]);
    return this.#sessions.send(key, text, send);
  }

  #connect(lease: Lease): Promise<AuthorizedConnection> {
    const { record, binding, revocation } = lease;
    const { authorizations, fetch } = this.#deps;
    const { signal } = revocation;
    lease.connection ??= authorizations
      .prepare(binding.scope, record, fetch, { signal })
      .catch((error: unknown) => {
        // The user may sign in while the tool is running.
        lease.connection = undefined;
        throw error;
      });
    return lease.connection;
  }

  #assertToolsEnabled(
    { config: { serverName }, binding: { scope } }: Lease,
    messages: readonly Record<string, unknown>[],
  ): void {
    const disabled = this.#deps.getDisabledTools(scope).get(serverName) ?? [];
    const called = messages.find(
      ({ method, params }) =>
        method === 'tools/call' && isRecord(params) && disabled.includes(String(params.name)),
    );
    if (called) {
      const message = 'The user has switched this tool off in the settings of the connector';
      throw new HttpProxyError(403, 'connector_tool_disabled', message);
    }
  }
}

/** Tells the gateway which turn a request belongs to, in the formats of W3C Baggage and Trace Context. */
function addTurnHeaders(
  headers: Headers,
  turnId: string,
  trace: ReturnType<Deps['findTrace']>,
): void {
  const baggage = [`nuvikwork.request_id=${randomUUID()}`];
  if (/^[\w.:-]{1,256}$/.test(turnId)) baggage.unshift(`nuvikwork.turn_id=${turnId}`);
  const [, traceId] =
    /^00-(?!0{32})([\da-f]{32})-(?!0{16})[\da-f]{16}-[\da-f]{2}$/.exec(trace?.traceparent ?? '') ??
    [];
  if (trace && traceId === trace.traceId) {
    baggage.push(`nuvikwork.trace_id=${traceId}`);
    headers.set('traceparent', trace.traceparent);
  }
  headers.set('baggage', baggage.join(','));
}

function toProxyError(error: unknown): HttpProxyError {
  if (error instanceof HttpProxyError) return error;
  if (errorCode(error) === 'BODY_TOO_LARGE') {
    return new HttpProxyError(502, 'response_body_too_large');
  }
  if (hasErrorCode(error, 'IDENTITY_CONNECTOR_AUTH_REQUIRED')) {
    const message = 'The user has to sign in to this connector first, in the settings';
    return new HttpProxyError(401, 'connector_sign_in_required', message);
  }
  return new HttpProxyError(502, 'gateway_request_failed', 'connector gateway request failed');
}
