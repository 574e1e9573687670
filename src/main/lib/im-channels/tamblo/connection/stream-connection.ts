import { once } from 'node:events';
import { WebSocket } from 'ws';
import { onEffectiveProxyChanged } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { getWebSocketAgent } from '#main/lib/network/proxy/web-socket-agent.ts';
import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { acknowledge, readFrame, type StreamFrame } from './stream-frames.ts';

interface Deps {
  /** Returns the address of a new socket. It is valid for one connection. */
  openConnection: () => Promise<string>;
  /** Handles an event. If it throws, the platform delivers the event again. */
  onEvent: (topic: string, data: string) => Promise<void>;
  onStatus: (status: 'connecting' | 'connected') => void;
  /** Called once if the platform refuses the application or stays out of reach. */
  onFailed: (error: unknown) => void;
  log: CategoryLogger;
  intervals?: { pingMs?: number; reconnectMs?: number };
}

const maxReconnectMs = 60_000;
const maxAttempts = 5;
const stableMs = 10_000;
const handshakeTimeoutMs = 15_000;

/** Keeps a socket to the platform open and acknowledges the events that it brings once they are handled. */
export class StreamConnection {
  readonly #deps: Deps;
  readonly #stop = linkedAbort();
  #socket: WebSocket | undefined;
  #running: Promise<void> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  start(): void {
    const stopListening = onEffectiveProxyChanged(() => this.#socket?.terminate());
    this.#running = this.#run().finally(stopListening);
  }

  async stop(): Promise<void> {
    this.#stop.abort();
    this.#socket?.terminate();
    await this.#running;
  }

  async #run(): Promise<void> {
    const { onStatus, onFailed, log, intervals } = this.#deps;
    const { signal } = this.#stop;
    for (let attempt = 1; !signal.aborted; attempt += 1) {
      onStatus('connecting');
      try {
        const socket = await this.#connect();
        const connectedAt = Date.now();
        onStatus('connected');
        await this.#serve(socket);
        // A platform that cuts each connection at once is asked less and less often.
        if (Date.now() - connectedAt > stableMs) attempt = 0;
        log.info('Tamblo connection closed');
      } catch (error) {
        if (signal.aborted) return;
        log.warn('Failed to connect to Tamblo', { attempt, error: errorMessage(error) });
        // A refusal does not go away within seconds.
        if (attempt >= maxAttempts || error instanceof CodedError) {
          onFailed(error);
          return;
        }
      }
      const waitMs = Math.min((intervals?.reconnectMs ?? 500) * 2 ** attempt, maxReconnectMs);
      // Without the random part, all clients would return at once after an outage.
      await delay(waitMs * (0.5 + Math.random() / 2), signal).catch(() => {});
    }
  }

  async #connect(): Promise<WebSocket> {
    const { signal } = this.#stop;
    const address = await untilAborted(this.#deps.openConnection(), signal);
    const socket = new WebSocket(address, {
      agent: getWebSocketAgent(address),
      handshakeTimeout: handshakeTimeoutMs,
    });
    this.#socket = socket;
    socket.on('message', (data: Buffer) => void this.#receive(socket, data.toString()));
    // Errors also close the socket.
    socket.on('error', (error) => {
      this.#deps.log.debug('Tamblo socket failed', { error: errorMessage(error) });
    });
    await once(socket, 'open', { signal });
    return socket;
  }

  /** Resolves when the socket is closed. A connection that no longer answers is cut. */
  async #serve(socket: WebSocket): Promise<void> {
    let isAlive = true;
    socket.on('pong', () => {
      isAlive = true;
    });
    const timer = setInterval(() => {
      if (!isAlive) socket.terminate();
      isAlive = false;
      socket.ping();
    }, this.#deps.intervals?.pingMs ?? 30_000);
    try {
      if (socket.readyState !== WebSocket.OPEN) return;
      await new Promise((resolve) => socket.once('close', resolve));
    } finally {
      clearInterval(timer);
    }
  }

  async #receive(socket: WebSocket, text: string): Promise<void> {
    const frame = readFrame(text);
    if (!frame) return;
    if (frame.type === 'SYSTEM') {
      this.#handleSystemFrame(socket, frame);
      return;
    }
    const { topic } = frame.headers;
    try {
      await this.#deps.onEvent(topic, frame.data);
      reply(socket, acknowledge(frame));
    } catch (error) {
      this.#deps.log.warn('Failed to handle a Tamblo event', { topic, error: errorMessage(error) });
      reply(socket, acknowledge(frame, 500));
    }
  }

  #handleSystemFrame(socket: WebSocket, frame: StreamFrame): void {
    if (frame.headers.topic === 'ping') reply(socket, acknowledge(frame, 200, frame.data));
    // The platform announces that it will cut the connection, for example for maintenance.
    else if (frame.headers.topic === 'disconnect') socket.close();
  }
}

function reply(socket: WebSocket, text: string): void {
  if (socket.readyState === WebSocket.OPEN) socket.send(text);
}
