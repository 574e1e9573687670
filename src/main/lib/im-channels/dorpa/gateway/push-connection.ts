import { once } from 'node:events';
import { WebSocket } from 'ws';
import * as z from 'zod';
import { onEffectiveProxyChanged } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { extractNetworkCause } from '../../framework/platform-adapter/network-cause.ts';
import type { DorpaGateway } from './dorpa-gateway.ts';

const messageSchema = z.object({
  type: z.string(),
  headers: z.object({ topic: z.string(), messageId: z.string() }),
  /** A record, or its JSON text. */
  data: z.unknown(),
});

export type PushedMessage = z.infer<typeof messageSchema>;

interface Deps {
  gateway: Pick<DorpaGateway, 'ensureGatewaySession' | 'baseUrl' | 'forget'>;
  /** Handles a message. If it throws, the gateway delivers the message again. */
  onMessage: (message: PushedMessage) => Promise<void>;
  report: (status: 'connecting' | 'connected') => void;
  log: CategoryLogger;
  baseDelayMs?: number;
}

const maxDelayMs = 60_000;
const handshakeTimeoutMs = 15_000;
const pingIntervalMs = 30_000;

/** The connection over which the gateway delivers the robot's messages. It reconnects until it is stopped. */
export class DorpaPushConnection {
  readonly #deps: Deps;
  readonly #stop = linkedAbort();
  readonly #stopFollowingProxy: Dispose;
  #socket?: WebSocket;
  #timer?: NodeJS.Timeout;
  #attempt = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#stopFollowingProxy = onEffectiveProxyChanged(() => this.#socket?.terminate());
  }

  /** Throws if the gateway can't be reached. */
  async connect(): Promise<void> {
    const { gateway, report, log } = this.#deps;
    const { signal } = this.#stop;
    report('connecting');
    const { gatewaySessionToken } = await gateway.ensureGatewaySession();
    signal.throwIfAborted();
    const address = `${gateway.baseUrl.replace(/^http/, 'ws')}/v1/stream`;
    const socket = new WebSocket(address, {
      agent: getWebSocketAgent(address),
      handshakeTimeout: handshakeTimeoutMs,
      headers: { Authorization: `Bearer ${gatewaySessionToken}` },
    });
    this.#socket = socket;
    socket.on('message', (data: Buffer) => void this.#receive(socket, data.toString()));
    // Errors also close the socket.
    socket.on('error', (error) => {
      log.debug('Dorpa connection error', { cause: extractNetworkCause(error) });
    });
    try {
      await once(socket, 'open', { signal });
    } catch (error) {
      // The gateway no longer knows the session, so the next attempt begins a new one.
      if (errorMessage(error).endsWith('401')) gateway.forget();
      throw error;
    }
    socket.once('close', () => this.scheduleReconnect());
    this.#watch(socket);
    this.#attempt = 0;
    report('connected');
  }

  stop(): void {
    this.#stop.abort();
    this.#stopFollowingProxy();
    clearTimeout(this.#timer);
    this.#socket?.terminate();
  }

  /** Connects again after a delay that doubles with every failure. */
  scheduleReconnect(): void {
    const { report, log, baseDelayMs = 1000 } = this.#deps;
    if (this.#stop.signal.aborted) return;
    const delayMs = Math.min(baseDelayMs * 2 ** this.#attempt, maxDelayMs);
    this.#attempt++;
    report('connecting');
    log.info('Scheduling dorpa reconnect', { attempt: this.#attempt, delayMs });
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#reconnect(), delayMs);
    this.#timer.unref();
  }

  async #reconnect(): Promise<void> {
    const { log } = this.#deps;
    try {
      await this.connect();
      log.info('Dorpa reconnected successfully');
    } catch (error) {
      if (this.#stop.signal.aborted) return;
      const cause = extractNetworkCause(error);
      log.warn('Dorpa reconnect attempt failed, will retry', { cause });
      this.scheduleReconnect();
    }
  }

  /** Cuts a connection that no longer answers. */
  #watch(socket: WebSocket): void {
    let isAlive = true;
    socket.on('pong', () => {
      isAlive = true;
    });
    const timer = setInterval(() => {
      if (!isAlive) socket.terminate();
      isAlive = false;
      socket.ping();
    }, pingIntervalMs);
    timer.unref();
    socket.once('close', () => clearInterval(timer));
  }

  async #receive(socket: WebSocket, text: string): Promise<void> {
    const message = messageSchema.safeParse(parseJson(text)).data;
    if (!message) return;
    const { messageId } = message.headers;
    let code = 200;
    try {
      await this.#deps.onMessage(message);
    } catch (error) {
      code = 500;
      const cause = extractNetworkCause(error);
      this.#deps.log.warn('Failed to handle a pushed dorpa message', { cause });
    }
    if (socket.readyState === WebSocket.OPEN) {
      socket.send(JSON.stringify({ code, headers: { messageId } }));
    }
  }
}
