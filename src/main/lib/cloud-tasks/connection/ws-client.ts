import { type OpenSocket, ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
import type { Backoff } from '#shared/async/backoff.ts';
import { OperationAckTracker } from '#shared/async/operation-ack-tracker.ts';
import {
  CHANNEL,
  CLOSE_CODE,
  type Frame,
  HEARTBEAT,
  PING_INTERVAL_MS,
  PONG_TIMEOUT_MS,
} from '#shared/cloud-sessions/protocol.ts';
import { RpcError } from '#shared/embedded-apps/errors.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

export type ConnectionState = 'disconnected' | 'connecting' | 'connected' | 'reconnecting';

/** A JSON-RPC message that has not been checked. */
export type Payload = Record<string, unknown>;

/** Describes an attempt to connect, for diagnostics. */
export interface ConnectAttempt {
  attemptId: string;
  attemptNo: number;
  /** How many attempts have failed since the last connection. */
  reconnectAttempt: number;
  isReconnect: boolean;
  startedAt: number;
  schemaVersion: 1;
  finishedAt?: number;
  connectDuration?: number;
  error?: string;
}

export interface ReconnectOptions {
  enabled?: boolean;
  baseDelay?: number;
  maxDelay?: number;
  maxRetries?: number;
}

export interface WsClientOptions {
  /** Called for each connection. Finds the credential and connects with `open`. */
  connect: (open: OpenSocket) => ReturnType<OpenSocket>;
  /** Tests for an error after which no attempt to connect can succeed. */
  isFinal?: (error: unknown) => boolean;
  onState: (state: ConnectionState) => void;
  /** Receives the gateway's notifications about the connection, and responses that nobody waits for. */
  onControl?: (payload: Payload) => void;
  /** Receives events, notifications, and responses that nobody waits for. */
  onData: (payload: Payload) => void;
  /** Receives the gateway's own requests. */
  onDataRequest?: (payload: Payload) => void;
  /** Called when no other attempt to connect follows. */
  onError?: (error: unknown) => void;
  onConnectAttempt?: (attempt: ConnectAttempt) => void;
  onConnectSuccess?: (attempt: ConnectAttempt) => void;
  onConnectFailure?: (attempt: ConnectAttempt) => void;
  reconnect?: ReconnectOptions;
  heartbeat?: { intervalMs?: number; timeoutMs?: number };
  log: CategoryLogger;
}

const connectTimeoutMs = 30_000;
const busyServerDelayMs = 5000;
const rememberedResponses = 200;

/** Returns the delays between attempts to connect, which depend on how the last connection ended. */
export function getReconnectBackoff(
  retries: number,
  closeCode?: number,
  { baseDelay = 1000, maxDelay = 30_000 }: ReconnectOptions = {},
): Backoff {
  const range = { maxMs: maxDelay, spread: [0.75, 1.25] } as const;
  // A server that restarts again and again is not asked without a pause.
  if (closeCode === CLOSE_CODE.SERVER_RESTART && retries === 0) return { firstMs: 0, ...range };
  const isBusy = closeCode === CLOSE_CODE.RATE_LIMITED || closeCode === CLOSE_CODE.TOKEN_EXPIRED;
  return { firstMs: isBusy ? busyServerDelayMs : baseDelay, ...range };
}

/** Carries JSON-RPC messages over one connection to the cloud gateway, which it keeps open. */
export class WsClient {
  readonly #options: WsClientOptions;
  readonly #requests = new OperationAckTracker<unknown>();
  readonly #opening = new OperationAckTracker();
  /** The ids of the last requests that were answered. */
  readonly #answered = new Set<unknown>();
  #socket: ReconnectingSocket | undefined;
  #connected: Promise<void> | undefined;
  #state: ConnectionState = 'disconnected';
  #attempt: ConnectAttempt | undefined;
  #attempts = 0;
  #failures = 0;
  #wasConnected = false;

  constructor(options: WsClientOptions) {
    this.#options = options;
  }

  get state(): ConnectionState {
    return this.#state;
  }

  isConnected(): boolean {
    return this.#state === 'connected' && this.#socket?.isOpen === true;
  }

  /**
   * Resolves when the connection is open. Throws if the next attempt fails, while others follow in the background until
   * `disconnect`.
   */
  connect(): Promise<void> {
    if (this.isConnected()) return Promise.resolve();
    const connected = (this.#connected ??= this.#waitForOpen());
    if (!this.#socket) {
      this.#socket = this.#createSocket();
      this.#socket.start();
    } else if (this.#state === 'reconnecting') this.#socket.reconnect();
    return connected;
  }

  disconnect(code: number = CLOSE_CODE.SESSION_END, reason?: string): void {
    const socket = this.#socket;
    this.#socket = undefined;
    socket?.stop(code, reason);
    this.#wasConnected = false;
    this.#end(new Error('Disconnected'));
    this.#setState('disconnected');
  }

  /** Replaces a connection that can no longer be trusted. */
  forceClose(): void {
    this.#socket?.reconnect();
  }

  /** Returns the result of a prepared request. Throws an `RpcError` if the gateway refuses it. */
  async sendRequest(
    frame: Frame,
    id: number,
    { ms, message = `Request ${id} timed out` }: { ms?: number; message?: string } = {},
  ): Promise<unknown> {
    if (!this.isConnected()) throw new Error('WebSocket not open');
    const answer = this.#requests.add(id, ms, message);
    this.#socket?.send(JSON.stringify(frame));
    return answer;
  }

  cancelPendingRequest(id: number): void {
    this.#requests.reject(id, new Error(`Request ${id} cancelled`));
  }

  #createSocket(): ReconnectingSocket {
    const { connect, isFinal, onError, reconnect = {}, heartbeat, log } = this.#options;
    const socket = new ReconnectingSocket({
      connect: (open) => {
        this.#setState('connecting');
        this.#beginAttempt();
        return connect(open);
      },
      onOpen: () => {
        this.#failures = 0;
        this.#wasConnected = true;
        this.#endAttempt();
        this.#setState('connected');
        this.#opening.resolve('open');
      },
      onMessage: (data, reply) => this.#receive(data.toString(), reply),
      onRetry: ({ attempt, delayMs, error }) => {
        if (error) {
          this.#failures += 1;
          log.warn('[WsClient] Reconnect failed:', { error: errorMessage(error) });
        }
        this.#end(error ?? new Error('Disconnected'));
        if (reconnect.enabled === false) return this.disconnect();
        log.info(`[WsClient] Reconnecting in ${delayMs}ms (attempt ${attempt})`);
        this.#setState('reconnecting');
      },
      onFailed: (error) => {
        this.#socket = undefined;
        this.#end(error);
        this.#setState('disconnected');
        onError?.(isFinal?.(error) ? error : new Error('Max reconnect retries exceeded'));
      },
      isFinal,
      maxAttempts: reconnect.maxRetries,
      getBackoff: (retries, closeCode) => getReconnectBackoff(retries, closeCode, reconnect),
      heartbeat: {
        intervalMs: heartbeat?.intervalMs ?? PING_INTERVAL_MS,
        timeoutMs: heartbeat?.timeoutMs ?? PONG_TIMEOUT_MS,
        ping: () => socket.send(toControl(HEARTBEAT.ping)),
        onSilent: () => log.warn('[WsClient] Pong timeout — connection dead'),
      },
      log,
    });
    return socket;
  }

  #waitForOpen(): Promise<void> {
    const connected = this.#opening.add('open', connectTimeoutMs, 'WebSocket connect timed out');
    const forget = (): void => (this.#connected = undefined);
    connected.then(forget, forget);
    return connected;
  }

  #setState(state: ConnectionState): void {
    if (state === this.#state) return;
    this.#state = state;
    this.#options.onState(state);
  }

  /** Fails everything that waits for the connection, because no answer can arrive on another one. */
  #end(reason: unknown): void {
    const error = reason instanceof Error ? reason : new Error(errorMessage(reason));
    this.#endAttempt(error);
    this.#opening.clear(error);
    this.#requests.clear(new Error('Disconnected'));
  }

  #beginAttempt(): void {
    const startedAt = Date.now();
    const attemptNo = ++this.#attempts;
    this.#attempt = {
      attemptId: `${startedAt}-${attemptNo}`,
      attemptNo,
      reconnectAttempt: this.#failures,
      isReconnect: this.#failures > 0 || this.#wasConnected,
      startedAt,
      schemaVersion: 1,
    };
    this.#report('onConnectAttempt', this.#attempt);
  }

  #endAttempt(error?: Error): void {
    const attempt = this.#attempt;
    if (!attempt) return;
    this.#attempt = undefined;
    const finishedAt = Date.now();
    const connectDuration = finishedAt - attempt.startedAt;
    const record = { ...attempt, finishedAt, connectDuration, error: error?.message };
    this.#report(error ? 'onConnectFailure' : 'onConnectSuccess', record);
  }

  #report(
    callback: 'onConnectAttempt' | 'onConnectSuccess' | 'onConnectFailure',
    attempt: ConnectAttempt,
  ): void {
    try {
      this.#options[callback]?.(attempt);
    } catch (error) {
      this.#options.log.warn(`[WsClient] ${callback} callback error:`, {
        error: errorMessage(error),
      });
    }
  }

  #receive(text: string, reply: (text: string) => void): void {
    const { log } = this.#options;
    const frame = parseJson(text);
    if (!isRecord(frame)) return log.warn('[WsClient] Non-JSON message received');
    const { type, payload } = frame;
    if (!isRecord(payload)) return log.warn('[WsClient] Message missing payload');
    if (type === CHANNEL.control) this.#receiveControl(payload, reply);
    else if (type === CHANNEL.data) this.#receiveData(payload);
    else log.warn('[WsClient] Unknown message type:', { type });
  }

  #receiveControl(payload: Payload, reply: (text: string) => void): void {
    const { onControl, log } = this.#options;
    // The socket takes every frame as a sign of life.
    if (payload.method === HEARTBEAT.pong) return;
    if (payload.method === HEARTBEAT.ping) reply(toControl(HEARTBEAT.pong));
    else if (isResponse(payload)) {
      if (!this.#settle(payload)) onControl?.(payload);
    } else if (payload.method !== undefined) onControl?.(payload);
    else log.warn('[WsClient] Unrecognized control payload');
  }

  #receiveData(payload: Payload): void {
    const { onData, onDataRequest, log } = this.#options;
    const { id, method } = payload;
    // An event keeps the form of the request or response that was logged.
    if (isEvent(payload)) onData(payload);
    else if (id !== undefined && method !== undefined) onDataRequest?.(payload);
    else if (isResponse(payload)) {
      if (!this.#settle(payload)) onData(payload);
    } else if (method !== undefined || hasOutcome(payload)) onData(payload);
    else log.warn('[WsClient] Unrecognized data payload');
  }

  /** Returns whether a request waited for the response. */
  #settle({ id, result, error }: Payload): boolean {
    const { log } = this.#options;
    const requestId = id as number;
    const isKnown = isRecord(error)
      ? this.#requests.reject(requestId, toRpcError(error))
      : this.#requests.resolve(requestId, result);
    if (isKnown) {
      this.#answered.add(id);
      const [oldest] = this.#answered;
      if (this.#answered.size > rememberedResponses) this.#answered.delete(oldest);
    } else if (this.#answered.has(id))
      log.debug('[WsClient] Ignoring duplicate response for id:', { id });
    else log.warn('[WsClient] Received response for unknown id:', { id });
    return isKnown;
  }
}

function toControl(method: string): string {
  return JSON.stringify({ type: CHANNEL.control, payload: { jsonrpc: '2.0', method } });
}

function hasOutcome({ result, error }: Payload): boolean {
  return result !== undefined || error !== undefined;
}

function isResponse(payload: Payload): boolean {
  return payload.id !== undefined && payload.method === undefined && hasOutcome(payload);
}

function isEvent({ _meta: meta }: Payload): boolean {
  return isRecord(meta) && meta.event_id !== undefined && meta.seq_id !== undefined;
}

function toRpcError({ code, message, data }: Payload): RpcError {
  return new RpcError(Number(code), String(message), data);
}
