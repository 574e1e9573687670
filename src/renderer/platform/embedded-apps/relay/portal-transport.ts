import type { JSONRPCMessage } from '@modelcontextprotocol/client';
import { appError } from '#shared/embedded-apps/errors.ts';
import { isJsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import type { AppTransport } from '../transports/app-transport.ts';
import { claimMessagePort } from '../transports/message-port-transport.ts';
import { runAll } from '../transports/run-all.ts';
import {
  isRelayMessage,
  parseRelayHandshakeMessage,
  type RelayAssociation,
  type RelayEnd,
  relayFailed,
  type RelayMessage,
  relayMessage,
} from './relay-messages.ts';
import { closePorts, type MessageTarget, RelayTransport } from './relay-transport.ts';

/** Exchanges JSON-RPC over a port that the portal hands over. A variant runs the handshake with the portal. */
export abstract class PortalTransport extends RelayTransport implements AppTransport {
  onmessage?: AppTransport['onmessage'];
  protected association: RelayAssociation | undefined;
  /** True once the port carries JSON-RPC. */
  protected portReceiving = false;
  readonly #portalOrigin: string;
  #portal: Window | undefined;
  #port: MessagePort | undefined;

  constructor(portal: Window, portalOrigin: string, localTarget?: MessageTarget) {
    super(localTarget);
    this.#portal = portal;
    this.#portalOrigin = portalOrigin;
  }

  /** Runs before the transport listens. */
  protected abstract initialize(): void;
  /** Begins the handshake. */
  protected abstract prepare(): void;

  /** Takes a message of the port that comes before `portReceiving`. */
  protected bootstrap(_data: unknown): void {
    throw relayFailed();
  }

  protected override trusted({ source, origin }: MessageEvent<unknown>): boolean {
    return source === this.#portal && origin === this.#portalOrigin;
  }

  start(): Promise<void> {
    if (this.state !== 'new') {
      return Promise.reject(appError('ConnectionStateError', 'Transport can only start once'));
    }
    this.state = 'starting';
    const started = new Promise<void>((resolve, reject) => {
      this.pending = { resolve, reject };
    });
    this.startingSynchronously = true;
    try {
      this.initialize();
      this.install();
      if (this.active) this.prepare();
    } catch (error) {
      this.pending?.reject(error);
      this.pending = undefined;
      void this.finish('failed', false);
    } finally {
      this.startingSynchronously = false;
    }
    return started;
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (!this.current() || this.state !== 'started' || !this.#port) {
      throw appError('ConnectionStateError', 'Transport is not started');
    }
    this.#port.postMessage(message);
  }

  protected accept(port: MessagePort): void {
    if (!this.active) {
      port.close();
      return;
    }
    claimMessagePort(port);
    this.#port = port;
    port.addEventListener('message', this.#receivePort);
    port.addEventListener('close', this.#receiveEnd);
    if (this.active) port.addEventListener('messageerror', this.#receiveUnreadablePort);
    if (this.active) port.start();
  }

  protected post(message: RelayMessage, transfer: Transferable[] = []): void {
    this.#portal?.postMessage(message, this.#portalOrigin, transfer);
  }

  protected override receive(message: RelayMessage, ports: readonly MessagePort[]): void {
    closePorts(ports);
    if (message.reason === undefined || !this.abortMatches(message, this.association)) return;
    if (message.reason === 'failed') this.fail();
    else void this.finish('closed');
  }

  protected override notify(reason: RelayEnd): void {
    if (!this.association) return;
    const { attemptId, relayNonce, appNonce } = this.association;
    const nonces = relayNonce !== undefined && appNonce !== undefined && { relayNonce, appNonce };
    try {
      this.post(relayMessage('abort', { attemptId, ...nonces, reason }));
    } catch {
      // The portal has gone, and has nothing left to end.
    }
  }

  protected override release(): void {
    const port = this.#port;
    this.#port = undefined;
    if (!port) return;
    runAll([
      () => port.removeEventListener('message', this.#receivePort),
      () => port.removeEventListener('close', this.#receiveEnd),
      () => port.removeEventListener('messageerror', this.#receiveUnreadablePort),
      () => port.close(),
    ]);
  }

  protected override clearCallbacks(): void {
    this.onmessage = undefined;
  }

  protected override detach(): void {
    this.association = this.#portal = this.localTarget = undefined;
  }

  readonly #receivePort = ({ data, ports }: MessageEvent<unknown>): void => {
    closePorts(ports);
    if (!this.current() || !this.active) return;
    try {
      if (!this.portReceiving) {
        if (ports.length > 0) throw relayFailed();
        this.bootstrap(data);
      } else if (isRelayMessage(data)) parseRelayHandshakeMessage(data, ports);
      else if (isJsonRpcMessage(data)) this.#deliver(data as JSONRPCMessage);
      else this.#report('Invalid JSON-RPC transport message');
    } catch (error) {
      this.fail(error);
    }
  };

  readonly #receiveUnreadablePort = (): void => {
    if (this.active) this.#report('Unable to deserialize transport message');
  };

  /** Browsers report when the other end of a port has closed or gone. */
  readonly #receiveEnd = (): void => void this.finish('closed');

  #deliver(message: JSONRPCMessage): void {
    // A callback may be asynchronous although its type says otherwise.
    const result: unknown = this.onmessage?.(message);
    if (result instanceof Promise) result.catch((error: unknown) => this.fail(error));
  }

  #report(message: string): void {
    const { onerror } = this;
    queueMicrotask(() => onerror?.(appError('TransportError', message)));
  }
}
