import { randomUUID } from 'node:crypto';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { BrowserClientSummary, browserTypes } from '#shared/app-connectors/browser-relay.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  createV2ResponseError,
  extensionInfoSchema,
  getV2RequestMetadata,
  type V2Message,
  type V2RequestMetadata,
} from './v2-protocol.ts';

/** The connection to one browser's extension. */
export interface ClientTransport {
  readonly kind: BrowserClientSummary['transport'];
  readonly isOpen: boolean;
  send(text: string): void;
  close(reason: string): void;
}

interface PendingRequest extends V2RequestMetadata {
  resolve: (result: unknown) => void;
  reject: (error: Error) => void;
  capturePauseAllowed: boolean;
}

export interface RequestOptions {
  timeoutMs: number;
  /** Turns a paused capture into a `BrowserTabCaptureError`. */
  capturePauseAllowed?: boolean;
  signal?: AbortSignal;
}

/** One connected browser. */
export class BrowserClient {
  readonly id: string = randomUUID();
  readonly connectedAt = Date.now();
  readonly pending = new Map<number, PendingRequest>();
  readonly transport: ClientTransport;
  /** Whether the extension has described itself. */
  identified = false;
  displayName = 'Browser';
  browserType: (typeof browserTypes)[number] = 'other';
  extensionVersion: string | null = null;
  extensionInstallType: string | null = null;
  browserConnectorInstallSourceId: string | undefined;
  /** The same for each connection of one browser profile. */
  browserKey: string | undefined;
  capabilities: readonly string[] = [];

  constructor(transport: ClientTransport) {
    this.transport = transport;
  }

  identify(params: unknown): void {
    const info = extensionInfoSchema.parse(isRecord(params) ? params : {});
    this.identified = true;
    this.displayName = info.displayName || this.displayName;
    this.browserType = info.browserType;
    this.extensionVersion = info.extensionVersion || null;
    this.extensionInstallType = info.extensionInstallType || null;
    this.browserConnectorInstallSourceId = info.browserConnectorInstallSourceId;
    // The extension sends no id before version 1.0.2.
    this.browserKey = info.browserId ?? `${this.browserType} ${this.displayName}`;
    this.capabilities = info.capabilities;
  }

  can(capability: string): boolean {
    return this.capabilities.includes(capability);
  }

  send(message: V2Message): void {
    this.transport.send(JSON.stringify(message));
  }

  /** Sends a request and resolves to its result. Rejects when the time is up or the browser disconnects. */
  request(
    id: number,
    message: V2Message,
    { timeoutMs, capturePauseAllowed = false, signal }: RequestOptions,
  ): Promise<unknown> {
    return new Promise((resolve, reject) => {
      signal?.throwIfAborted();
      const fail = (reason: Error): void => this.#take(id)?.reject(reason);
      const onAbort = (): void => fail(signal?.reason as Error);
      const timer = setTimeout(() => {
        const seconds = Math.round(timeoutMs / 1000);
        fail(new Error(`The browser did not answer within ${seconds} seconds`));
      }, timeoutMs);
      const finish = (): void => {
        clearTimeout(timer);
        signal?.removeEventListener('abort', onAbort);
      };
      signal?.addEventListener('abort', onAbort);
      this.pending.set(id, {
        ...getV2RequestMetadata(message, timeoutMs),
        capturePauseAllowed,
        resolve(result) {
          finish();
          resolve(result);
        },
        reject(error) {
          finish();
          reject(error);
        },
      });
      this.send({ ...message, id });
    });
  }

  /** Settles the request that the response belongs to, if it still waits. */
  settle(id: number, { result, error }: V2Message): void {
    const request = this.#take(id);
    if (error === undefined) request?.resolve(result);
    else request?.reject(createV2ResponseError(error, request.capturePauseAllowed));
  }

  /** Fails the requests that will get no answer any more. */
  abandonRequests(): void {
    for (const id of this.pending.keys()) {
      this.#take(id)?.reject(
        new CodedError('CLIENT_NOT_ACTIVE', { message: 'The browser has disconnected' }),
      );
    }
  }

  #take(id: number): PendingRequest | undefined {
    const request = this.pending.get(id);
    this.pending.delete(id);
    return request;
  }
}

/** Stands for a client in the logs. */
export function hashRelayLogId(id: string): string {
  return sha256Hex(id).slice(0, 12);
}
