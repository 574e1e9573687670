import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { GatewayFrame, OperationError } from '#shared/device-sync/gateway-frames.ts';
import { MAX_GATEWAY_FRAME_BYTES } from '#shared/device-sync/gateway-frames.ts';
import { withDeadline } from '#shared/async/deadline.ts';

const defaultTimeoutMs = 60_000;
const pushRetryMs = 5000;
const maxQueuedPushes = 100;
const maxPushRepeats = 5;

/** Says why a computer has not carried out an operation. */
export class DeviceRequestError extends Error {
  readonly code: string;
  readonly reason: string;
  readonly details: Readonly<Record<string, string>> | undefined;

  constructor({ code, reason, message, details }: OperationError) {
    super(message);
    this.code = code;
    this.reason = reason;
    this.details = details;
  }
}

export function deviceOffline(): DeviceRequestError {
  const message = 'The computer is not connected';
  return new DeviceRequestError({ code: 'UNAVAILABLE', reason: 'DEVICE_OFFLINE', message });
}

interface Waiter {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
}

/** Asks one computer for operations, as long as it is connected. */
export class DeviceConnection {
  readonly #socket: WebSocket;
  readonly #waiting = new Map<number, Waiter>();
  #lastId = 0;
  readonly signInId: string;

  constructor(socket: WebSocket, signInId: string) {
    this.#socket = socket;
    this.signInId = signInId;
    socket.on('close', () => this.#rejectAll());
  }

  send(frame: GatewayFrame): void {
    if (this.#socket.readyState === this.#socket.OPEN) this.#socket.send(JSON.stringify(frame));
  }

  close(code: number): void {
    this.#rejectAll();
    this.#socket.close(code);
    // The computer may be unable to answer the farewell.
    setTimeout(() => this.#socket.terminate(), 1000).unref();
  }

  async request(
    method: string,
    params: unknown,
    { signal, timeoutMs = defaultTimeoutMs }: { signal?: AbortSignal; timeoutMs?: number } = {},
  ): Promise<unknown> {
    const id = ++this.#lastId;
    const text = JSON.stringify({ type: 'request', id, method, params } satisfies GatewayFrame);
    if (Buffer.byteLength(text) > MAX_GATEWAY_FRAME_BYTES) {
      const message = 'The request is too large';
      throw new DeviceRequestError({
        code: 'INVALID_ARGUMENT',
        reason: 'INVALID_REQUEST',
        message,
      });
    }
    if (this.#socket.readyState !== this.#socket.OPEN) throw deviceOffline();
    const answer = new Promise<unknown>((resolve, reject) => {
      this.#waiting.set(id, { resolve, reject });
    });
    this.#socket.send(text);
    try {
      return await withDeadline(timeoutMs, () => answer, { signal, what: method });
    } finally {
      // Whoever still waits for nothing can stop.
      if (this.#waiting.delete(id)) this.send({ type: 'cancel', id });
    }
  }

  /** Ignores a response that is repeated or late. */
  settle({ id, result, error }: { id: number; result?: unknown; error?: OperationError }): void {
    const waiter = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiter?.reject(new DeviceRequestError(error));
    else waiter?.resolve(result);
  }

  #rejectAll(): void {
    for (const { reject } of this.#waiting.values()) reject(deviceOffline());
    this.#waiting.clear();
  }
}

interface Push {
  mid: string;
  payload: string;
  /** How often the computer has asked for it again. */
  repeats: number;
}

/** The pushes that a computer has not acknowledged. They are sent again over its next connection. */
export class PushQueue {
  readonly #pushes = new Map<string, Push>();
  #connection: DeviceConnection | undefined;

  set connection(connection: DeviceConnection | undefined) {
    this.#connection = connection;
    for (const push of this.#pushes.values()) this.#send(push);
  }

  add(payload: Uint8Array): void {
    const mid = randomUUID();
    const push = { mid, payload: Buffer.from(payload).toString('base64'), repeats: 0 };
    this.#pushes.set(mid, push);
    const [oldest = ''] = this.#pushes.keys();
    if (this.#pushes.size > maxQueuedPushes) this.#pushes.delete(oldest);
    this.#send(push);
  }

  acknowledge(mid: string, status: number): void {
    const push = this.#pushes.get(mid);
    if (!push) return;
    push.repeats += 1;
    if (status !== 503 || push.repeats > maxPushRepeats) {
      this.#pushes.delete(mid);
      return;
    }
    const connection = this.#connection;
    const repeat = (): void => {
      if (this.#connection === connection && this.#pushes.has(mid)) this.#send(push);
    };
    setTimeout(repeat, pushRetryMs * push.repeats).unref();
  }

  #send({ mid, payload }: Push): void {
    this.#connection?.send({ type: 'push', mid, payload });
  }
}
