import type { MessagePort, Worker } from 'node:worker_threads';
import type { JSONRPCMessage, Transport } from '@modelcontextprotocol/server';

/** Carries MCP between the main thread and a worker thread. */
export class MessagePortTransport implements Transport {
  onmessage?: Transport['onmessage'];
  onclose?: () => void;
  onerror?: (error: Error) => void;
  readonly #port: MessagePort | Worker;
  #isClosed = false;

  constructor(port: MessagePort | Worker) {
    this.#port = port;
  }

  async start(): Promise<void> {
    const port = this.#port as MessagePort;
    port.on('message', (message: JSONRPCMessage) => this.onmessage?.(message));
    port.on('messageerror', (error: Error) => this.onerror?.(error));
    // A worker reports a crash as an error and then exits. A port closes.
    port.on('error' as 'messageerror', (error: Error) => this.onerror?.(error));
    port.once('exit' as 'close', () => this.#reportClosed());
    port.once('close', () => this.#reportClosed());
  }

  async send(message: JSONRPCMessage): Promise<void> {
    if (this.#isClosed) throw new Error('The thread has ended');
    this.#port.postMessage(message);
  }

  /** Ends the worker or, within it, only the connection. */
  async close(): Promise<void> {
    if ('terminate' in this.#port) await this.#port.terminate();
    else this.#port.close();
    this.#reportClosed();
  }

  #reportClosed(): void {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.onclose?.();
  }
}
