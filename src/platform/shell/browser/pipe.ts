import type { Readable, Writable } from 'node:stream';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

export interface BrowserEvent {
  method: string;
  params: unknown;
  /** The session of the page that sent the event. It is absent for browser-wide events. */
  sessionId?: string;
}

interface Reply {
  id: number;
  result?: unknown;
  error?: { message: string };
}

/** Swallows the error of a call to a browser or page that is closing. The close is reported by its own event. */
export function ignoreGone(error: unknown): undefined {
  if (errorCode(error) === 'BROWSER_GONE' || errorCode(error) === 'BROWSER_REFUSED')
    return undefined;
  throw error;
}

/** Speaks the browser's debugging protocol over its pipes, as JSON messages that each end in a zero byte. */
export class BrowserPipe {
  readonly #output: Writable;
  readonly #calls = new Map<number, (reply: Reply | null) => void>();
  readonly #events = new Emitter<BrowserEvent>();
  readonly #closed = new Emitter();
  #lastId = 0;
  #isClosed = false;

  readonly onEvent = this.#events.on;
  readonly onClosed = this.#closed.on;

  constructor(output: Writable, input: Readable) {
    this.#output = output;
    let parts: Buffer[] = [];
    input.on('data', (chunk: Buffer) => {
      let start = 0;
      for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
        parts.push(chunk.subarray(start, end));
        const text = Buffer.concat(parts).toString();
        parts = [];
        start = end + 1;
        this.#receive(JSON.parse(text) as Reply | BrowserEvent);
      }
      if (start < chunk.length) parts.push(chunk.subarray(start));
    });
    // An exiting browser breaks both pipes; the "close" event reports that once.
    input.on('error', () => {});
    output.on('error', () => {});
    input.once('close', () => this.#close());
  }

  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      const id = ++this.#lastId;
      const settle = (reply: Reply | null): void => {
        if (reply && !reply.error) {
          resolve(reply.result as Result);
          return;
        }
        const code = reply ? 'BROWSER_REFUSED' : 'BROWSER_GONE';
        const reason = reply?.error?.message;
        reject(new CodedError(code, { details: { kind: 'browser', method, reason } }));
      };
      if (this.#isClosed) {
        settle(null);
        return;
      }
      this.#calls.set(id, settle);
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Evaluates an expression in the main frame of a session's page, unless the options name another context. */
  async evaluate(expression: string, sessionId: string, options: object = {}): Promise<unknown> {
    const { result, exceptionDetails } = await this.send<{
      result: { value?: unknown };
      exceptionDetails?: { text: string; exception?: { description?: string } };
    }>(
      'Runtime.evaluate',
      { expression, awaitPromise: true, returnByValue: true, ...options },
      sessionId,
    );
    if (!exceptionDetails) return result.value;
    throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  }

  #receive(message: Reply | BrowserEvent): void {
    if ('method' in message) {
      this.#events.emit(message);
      return;
    }
    this.#calls.get(message.id)?.(message);
    this.#calls.delete(message.id);
  }

  #close(): void {
    this.#isClosed = true;
    for (const settle of this.#calls.values()) settle(null);
    this.#calls.clear();
    this.#closed.emit();
  }
}
