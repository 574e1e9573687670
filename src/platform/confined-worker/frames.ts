import type { Duplex, Readable } from 'node:stream';
import { CodedError, errorCode, type ErrorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';

/** Node's own message channel has no limit: a message of 200 MB stalls its receiver and fills its memory. */
export const maxFrameBytes = 8 * 1024 * 1024;
const defaultTimeoutMs = 30_000;
const maxRequests = 64;
const maxRequestBytes = 4 * maxFrameBytes;
const burstMs = 1000;
const bytesPerMs = maxFrameBytes / burstMs;

interface Frame {
  id?: unknown;
  method?: unknown;
  params?: unknown;
  value?: unknown;
  error?: unknown;
}

/** Why a connection was closed: the other side broke the protocol, or it no longer reads. */
type BreakReason = 'malformed' | 'oversized' | 'stuck';

interface FramePeerOptions {
  /** Serves the requests of the other side. Whatever it throws travels back as its code and message. */
  answer: (method: string, params: unknown) => unknown;
  onBroken?: (reason: BreakReason) => void;
  /** The other side is a program of ours. It is never slowed down or refused, because it may speak for many others. */
  isTrusted?: boolean;
}

interface PendingCall {
  resolve: (value: unknown) => void;
  reject: (error: Error) => void;
  timer: NodeJS.Timeout;
}

/**
 * Lets two processes that do not trust each other exchange requests, as JSON lines over a stream. Size and number of
 * messages are bounded. A side that sends too many is slowed down, and one that breaks the protocol loses the connection.
 */
export class FramePeer {
  readonly #stream: Duplex;
  readonly #options: FramePeerOptions;
  readonly #pending = new Map<number, PendingCall>();
  #lastId = 0;
  #running = 0;
  #runningBytes = 0;
  #parts: Buffer[] = [];
  #size = 0;

  constructor(stream: Duplex, options: FramePeerOptions) {
    this.#stream = stream;
    this.#options = options;
    // Writing to a process that has just ended fails. The "close" event tells the callers.
    stream.on('error', () => {});
    const slowDown = options.isTrusted ? undefined : createThrottle(stream);
    stream.on('data', (chunk: Buffer) => {
      const messages = this.#read(chunk);
      slowDown?.(messages, chunk.length);
    });
    stream.on('close', () => this.#rejectPending());
  }

  /** Sends a request and returns its result. */
  call(method: string, params: unknown, timeoutMs = defaultTimeoutMs): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#stream.destroyed) return reject(workerExited());
      const id = ++this.#lastId;
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new CodedError('INVOCATION_TIMEOUT', { message: `${method} timed out` }));
      }, timeoutMs);
      this.#pending.set(id, { resolve, reject, timer });
      if (!this.#send({ id, method, params })) this.#settle(id, { error: tooLarge(method) });
    });
  }

  /** Sends a message that has no answer. One that is too large is dropped. */
  notify(method: string, params: unknown): boolean {
    return this.#send({ method, params });
  }

  /** Returns how many messages the chunk has completed. */
  #read(chunk: Buffer): number {
    let count = 0;
    let rest = chunk;
    for (let end = rest.indexOf(10); end >= 0; end = rest.indexOf(10)) {
      const line = Buffer.concat([...this.#parts, rest.subarray(0, end)]);
      rest = rest.subarray(end + 1);
      this.#parts = [];
      this.#size = 0;
      count += 1;
      const frame = line.length > maxFrameBytes ? undefined : parseJson(line.toString());
      if (!isRecord(frame)) {
        this.#break(line.length > maxFrameBytes ? 'oversized' : 'malformed');
        return count;
      }
      if (typeof frame.method === 'string') void this.#answer(frame, frame.method, line.length);
      else if (typeof frame.id === 'number') this.#settle(frame.id, frame);
    }
    if (rest.length > 0) this.#parts.push(rest);
    this.#size += rest.length;
    if (this.#size > maxFrameBytes) this.#break('oversized');
    return count;
  }

  async #answer({ id, params }: Frame, method: string, size: number): Promise<void> {
    const reply = (answer: Frame): boolean => id === undefined || this.#send({ id, ...answer });
    const isFull = this.#running >= maxRequests || this.#runningBytes + size > maxRequestBytes;
    if (isFull && !this.#options.isTrusted) {
      reply({ error: { code: 'TOO_MANY_REQUESTS', message: 'Too many requests at once' } });
      return;
    }
    this.#running += 1;
    this.#runningBytes += size;
    try {
      const value = await this.#options.answer(method, params);
      if (!reply({ value: value ?? null })) reply({ error: tooLarge(method) });
    } catch (error) {
      const code = errorCode(error) ?? 'HANDLER_FAILED';
      reply({ error: { code, message: errorMessage(error).slice(0, 4096) } });
    } finally {
      this.#running -= 1;
      this.#runningBytes -= size;
    }
  }

  #settle(id: number, { value, error }: Frame): void {
    const call = this.#pending.get(id);
    if (!call) return;
    this.#pending.delete(id);
    clearTimeout(call.timer);
    if (error === undefined) return call.resolve(value);
    const { code, message } = isRecord(error) ? error : {};
    // The other side chooses the code, so callers must expect any text.
    const known = (typeof code === 'string' ? code : 'HANDLER_FAILED') as ErrorCode;
    const text = typeof message === 'string' ? message : 'The other process gave no reason';
    call.reject(new CodedError(known, { message: text }));
  }

  /** Returns false if the message is too large, and then sends nothing. */
  #send(frame: Frame): boolean {
    if (this.#stream.destroyed) return true;
    const line = JSON.stringify(frame);
    if (Buffer.byteLength(line) > maxFrameBytes) return false;
    this.#stream.write(`${line}\n`);
    const isStuck = this.#stream.writableLength > 2 * maxFrameBytes;
    if (isStuck && !this.#options.isTrusted) this.#break('stuck');
    return true;
  }

  #break(reason: BreakReason): void {
    this.#parts = [];
    this.#stream.destroy();
    this.#options.onBroken?.(reason);
  }

  #rejectPending(): void {
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(workerExited());
    }
    this.#pending.clear();
  }
}

/**
 * Returns a function that takes note of what was read from a stream, and pauses it as soon as that is more than about
 * 1000 messages or 8 MB a second. Otherwise one sender could keep its reader busy for good.
 */
export function createThrottle(stream: Readable): (messages: number, bytes: number) => void {
  let paidUntil = 0;
  return (messages, bytes) => {
    const now = performance.now();
    paidUntil = Math.max(paidUntil, now - burstMs) + messages + bytes / bytesPerMs;
    if (paidUntil <= now) return;
    stream.pause();
    setTimeout(() => stream.resume(), paidUntil - now);
  };
}

function tooLarge(method: string): { code: ErrorCode; message: string } {
  return { code: 'MESSAGE_TOO_LARGE', message: `The data of ${method} is larger than 8 MB` };
}

function workerExited(): CodedError {
  return new CodedError('WORKER_EXITED', { message: 'The other process has ended' });
}
