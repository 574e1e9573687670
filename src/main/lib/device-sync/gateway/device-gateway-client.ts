import { createPublicKey, verify } from 'node:crypto';
import * as z from 'zod';
import { sendWithTokenRecovery, type TokenSource } from '#main/auth/api/api-session.ts';
import { type OpenSocket, ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
import { OperationAckTracker } from '#shared/async/operation-ack-tracker.ts';
import {
  type DeviceAccess,
  type DeviceDescription,
  type DeviceFrame,
  type Discovery,
  discoveryPayloadSchema,
  discoverySchema,
  GATEWAY_CLOSE_CODE,
  type GatewayFrame,
  gatewayFrameSchema,
  MAX_GATEWAY_FRAME_BYTES,
  MAX_GATEWAY_PAYLOAD_BYTES,
  type OperationError,
  refusalSchema,
} from '#shared/device-sync/gateway-frames.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GatewayDiscovery } from '#shared/profile/deployments.ts';
import { GatewayError } from './gateway-error.ts';

export type GatewayState = 'registering' | 'ready' | 'backoff' | 'auth_suspended' | 'terminated';

export type GatewayEvent =
  | {
      kind: 'state';
      state: GatewayState;
      terminateCode?: string;
      terminateDetail?: string;
      retryInMs?: number;
    }
  | { kind: 'registered' }
  | { kind: 'degraded'; degradeKind: string };

/** A push as the gateway delivers it. */
export interface Downlink {
  mid: string;
  /** A push pack. */
  payload: Uint8Array;
}

/** Carries out an operation on this computer's sessions for one of the user's other devices. */
export type RequestHandler = (
  method: string,
  params: unknown,
  signal: AbortSignal,
) => Promise<unknown>;

export interface DeviceGatewayClientOptions {
  discovery: GatewayDiscovery;
  fetch: typeof fetch;
  tokens: TokenSource;
  device: DeviceDescription;
  onEvent: (event: GatewayEvent) => void;
  /** Returns 200 for a push that was taken, 400 for a malformed one, and 503 for one that is wanted again. */
  onPush: (downlink: Downlink) => { status: 200 | 400 | 503 };
  onRequest: RequestHandler;
  firstRetryMs?: number;
  log: CategoryLogger;
}

interface CallOptions {
  timeoutMs?: number;
  signal?: AbortSignal;
}

type Answer = Extract<GatewayFrame, { type: 'answer' }>;

const discoveryTimeoutMs = 15_000;
const callTimeoutMs = 30_000;
const maxRetryMs = 30_000;
const rememberedPushes = 200;

/**
 * Keeps this computer connected to the device gateway until it is closed. The user's other devices reach the computer over
 * this connection.
 */
export class DeviceGatewayClient {
  /** Set once the client will not connect again. */
  unavailable = false;
  readonly #options: DeviceGatewayClientOptions;
  readonly #socket: ReconnectingSocket;
  readonly #calls = new OperationAckTracker<Answer>();
  /** The operations that other devices wait for. */
  readonly #requests = new Map<number, AbortController>();
  /** The answers to the last pushes, which arrive again if an answer was lost. */
  readonly #pushes = new Map<string, 200 | 400>();
  #device: DeviceDescription;
  #state: GatewayState = 'registering';
  #lastCall = 0;
  #closeCode: number | undefined;

  constructor(options: DeviceGatewayClientOptions) {
    const { log, firstRetryMs = 1000 } = options;
    this.#options = options;
    this.#device = options.device;
    this.#socket = new ReconnectingSocket({
      connect: (open) => this.#connect(open),
      onOpen: () => {
        this.#become({ state: 'registering' });
        this.#send({ type: 'register', device: this.#device });
      },
      onMessage: (data, reply) => this.#receive(data, reply),
      getBackoff: (_retries, closeCode) => {
        this.#closeCode = closeCode;
        return { firstMs: firstRetryMs, maxMs: maxRetryMs, spread: [0.75, 1.25] };
      },
      onRetry: ({ delayMs, error }) => this.#retry(delayMs, error),
      isFinal: isAuthError,
      onFailed: () => {
        this.#disconnect();
        this.unavailable = true;
        this.#become({ state: 'auth_suspended' });
      },
      log,
    });
  }

  start(): void {
    this.#socket.start();
  }

  getState(): GatewayState {
    return this.#state;
  }

  setDeviceName(name: string): void {
    this.#describe({ name });
  }

  /** Says what other devices may do on this computer. */
  setAccess(access: DeviceAccess): void {
    this.#describe(access);
  }

  /** Calls a service of the gateway. Throws a `GatewayError` unless it answers with success. */
  async call(
    route: string,
    payload: Uint8Array,
    { timeoutMs = callTimeoutMs, signal }: CallOptions = {},
  ): Promise<{ status: number; payload: Buffer }> {
    signal?.throwIfAborted();
    if (this.#state === 'terminated') throw new GatewayError('TERMINATED', 'The gateway has ended');
    if (this.#state !== 'ready') throw new GatewayError('NOT_CONNECTED', 'Not connected');
    if (payload.length > MAX_GATEWAY_PAYLOAD_BYTES)
      throw new GatewayError('INVALID', 'The request is too large', { upstreamStatus: 413 });
    const id = ++this.#lastCall;
    const stop = (): void => void this.#calls.reject(id, signal?.reason as Error);
    signal?.addEventListener('abort', stop, { once: true });
    try {
      const answer = this.#calls.add(id, timeoutMs, `${route} timed out`);
      this.#send({ type: 'call', id, route, payload: Buffer.from(payload).toString('base64') });
      return toResult(route, await answer);
    } finally {
      signal?.removeEventListener('abort', stop);
    }
  }

  /** Ends the connection at once. */
  stop(reason: string): void {
    this.#options.log.debug('Stopping the gateway client', { reason });
    this.unavailable = true;
    this.#socket.stop(1000, reason);
    this.#disconnect();
    if (this.#state !== 'terminated') this.#state = 'backoff';
  }

  async close(): Promise<void> {
    this.stop('closed');
  }

  async #connect(open: OpenSocket): ReturnType<OpenSocket> {
    const { tokens } = this.#options;
    const address = await this.#discover();
    const token = await tokens.ensureFreshAccessToken({});
    if (token === null) throw new GatewayError('AUTH', 'Nobody is signed in');
    const shakeHands = (current: string) => open(address, { Authorization: `Bearer ${current}` });
    const answer = await sendWithTokenRecovery(tokens, token, shakeHands);
    if (answer.status === 401 || answer.status === 403)
      throw new GatewayError('AUTH', 'The gateway rejects the sign-in');
    return answer;
  }

  async #discover(): Promise<string> {
    const { discovery, fetch } = this.#options;
    const signal = AbortSignal.timeout(discoveryTimeoutMs);
    const response = await fetch(discovery.url, { signal });
    if (!response.ok) throw new Error(`The gateway lookup has failed with ${response.status}`);
    return openDiscovery(discoverySchema.parse(await response.json()), discovery);
  }

  #describe(change: Partial<DeviceDescription>): void {
    this.#device = { ...this.#device, ...change };
    // Without a connection, the next one begins with this.
    this.#send({ type: 'register', device: this.#device });
  }

  #retry(retryInMs: number, error: unknown): void {
    if (error)
      this.#options.log.info('Failed to connect to the gateway', { error: errorMessage(error) });
    this.#disconnect();
    if (this.#closeCode !== GATEWAY_CLOSE_CODE.removed)
      return this.#become({ state: 'backoff', retryInMs });
    this.unavailable = true;
    this.#socket.stop();
    const terminateDetail = 'The user has removed this computer';
    this.#become({ state: 'terminated', terminateCode: 'DEVICE_REMOVED', terminateDetail });
  }

  /** Fails whatever waits for an answer, because none can arrive over another connection. */
  #disconnect(): void {
    this.#calls.clear(new GatewayError('CONNECTION_LOST', 'The connection was lost'));
    for (const request of this.#requests.values()) request.abort();
    this.#requests.clear();
  }

  #receive(data: string | Buffer, reply: (text: string) => void): void {
    const isText = typeof data === 'string' && data.length <= MAX_GATEWAY_FRAME_BYTES;
    const frame = isText ? gatewayFrameSchema.safeParse(parseJson(data)).data : undefined;
    if (!frame) {
      this.#options.log.warn('Ignored an invalid frame of the gateway');
      this.#options.onEvent({ kind: 'degraded', degradeKind: 'invalid_frame' });
      return;
    }
    const answer = (response: DeviceFrame): void => reply(JSON.stringify(response));
    if (frame.type === 'registered') this.#noteRegistered();
    // The answer may come after the caller has stopped waiting.
    else if (frame.type === 'answer') this.#calls.resolve(frame.id, frame);
    else if (frame.type === 'cancel') this.#requests.get(frame.id)?.abort();
    else if (frame.type === 'push') answer(this.#take(frame));
    else void this.#serve(frame).then(answer);
  }

  #noteRegistered(): void {
    // Changes of the description are confirmed in the same way.
    if (this.#state === 'ready') return;
    this.#become({ state: 'ready' });
    this.#options.onEvent({ kind: 'registered' });
  }

  #take({ mid, payload }: { mid: string; payload: string }): DeviceFrame {
    const known = this.#pushes.get(mid);
    if (known) return { type: 'ack', mid, status: known };
    const { status } = this.#options.onPush({ mid, payload: Buffer.from(payload, 'base64') });
    if (status !== 503) this.#pushes.set(mid, status);
    const [oldest = ''] = this.#pushes.keys();
    if (this.#pushes.size > rememberedPushes) this.#pushes.delete(oldest);
    return { type: 'ack', mid, status };
  }

  async #serve({
    id,
    method,
    params,
  }: Extract<GatewayFrame, { type: 'request' }>): Promise<DeviceFrame> {
    const request = new AbortController();
    this.#requests.set(id, request);
    try {
      const result = await this.#options.onRequest(method, params, request.signal);
      const response: DeviceFrame = { type: 'response', id, result };
      if (Buffer.byteLength(JSON.stringify(response)) <= MAX_GATEWAY_FRAME_BYTES) return response;
      const error = { code: 'UNAVAILABLE', reason: 'RESPONSE_TOO_LARGE', message: 'Too large' };
      return { type: 'response', id, error };
    } catch (error) {
      const known = operationErrorSchema.safeParse(error).data;
      if (!known)
        this.#options.log.warn(`Failed to serve ${method}`, { error: errorMessage(error) });
      return { type: 'response', id, error: known ?? internalError };
    } finally {
      if (this.#requests.get(id) === request) this.#requests.delete(id);
    }
  }

  #send(frame: DeviceFrame): void {
    this.#socket.send(JSON.stringify(frame));
  }

  #become(change: Omit<Extract<GatewayEvent, { kind: 'state' }>, 'kind'>): void {
    this.#state = change.state;
    this.#options.onEvent({ kind: 'state', ...change });
  }
}

/** What an error may tell other devices. The texts of unexpected errors stay here. */
const operationErrorSchema: z.ZodType<OperationError> = z.object({
  code: z.string(),
  reason: z.string(),
  message: z.string(),
  details: z.record(z.string(), z.string()).optional(),
});

const internalError = { code: 'INTERNAL', reason: 'INTERNAL', message: 'The operation has failed' };

function isAuthError(error: unknown): boolean {
  return error instanceof GatewayError && error.code === 'AUTH';
}

function toResult(
  route: string,
  { status, payload: text, retry_after_ms: retryAfterMs }: Answer,
): { status: number; payload: Buffer } {
  const payload = Buffer.from(text, 'base64');
  if (status >= 200 && status < 300) return { status, payload };
  const upstreamCode = refusalSchema.safeParse(parseJson(payload.toString())).data?.code;
  throw new GatewayError('UPSTREAM', `${route} has failed with ${status}`, {
    upstreamStatus: status,
    upstreamCode,
    retryAfterMs,
    payload,
  });
}

/** Returns the gateway's address. Throws unless the gateway has signed the answer, which another server could forge. */
export function openDiscovery(
  { payload: text, signature, key_id: keyId }: Discovery,
  { publicKeyB64, keyId: expectedKeyId }: GatewayDiscovery,
  now = Date.now(),
): string {
  const x = Buffer.from(publicKeyB64, 'base64').toString('base64url');
  const key = createPublicKey({ key: { kty: 'OKP', crv: 'Ed25519', x }, format: 'jwk' });
  const payload = Buffer.from(text, 'base64');
  const isSigned = verify(null, payload, key, Buffer.from(signature, 'base64'));
  if (keyId !== expectedKeyId || !isSigned)
    throw new Error('The address of the gateway is not signed by the gateway');
  const { sockets, expires_at: expiresAt } = discoveryPayloadSchema.parse(
    parseJson(payload.toString()),
  );
  if (expiresAt <= now) throw new Error('The address of the gateway has expired');
  return sockets[0]!;
}
