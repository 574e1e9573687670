import type { Readable, Writable } from 'node:stream';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson, toWellFormedJson } from '#shared/json.ts';
import {
  AcpTransportError,
  JSON_RPC_CODES,
  JsonRpcError,
  type TransportReason,
} from '../failures/acp-errors.ts';

const maxMessageLength = 128 * 1024 * 1024;

export type JsonRpcId = string | number;

export interface TransportFailure {
  reason: TransportReason;
  errorCode?: string;
  pendingRequestCount: number;
}

/** Says what became of the response to an engine's request. */
export interface ResponseRecord {
  method: string;
  requestId: JsonRpcId;
  outcome: 'written' | 'connection-closed' | 'write-failed';
  errorCode?: string;
}

export interface JsonRpcHandlers {
  onNotification(method: string, params: unknown): void;
  onRequest(method: string, params: unknown, id: JsonRpcId): Promise<unknown>;
  onResponse(record: ResponseRecord): void;
  onTransportFailure(failure: TransportFailure): void;
}

interface PendingRequest {
  method: string;
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/**
 * Speaks JSON-RPC 2.0, one message per line. Unlike the protocol's own library it tells why the transport ended,
 * and passes on messages that its schema does not know.
 */
export class JsonRpcConnection {
  readonly #output: Writable;
  readonly #handlers: JsonRpcHandlers;
  readonly #pending = new Map<unknown, PendingRequest>();
  #nextId = 1;
  #partialLine = '';
  #closed: { message: string; reason: TransportReason } | undefined;
  #transportFailure = false;

  constructor(input: Readable, output: Writable, handlers: JsonRpcHandlers) {
    this.#output = output;
    this.#handlers = handlers;
    input.setEncoding('utf8').on('data', (chunk: string) => this.#read(chunk));
    input.on('end', () => this.#fail('stdout-closed'));
    input.on('error', (error) => this.#fail('stdout-error', error));
    output.on('error', (error) => this.#fail('stdin-error', error));
  }

  get isOpen(): boolean {
    return !this.#closed;
  }

  /** True if the connection broke, as opposed to being closed. */
  get transportFailure(): boolean {
    return this.#transportFailure;
  }

  get pendingRequestCount(): number {
    return this.#pending.size;
  }

  /** Rejects with a `JsonRpcError` or an `AcpTransportError`. */
  request(method: string, params: object): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#closed)
        throw new AcpTransportError(this.#closed.message, method, this.#closed.reason);
      const id = this.#nextId++;
      this.#pending.set(id, { method, resolve, reject });
      this.#write({ id, method, params });
    });
  }

  notify(method: string, params: object): void {
    if (this.isOpen) this.#write({ method, params });
  }

  close(message: string, reason: TransportReason = 'connection-closed'): void {
    this.#closed ??= { message, reason };
    for (const { method, reject } of this.#pending.values()) {
      reject(new AcpTransportError(message, method, reason));
    }
    this.#pending.clear();
  }

  #fail(reason: TransportReason, error?: Error): void {
    if (this.#closed) return;
    const { pendingRequestCount } = this;
    this.#transportFailure = true;
    this.close(`The connection to the engine broke (${reason})`, reason);
    this.#handlers.onTransportFailure({ reason, errorCode: errorCode(error), pendingRequestCount });
  }

  #write(message: object, onWritten?: (error?: Error | null) => void): void {
    // An engine that cannot parse a request never answers it.
    this.#output.write(`${toWellFormedJson({ jsonrpc: '2.0', ...message })}\n`, onWritten);
  }

  #read(chunk: string): void {
    if (this.#closed) return;
    const lines = chunk.split('\n');
    lines[0] = this.#partialLine + lines[0];
    this.#partialLine = lines.pop() ?? '';
    for (const line of lines) this.#receive(parseJson(line));
    if (this.#partialLine.length > maxMessageLength) this.#fail('message-too-large');
  }

  #receive(message: unknown): void {
    // Engines and their libraries also print plain text.
    if (this.#closed || !isRecord(message)) return;
    const { id, method, params } = message;
    if (typeof method === 'string') {
      if (typeof id === 'string' || typeof id === 'number') void this.#answer(id, method, params);
      else this.#handlers.onNotification(method, params);
      return;
    }
    const pending = this.#pending.get(id);
    this.#pending.delete(id);
    if (message.error) pending?.reject(new JsonRpcError(pending.method, message.error));
    else pending?.resolve(message.result);
  }

  async #answer(requestId: JsonRpcId, method: string, params: unknown): Promise<void> {
    const response = await this.#handlers.onRequest(method, params, requestId).then(
      (result) => ({ result: result ?? null }),
      (error: unknown) => {
        const code = error instanceof JsonRpcError ? error.rpcCode : JSON_RPC_CODES.internalError;
        return { error: { code, message: errorMessage(error) } };
      },
    );
    const report = (outcome: ResponseRecord['outcome'], error?: unknown): void =>
      this.#handlers.onResponse({ method, requestId, outcome, errorCode: errorCode(error) });
    if (this.#closed) return report('connection-closed');
    this.#write({ id: requestId, ...response }, (error) =>
      report(error ? 'write-failed' : 'written', error),
    );
  }
}
