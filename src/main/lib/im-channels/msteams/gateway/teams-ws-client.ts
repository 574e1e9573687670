import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { type OpenSocket, ReconnectingSocket } from '#main/lib/network/reconnecting-socket.ts';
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
const WS_HEARTBEAT_INTERVAL_MS = 25_000;
const WS_PONG_TIMEOUT_MS = 20_000;
const maxReconnectAttempts = 10;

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
  protected readonly socket: ReconnectingSocket;
  readonly #options: Options;
  readonly #registration: Registration;
  #gatewaySessionToken: string;

  constructor(options: Options) {
    const { log, onStatus = () => {}, reconnectBaseDelayMs = RECONNECT_BASE_DELAY_MS } = options;
    super(log);
    this.#options = options;
    this.#gatewaySessionToken = options.gatewaySessionToken;
    this.#registration = new Registration({ log, report: onStatus });
    this.socket = new ReconnectingSocket({
      connect: (open) => this.#connect(open),
      onOpen: () => this.#register(),
      onMessage: (data) => void this.#receive(data.toString()),
      onRetry: ({ attempt, delayMs, error }) => {
        if (error) {
          log.warn('Teams WS reconnect attempt failed', { error: errorMessage(error), attempt });
        } else this.#fail('WS disconnected');
        onStatus('connecting');
        log.info('Teams WS scheduling reconnect', { attempt, delayMs });
      },
      onFailed(error) {
        const limit = maxReconnectAttempts;
        log.error('Teams WS reconnect attempts exhausted', { attempts: limit, limit });
        onStatus('failed', errorMessage(error));
      },
      maxAttempts: maxReconnectAttempts,
      firstDelayMs: reconnectBaseDelayMs,
      heartbeat: {
        intervalMs: WS_HEARTBEAT_INTERVAL_MS,
        timeoutMs: WS_PONG_TIMEOUT_MS,
        ping: () => this.socket.send(JSON.stringify({ type: 'ping' })),
        onSilent: () => log.warn('Teams WS pong timeout, forcing reconnect'),
      },
      log,
    });
  }

  /** Connects. A rejected session token is replaced once. */
  start(): Promise<void> {
    this.#options.onStatus?.('connecting');
    return this.socket.connect();
  }

  /** Closes everything. Every waiting command fails. */
  stop(): void {
    const message = 'WS client stopped';
    this.stopping.abort(new Error(message));
    this.socket.stop();
    this.#fail(message);
  }

  /** Returns the result of the running registration or, without one, of the next. */
  waitForRegisterAck(): Promise<RegisterResult> {
    return this.#registration.waitForResult(REGISTER_TIMEOUT_MS + 5000);
  }

  #fail(reason: string): void {
    this.#registration.fail(reason);
    this.failCommands(reason);
  }

  #connect(open: OpenSocket): ReturnType<OpenSocket> {
    const { url } = this.#options;
    return sendWithRenewal(
      this.#gatewaySessionToken,
      (token) => open(url, { authorization: `Bearer ${token}` }),
      () => this.#renewSessionToken(),
    );
  }

  async #renewSessionToken(): Promise<string | undefined> {
    const { refreshSessionToken, log } = this.#options;
    if (!refreshSessionToken || this.stopping.signal.aborted) return undefined;
    log.info('Teams WS initial connect 401, refreshing session token and retrying once');
    const timeoutMs = REFRESH_SESSION_TOKEN_TIMEOUT_MS;
    try {
      this.#gatewaySessionToken =
        (await withDeadline(timeoutMs, refreshSessionToken)) ?? this.#gatewaySessionToken;
      return this.#gatewaySessionToken;
    } catch (reason) {
      const error =
        reason instanceof DeadlineError
          ? `Teams WS session token refresh timeout (${timeoutMs}ms)`
          : errorMessage(reason);
      log.warn('Teams WS initial 401 session refresh failed', { error });
      return undefined;
    }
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

  async #receive(text: string): Promise<void> {
    const { data: frame } = incomingFrameSchema.safeParse(parseJson(text));
    if (!frame) return;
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
        // The socket takes every frame as a sign of life.
        break;
      case 'register_ack':
        this.#registration.acknowledge(frame);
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
