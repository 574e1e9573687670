import {
  type JSONRPCMessage,
  parseJSONRPCMessage,
  type Transport,
} from '@modelcontextprotocol/client';

interface TransportOptions {
  /** Delivers a message to the service and returns its answer, if it has one. */
  readonly dispatch: (message: JSONRPCMessage) => Promise<unknown>;
  readonly shutdown: () => Promise<void>;
}

/** Connects an MCP client with the server in a service. */
export class AppServiceMcpTransport implements Transport {
  onmessage?: Transport['onmessage'];
  onclose?: () => void;
  onerror?: (error: Error) => void;
  readonly #options: TransportOptions;
  #isClosed = false;
  #isShutDown = false;
  #shutdown: Promise<void> | undefined;

  constructor(options: TransportOptions) {
    this.#options = options;
  }

  async start(): Promise<void> {
    this.#assertOpen();
  }

  async send(message: JSONRPCMessage): Promise<void> {
    this.#assertOpen();
    const answer = await this.#options.dispatch(message);
    if (answer === undefined || answer === null || this.#isClosed) return;
    this.onmessage?.(parseJSONRPCMessage(answer));
  }

  /** Ends the service's side. After a failure, the next call tries again. */
  async close(): Promise<void> {
    const wasOpen = !this.#isClosed;
    this.#isClosed = true;
    try {
      if (!this.#isShutDown) {
        this.#shutdown ??= this.#shutDown();
        await this.#shutdown;
      }
    } finally {
      if (wasOpen) this.onclose?.();
    }
  }

  async #shutDown(): Promise<void> {
    try {
      await this.#options.shutdown();
      this.#isShutDown = true;
    } finally {
      this.#shutdown = undefined;
    }
  }

  #assertOpen(): void {
    if (this.#isClosed) throw new Error('MCP transport is closed');
  }
}
