import path from 'node:path';
import * as z from 'zod';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeliveryOutcome } from '../usage/report-pipe.ts';

const MAX_SEND_ATTEMPTS = 3;
const RETRY_DELAYS_MS = [2000, 10_000];
const maxStored = 1000;
const maxBatch = 100;
const maxQueued = 500;

const auditEventSchema = z.object({
  name: z.string(),
  timeMs: z.number(),
  data: z.record(z.string(), z.unknown()),
});

/** One record of the audit log. */
export type AuditEvent = z.infer<typeof auditEventSchema>;

/** The identity whose records are sent. Its signal fires when another identity becomes active. */
export interface AuditScope {
  identityKey: string;
  orgId: string;
  signal: AbortSignal;
}

interface Deps {
  deliver: (batch: readonly AuditEvent[], signal: AbortSignal) => Promise<DeliveryOutcome>;
  getScope: () => AuditScope | undefined;
  /** Holds one file for each identity whose records could not be sent. */
  directory: string;
  log: CategoryLogger;
  retryDelaysMs?: readonly number[];
}

interface Queued {
  identityKey: string;
  event: AuditEvent;
}

/** Sends audit records, and keeps those that do not arrive until their identity is active again. */
export class AuditSender {
  readonly #deps: Deps;
  readonly #files = new Map<string, JsonStateFile<AuditEvent[]>>();
  #queue: Queued[] = [];
  /** The identity for which no records are stored. */
  #emptyIdentity: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #sending: Promise<void> | undefined;
  readonly #closing = new AbortController();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get scope(): AuditScope | undefined {
    return this.#deps.getScope();
  }

  /** Sends what has not arrived earlier, and from now on the queue at the given interval. */
  start(intervalMs: number): void {
    clearInterval(this.#timer);
    this.#timer = setInterval(() => void this.#sendAll(), intervalMs).unref();
    void this.resend();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  /** Keeps what has not been sent for the next launch. */
  async close(): Promise<void> {
    this.stop();
    this.#closing.abort();
    await this.flush();
  }

  /** Queues a record of the active identity. Without one, it is dropped. */
  add(event: AuditEvent): void {
    const scope = this.#deps.getScope();
    if (!scope) return;
    this.#queue.push({ identityKey: scope.identityKey, event });
    if (this.#queue.length >= maxQueued) void this.flush();
  }

  /** Drops the queued records that the filter selects, and returns how many those were. */
  discard(isDiscarded: (event: AuditEvent) => boolean = () => true): number {
    const kept = this.#queue.filter(({ event }) => !isDiscarded(event));
    const count = this.#queue.length - kept.length;
    this.#queue = kept;
    return count;
  }

  /** Sends the queue. The records of an identity that has left wait for its return. */
  async flush(): Promise<void> {
    if (this.#queue.length > 0) this.#sending ??= this.#sendQueue();
    await this.#sending;
  }

  /** Returns whether the batch was accepted. If `check` throws before an attempt, the batch is given up. */
  async sendBatchWithRetry(batch: readonly AuditEvent[], check?: () => void): Promise<boolean> {
    const { getScope, log, retryDelaysMs = RETRY_DELAYS_MS } = this.#deps;
    const scope = getScope();
    if (!scope || batch.length === 0) return false;
    const signal = AbortSignal.any([scope.signal, this.#closing.signal]);
    for (let attempt = 0; attempt < MAX_SEND_ATTEMPTS; attempt++) {
      if (attempt > 0) {
        await delay(retryDelaysMs[attempt - 1] ?? retryDelaysMs.at(-1) ?? 0, signal).catch(
          () => {},
        );
      }
      try {
        check?.();
      } catch {
        return false;
      }
      if (signal.aborted) break;
      const outcome = await this.#deps.deliver(batch, signal);
      if (outcome === 'ok') return true;
      if (outcome === 'terminal') {
        // They would be refused again.
        log.warn('Audit events dropped after retries', { count: batch.length });
        return false;
      }
    }
    await this.#store(scope.identityKey, batch);
    return false;
  }

  /** Sends what has not arrived earlier, unless the service is still out of reach. */
  async resend(): Promise<void> {
    const { getScope, deliver, log } = this.#deps;
    const scope = getScope();
    if (!scope) return;
    const file = this.#file(scope.identityKey);
    // While this runs, nothing else can be stored, so it must not keep the application from quitting.
    const signal = AbortSignal.any([scope.signal, this.#closing.signal]);
    try {
      this.#emptyIdentity = scope.identityKey;
      if ((await file.read()).length === 0) return;
      await file.update(async (stored) => {
        let rest = stored;
        while (rest.length > 0 && !signal.aborted) {
          const outcome = await deliver(rest.slice(0, maxBatch), signal);
          if (outcome === 'retry') {
            this.#emptyIdentity = undefined;
            break;
          }
          const sent = rest.slice(0, maxBatch);
          rest = rest.slice(sent.length);
          if (outcome === 'terminal') {
            log.warn('Audit events dropped after retries', { count: sent.length });
          }
        }
        return rest;
      });
    } catch (error) {
      log.warn('Failed to read stored audit events', { error: errorMessage(error) });
    }
  }

  async #sendAll(): Promise<void> {
    await this.flush();
    if (this.scope?.identityKey !== this.#emptyIdentity) await this.resend();
  }

  async #sendQueue(): Promise<void> {
    try {
      while (this.#queue.length > 0) {
        const { identityKey } = this.#queue[0]!;
        const other = this.#queue.findIndex((queued) => queued.identityKey !== identityKey);
        const length = Math.min(maxBatch, other < 0 ? this.#queue.length : other);
        const batch = this.#queue.splice(0, length).map(({ event }) => event);
        const isCurrent = this.scope?.identityKey === identityKey;
        await (isCurrent ? this.sendBatchWithRetry(batch) : this.#store(identityKey, batch));
      }
    } finally {
      this.#sending = undefined;
    }
  }

  async #store(identityKey: string, batch: readonly AuditEvent[]): Promise<void> {
    const { log } = this.#deps;
    let dropped = 0;
    if (identityKey === this.#emptyIdentity) this.#emptyIdentity = undefined;
    try {
      await this.#file(identityKey).update((stored) => {
        const all = [...stored, ...batch];
        dropped = Math.max(0, all.length - maxStored);
        return all.slice(dropped);
      });
      log.info('Audit events are kept until they can be sent', { count: batch.length });
    } catch (error) {
      dropped = batch.length;
      log.warn('Failed to store audit events', { error: errorMessage(error) });
    }
    if (dropped > 0) log.warn('Audit events dropped after retries', { count: dropped });
  }

  #file(identityKey: string): JsonStateFile<AuditEvent[]> {
    let file = this.#files.get(identityKey);
    if (!file) {
      file = new JsonStateFile({
        file: path.join(this.#deps.directory, `${sha256Hex(identityKey)}.json`),
        schema: z.array(auditEventSchema),
        initial: () => [],
      });
      this.#files.set(identityKey, file);
    }
    return file;
  }
}
