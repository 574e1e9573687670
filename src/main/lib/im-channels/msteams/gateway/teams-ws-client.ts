import { once } from 'node:events';
import { WebSocket } from 'ws';
import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type BotCredentials,
  type GatewayDelivery,
  type IncomingFrame,
  incomingFrameSchema,
  type RegisterResult,
} from './frames.ts';
import { GatewayCommands } from './gateway-commands.ts';
import { Registration } from './registration.ts';

export const REGISTER_TIMEOUT_MS = 15_000;
const REFRESH_SESSION_TOKEN_TIMEOUT_MS = 15_000;
const RECONNECT_BASE_DELAY_MS = 1000;
const RECONNECT_MAX_DELAY_MS = 60_000;
const WS_HEARTBEAT_INTERVAL_MS = 25_000;
const WS_PONG_TIMEOUT_MS = 60_000;
const maxReconnectAttempts = 10;
const handshakeTimeoutMs = 15_000;

export type TeamsWsStatus = 'connecting' | 'registered' | 'register_failed' | 'failed';

interface Options {
  url: string;
  gatewaySessionToken: string;
  credentials: BotCredentials;
  instanceId: string;
  log: CategoryLogger;
  /** Returns a new session token, or undefined if there is none. */
  refreshSessionToken?: () => Promise<string | undefined>;
  onStatus?: (status: TeamsWsStatus, detail?: string) => void;
  /** If it throws, the gateway delivers again. */
  onDelivery: (delivery: GatewayDelivery) => Promise<void>;
  reconnectBaseDelayMs?: number;
}

/** The connection to the gateway, over which a Teams bot's messages come and go. */
export class TeamsWsClient extends GatewayCommands {
  readonly #options: Options;
  readonly #registration: Registration;
  #gatewaySessionToken: string;
  #reconnectAttempts = 0;
  #reconnectTimer: NodeJS.Timeout | undefined;
  #heartbeatTimer: NodeJS.Timeout | undefined;
  #pongDeadline = 0;

  constructor(options: Options) {
    const { log, onStatus = () => {} } = options;
    super(log);
    this.#options = options;
    this.#gatewaySessionToken = options.gatewaySessionToken;
    this.#registration = new Registration({ log, report: onStatus });
  }

  /** Connects. A rejected session token is replaced once. */
  async start(): Promise<void> {
    this.stopping = new AbortController();
    await this.#connectWithRefresh();
  }

  /** Closes everything. Every waiting command fails. */
  stop(): void {
    const message = 'WS client stopped';
    this.stopping.abort(new Error(message));
    clearTimeout(this.#reconnectTimer);
    clearInterval(this.#heartbeatTimer);
    this.#registration.fail(message);
    this.failCommands(message);
    const ws = this.ws;
    this.ws = undefined;
    ws?.removeAllListeners();
    // A socket that is still connecting reports its end as an error.
    ws?.on('error', () => {});
    ws?.terminate();
  }

  /** Breaks the connection, so that a new one is made over another proxy. */
  reconnect(): void {
    this.ws?.terminate();
  }

  /** Returns the result of the running registration or, without one, of the next. */
  waitForRegisterAck(): Promise<RegisterResult> {
    return this.#registration.waitForResult(REGISTER_TIMEOUT_MS + 5000);
  }

  async #connectWithRefresh(): Promise<void> {
    const { refreshSessionToken, log } = this.#options;
    try {
      await this.#connectOnce();
    } catch (error) {
      const isRefused = /401|unauthorized/i.test(errorMessage(error));
      if (!isRefused || !refreshSessionToken || this.stopping.signal.aborted) throw error;
      log.info('Teams WS initial connect 401, refreshing session token and retrying once');
      try {
        this.#gatewaySessionToken =
          (await this.#refreshWithTimeout(refreshSessionToken)) ?? this.#gatewaySessionToken;
      } catch (reason) {
        log.warn('Teams WS initial 401 session refresh failed', { error: errorMessage(reason) });
        throw error;
      }
      if (this.stopping.signal.aborted) throw error;
      await this.#connectOnce();
    }
  }

  async #refreshWithTimeout(
    refresh: () => Promise<string | undefined>,
  ): Promise<string | undefined> {
    const timeoutMs = REFRESH_SESSION_TOKEN_TIMEOUT_MS;
    try {
      return await withDeadline(timeoutMs, refresh);
    } catch (error) {
      if (!(error instanceof DeadlineError)) throw error;
      throw new Error(`Teams WS session token refresh timeout (${timeoutMs}ms)`, { cause: error });
    }
  }

  async #connectOnce(): Promise<void> {
    const { url, log, onStatus } = this.#options;
    onStatus?.('connecting');
    const ws = new WebSocket(url, {
      agent: getWebSocketAgent(url),
      handshakeTimeout: handshakeTimeoutMs,
      headers: { authorization: `Bearer ${this.#gatewaySessionToken}` },
      followRedirects: false,
    });
    this.ws = ws;
    ws.on('message', (data: Buffer) => void this.#receive(ws, data.toString()));
    // `once` rejects with an error during the handshake. Later ones are followed by "close".
    ws.on('error', (error) => log.debug('Teams WS error', { error: errorMessage(error) }));
    await once(ws, 'open', { signal: this.stopping.signal });
    ws.once('close', () => this.#onClose());
    this.#startHeartbeat(ws);
    this.#register();
  }

  #onClose(): void {
    const reason = 'WS disconnected';
    clearInterval(this.#heartbeatTimer);
    this.#registration.fail(reason);
    this.failCommands(reason);
    this.#scheduleReconnect(reason);
  }

  #scheduleReconnect(reason: string): void {
    const { log, onStatus, reconnectBaseDelayMs = RECONNECT_BASE_DELAY_MS } = this.#options;
    if (this.stopping.signal.aborted) return;
    const attempts = this.#reconnectAttempts;
    if (attempts >= maxReconnectAttempts) {
      log.error('Teams WS reconnect attempts exhausted', { attempts, limit: maxReconnectAttempts });
      onStatus?.('failed', reason);
      return;
    }
    const delayMs = Math.min(reconnectBaseDelayMs * 2 ** attempts, RECONNECT_MAX_DELAY_MS);
    this.#reconnectAttempts++;
    log.info('Teams WS scheduling reconnect', { attempt: this.#reconnectAttempts, delayMs });
    this.#reconnectTimer = setTimeout(() => void this.#reconnectNow(), delayMs).unref();
  }

  async #reconnectNow(): Promise<void> {
    if (this.stopping.signal.aborted) return;
    try {
      await this.#connectWithRefresh();
    } catch (error) {
      const reason = errorMessage(error);
      const attempt = this.#reconnectAttempts;
      this.log.warn('Teams WS reconnect attempt failed', { error: reason, attempt });
      this.#scheduleReconnect(reason);
    }
  }

  #startHeartbeat(ws: WebSocket): void {
    clearInterval(this.#heartbeatTimer);
    this.#pongDeadline = Date.now() + WS_PONG_TIMEOUT_MS;
    this.#heartbeatTimer = setInterval(() => {
      if (ws.readyState !== WebSocket.OPEN) return;
      if (Date.now() > this.#pongDeadline) {
        this.log.warn('Teams WS pong timeout, forcing reconnect');
        ws.terminate();
      } else {
        this.sendFrame({ type: 'ping' });
      }
    }, WS_HEARTBEAT_INTERVAL_MS).unref();
  }

  #register(): void {
    const { credentials, instanceId } = this.#options;
    const traceId = this.#registration.begin(REGISTER_TIMEOUT_MS);
    try {
      this.sendFrame({ type: 'register', traceId, instanceId, ...credentials });
    } catch (error) {
      this.#registration.fail(errorMessage(error));
    }
  }

  async #receive(ws: WebSocket, text: string): Promise<void> {
    const { data: frame } = incomingFrameSchema.safeParse(parseJson(text));
    if (!frame || ws !== this.ws) return;
    if ('deliveryId' in frame) await this.#deliver(frame);
    else this.#settle(frame);
  }

  async #deliver(delivery: GatewayDelivery): Promise<void> {
    const { onDelivery, log } = this.#options;
    const { deliveryId, type } = delivery;
    try {
      await onDelivery(delivery);
      // The gateway repeats the delivery on the next connection if this one has closed.
      if (this.isOpen()) this.sendFrame({ type: 'delivery_ack', deliveryId });
    } catch (error) {
      log.error('Failed to handle a Teams delivery', { type, error: errorMessage(error) });
    }
  }

  #settle(frame: Exclude<IncomingFrame, GatewayDelivery>): void {
    switch (frame.type) {
      case 'pong':
        this.#pongDeadline = Date.now() + WS_PONG_TIMEOUT_MS;
        break;
      case 'register_ack':
        if (this.#registration.acknowledge(frame)) this.#reconnectAttempts = 0;
        break;
      case 'register_error':
        this.#registration.refuse(frame);
        break;
      case 'ack':
      case 'file_ack':
      case 'approve_pairing_ack':
        this.settleCommand(frame);
    }
  }
}
