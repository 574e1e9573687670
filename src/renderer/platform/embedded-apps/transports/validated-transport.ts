import type { JSONRPCMessage } from '@modelcontextprotocol/client';
import { appError, isAppError, transportError } from '#shared/embedded-apps/errors.ts';
import { canonicalJsonRpcMessage, isJsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import type { AppTransport } from './app-transport.ts';

/** The channel below a `ValidatedTransport`. */
export interface TransportDriver {
  /** Installs the listeners. Stops as soon as `isLive` returns false, because any step may close the transport. */
  start(
    deliver: (value: unknown) => void,
    deserializeError: () => void,
    isLive: () => boolean,
  ): void;
  send(message: JSONRPCMessage): void;
  /** Removes the listeners and releases the channel. Runs every step, then throws the first failure. */
  stop(): void;
}

/** Checks every message in both directions, so that only plain JSON-RPC reaches either end. */
export class ValidatedTransport implements AppTransport {
  onmessage?: AppTransport['onmessage'];
  onerror?: AppTransport['onerror'];
  onclose?: AppTransport['onclose'];
  readonly #driver: TransportDriver;
  #state: 'new' | 'starting' | 'started' | 'closed' = 'new';
  #closing: Promise<void> | undefined;

  constructor(driver: TransportDriver) {
    this.#driver = driver;
  }

  async start(): Promise<void> {
    if (this.#state !== 'new' || this.#closing) {
      throw appError('ConnectionStateError', 'Transport can only start once');
    }
    this.#state = 'starting';
    try {
      this.#driver.start(
        (value) => this.#deliver(value),
        () => this.#reportUnreadableMessage(),
        this.#isLive,
      );
    } catch (error) {
      stopQuietly(this.#driver);
      throw this.#isLive() ? error : closedDuringStart();
    }
    if (!this.#isLive()) throw closedDuringStart();
    this.#state = 'started';
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (this.#state !== 'started' || !this.#isLive()) {
      throw appError('ConnectionStateError', 'Transport is not started');
    }
    const outgoing = isJsonRpcMessage(message) ? message : toCanonical(message);
    try {
      this.#driver.send(outgoing);
    } catch (error) {
      if (transportError('Transport send failed', error).fatal) stopQuietly(this.#driver);
      throw error;
    }
  }

  close(): Promise<void> {
    this.#closing ??= this.#close();
    return this.#closing;
  }

  async #close(): Promise<void> {
    let failure: { error: unknown } | undefined;
    try {
      this.#driver.stop();
    } catch (error) {
      failure = { error };
    }
    // Callbacks never run inside the call that closes the transport.
    await Promise.resolve();
    this.#state = 'closed';
    const { onclose } = this;
    this.onmessage = this.onerror = this.onclose = undefined;
    try {
      onclose?.();
    } catch {
      // The owner's failure must not keep the transport from closing.
    }
    if (failure) throw failure.error;
  }

  readonly #isLive = (): boolean =>
    !this.#closing && (this.#state === 'starting' || this.#state === 'started');

  #deliver(value: unknown): void {
    if (!this.#isLive()) return;
    if (!isJsonRpcMessage(value)) {
      this.onerror?.(appError('TransportError', 'Invalid JSON-RPC transport message'));
      return;
    }
    const fail = (error: unknown): void => this.#failCallback(error);
    try {
      // A callback may be asynchronous although its type says otherwise.
      const result: unknown = this.onmessage?.(value as JSONRPCMessage);
      if (result instanceof Promise) result.catch(fail);
    } catch (error) {
      fail(error);
    }
  }

  /** The receiver has lost a message, so the two ends no longer agree on the connection's state. */
  #failCallback(cause: unknown): void {
    if (!this.#isLive()) return;
    const error = appError('TransportError', 'Transport message callback failed', {
      cause,
      fatal: true,
    });
    this.onerror?.(error);
    this.close().catch(() => undefined);
  }

  #reportUnreadableMessage(): void {
    if (!this.#isLive()) return;
    this.onerror?.(appError('TransportError', 'Unable to deserialize transport message'));
  }
}

const closedDuringStart = (): Error =>
  appError('ConnectionClosedError', 'Transport closed during start');

function toCanonical(message: unknown): JSONRPCMessage {
  try {
    return canonicalJsonRpcMessage(message) as JSONRPCMessage;
  } catch (error) {
    if (isAppError(error, 'TransportError')) throw error;
    const text = 'Invalid outgoing JSON-RPC transport message';
    throw appError('TransportError', text, { cause: error });
  }
}

function stopQuietly(driver: TransportDriver): void {
  try {
    driver.stop();
  } catch {
    // The failure that stopped the driver is reported instead.
  }
}
