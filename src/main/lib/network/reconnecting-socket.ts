import { WebSocket } from 'ws';
import { maxMessageBytes, MessageMeter } from '#main/lib/system/message-meter.ts';
import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { type Backoff, backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { onNetworkReturned } from './network-return.ts';
import { onEffectiveProxyChanged } from './proxy/proxy-snapshot.ts';
import { getWebSocketAgent } from './proxy/web-socket-agent.ts';

/** The server's answer to an attempt to connect. It has a socket if the server accepted. */
interface Handshake {
  status: number;
  socket?: WebSocket;
}

export type OpenSocket = (address: string, headers?: Record<string, string>) => Promise<Handshake>;

type Send = (data: string | Buffer) => void;

interface Options {
  /** Called for each connection. Finds the address and the credential, and connects with `open`. */
  connect: (open: OpenSocket) => Promise<Handshake>;
  /** Called before the first message of each connection. */
  onOpen: () => void;
  /** A text arrives as a string. `reply` sends only over the connection that brought the message. */
  onMessage: (data: string | Buffer, reply: Send) => void;
  /** Called before each new attempt is waited for, with an error unless an open connection has ended. */
  onRetry: (retry: { attempt: number; delayMs: number; error?: unknown }) => void;
  /** Called instead of `onRetry` if no attempt follows. */
  onFailed?: (error: unknown) => void;
  isFinal?: (error: unknown) => boolean;
  /** How many attempts in a row may fail. */
  maxAttempts?: number;
  firstDelayMs?: number;
  /** Replaces the usual delays. Receives the code with which an open connection was closed. */
  getBackoff?: (retries: number, closeCode?: number) => Backoff;
  /** A connection is cut if nothing arrives within `timeoutMs` after a ping. */
  heartbeat?: { intervalMs?: number; timeoutMs?: number; ping?: () => void; onSilent?: () => void };
  log: CategoryLogger;
}

const handshakeTimeoutMs = 15_000;
const longestDelayMs = 60_000;
const stableMs = 10_000;

/**
 * A WebSocket that follows the user's proxy and connects again until it is stopped. After a sleep or a change of
 * network it tests its connection at once. No callback runs after `stop`, or for a message that is too large to be parsed.
 */
export class ReconnectingSocket {
  readonly #options: Options;
  readonly #stopping = new AbortController();
  #socket: WebSocket | undefined;
  #endWait = (): void => {};
  #checkAfterReturn = (): void => {};

  constructor(options: Options) {
    this.#options = options;
  }

  get isOpen(): boolean {
    return this.#socket?.readyState === WebSocket.OPEN;
  }

  /** Resolves when the first connection is open. Throws if it fails, and then makes no other attempt. */
  async connect(): Promise<void> {
    const socket = await this.#open();
    void this.#keepOpen(socket);
  }

  /** Works like `connect`, but neither waits for the first connection nor gives up if it fails. */
  start(): void {
    void this.#keepOpen();
  }

  /** Given a code, an open connection ends with a farewell. */
  stop(closeCode?: number, reason?: string): void {
    this.#stopping.abort();
    if (closeCode !== undefined && this.isOpen) this.#socket?.close(closeCode, reason);
    else this.#socket?.terminate();
  }

  /** Replaces the connection by a new one. */
  reconnect(): void {
    this.#socket?.terminate();
    this.#endWait();
  }

  /** Does nothing without an open connection. */
  readonly send: Send = (data) => {
    if (this.#socket) sendOver(this.#socket, data);
  };

  async #keepOpen(first?: WebSocket): Promise<void> {
    const stopFollowing = [
      onEffectiveProxyChanged(() => this.reconnect()),
      onNetworkReturned(() => {
        this.#checkAfterReturn();
        this.#endWait();
      }),
    ];
    const failure = await this.#repeat(first);
    for (const stop of stopFollowing) stop();
    if (failure) this.#options.onFailed?.(failure.error);
  }

  /** Returns the failure after which no attempt follows, or undefined when stopped. */
  async #repeat(first?: WebSocket): Promise<{ error: unknown } | undefined> {
    const {
      isFinal,
      maxAttempts = Infinity,
      firstDelayMs: firstMs = 1000,
      getBackoff = () => ({ firstMs, maxMs: longestDelayMs, spread: [0.5, 1] }),
      onRetry,
    } = this.#options;
    const { signal } = this.#stopping;
    let socket = first;
    let retries = 0;
    let failures = 0;
    while (!signal.aborted) {
      let error: unknown;
      let closeCode: number | undefined;
      try {
        socket ??= await this.#open();
        failures = 0;
        const openedAt = Date.now();
        closeCode = await this.#serve(socket);
        // A server that cuts each connection at once is asked less and less often.
        if (Date.now() - openedAt > stableMs) retries = 0;
      } catch (reason) {
        error = reason;
        failures += 1;
      }
      if (signal.aborted) break;
      if (failures === maxAttempts || (error && isFinal?.(error))) return { error };
      socket = undefined;
      const delayMs = Math.round(backoffDelay(retries, getBackoff(retries, closeCode)));
      onRetry({ attempt: retries + 1, delayMs, error });
      retries = (await this.#wait(delayMs)) ? retries + 1 : 0;
    }
    return undefined;
  }

  /** Returns false if the wait has ended early. */
  async #wait(delayMs: number): Promise<boolean> {
    const { signal, abort } = linkedAbort(this.#stopping.signal);
    this.#endWait = abort;
    return delay(delayMs, signal).then(
      () => true,
      () => false,
    );
  }

  async #open(): Promise<WebSocket> {
    const { connect, onOpen } = this.#options;
    const answer = connect((address, headers) => this.#shakeHands(address, headers));
    const { status, socket } = await untilAborted(answer, this.#stopping.signal);
    if (!socket) throw new Error(`Unexpected server response: ${status}`);
    onOpen();
    socket.resume();
    return socket;
  }

  #shakeHands(address: string, headers?: Record<string, string>): Promise<Handshake> {
    const { onMessage, log } = this.#options;
    const { signal } = this.#stopping;
    return new Promise((resolve, reject) => {
      signal.throwIfAborted();
      const socket = new WebSocket(address, {
        agent: getWebSocketAgent(address),
        handshakeTimeout: handshakeTimeoutMs,
        headers,
        maxPayload: maxMessageBytes,
      });
      this.#socket = socket;
      socket.on('open', () => {
        // Messages wait until the owner knows that the connection is open.
        socket.pause();
        resolve({ status: 101, socket });
      });
      socket.on('unexpected-response', (_request, { statusCode = 0 }) => {
        resolve({ status: statusCode });
        socket.terminate();
      });
      // Errors also close the socket.
      socket.on('error', (error) => {
        log.debug('Socket failed', { error: errorMessage(error) });
        reject(error);
      });
      socket.on('message', (data: Buffer, isBinary) => {
        if (signal.aborted) return;
        try {
          if (!isBinary) new MessageMeter().add(data);
        } catch (error) {
          log.warn('Refused a message', { error: errorMessage(error) });
          socket.terminate();
          return;
        }
        onMessage(isBinary ? data : data.toString(), (answer) => sendOver(socket, answer));
      });
    });
  }

  /** Waits until the connection is closed, and returns the code. */
  async #serve(socket: WebSocket): Promise<number | undefined> {
    const { heartbeat = {}, log } = this.#options;
    const { intervalMs = 30_000, timeoutMs = 20_000, ping = () => socket.ping() } = heartbeat;
    let deadline: NodeJS.Timeout | undefined;
    let lastSignAt = Date.now();
    const noteLife = (): void => {
      lastSignAt = Date.now();
      clearTimeout(deadline);
      deadline = undefined;
    };
    for (const event of ['message', 'ping', 'pong']) socket.on(event, noteLife);
    const probe = (): void => {
      deadline ??= setTimeout(() => {
        if (heartbeat.onSilent) heartbeat.onSilent();
        else log.warn('The server no longer answers, reconnecting');
        socket.terminate();
      }, timeoutMs);
      ping();
    };
    this.#checkAfterReturn = () => {
      // The server has given up a connection that was silent for so long, so no answer would come.
      if (Date.now() - lastSignAt > 1.5 * intervalMs) socket.terminate();
      else probe();
    };
    const timer = setInterval(probe, intervalMs);
    let closeCode: number | undefined;
    if (socket.readyState !== WebSocket.CLOSED) {
      closeCode = await new Promise<number>((resolve) => socket.once('close', resolve));
    }
    clearInterval(timer);
    noteLife();
    this.#checkAfterReturn = () => {};
    return closeCode;
  }
}

function sendOver(socket: WebSocket, data: string | Buffer): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(data);
}
