import { setImmediate } from 'node:timers/promises';
import { backoffDelay } from '#shared/async/backoff.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { MetadataClient } from './metadata-client.ts';
import { describeErrorBody } from './metadata-reports.ts';
import type { DesktopMetadataSyncRepository } from './sync-repository.ts';

export interface MetadataSyncOptions {
  repository: DesktopMetadataSyncRepository;
  client: Pick<MetadataClient, 'report' | 'listRecords'>;
  /** Returns whether the directory can be reached now. */
  canRun?: () => boolean;
  /** How many entries a request reports. */
  batchSize?: number;
  /** How long changes are collected before they are reported. */
  joinChangesMs?: number;
  now?: () => number;
  /** Receives the code of each failure, and what the service says about it. */
  onError?: (code: string, details?: object) => void;
}

const retryBackoff = { firstMs: 2000, maxMs: 5 * 60_000 };
const auditIntervalMs = 24 * 60 * 60 * 1000;
/** A directory that keeps showing something else is not asked all day. */
const maxAudits = 3;

/**
 * Brings what the repository has recorded to the directory. It works only when there is something to report, and compares
 * both once a day.
 */
export class DesktopMetadataSyncService {
  readonly #options: Required<MetadataSyncOptions>;
  readonly #stopping = new AbortController();
  #timer: { at: number; handle: NodeJS.Timeout } | undefined;
  #running: Promise<void> | undefined;
  #isWoken = false;
  #failures = 0;
  #retryAt = 0;
  #nextAuditAt = 0;

  constructor(options: MetadataSyncOptions) {
    const { batchSize = 500, joinChangesMs = 100 } = options;
    if (!Number.isInteger(batchSize) || batchSize < 1 || batchSize > 1000 || !(joinChangesMs >= 0))
      throw new CodedError('METADATA_SYNC_OPTIONS_INVALID');
    const defaults = { canRun: () => true, now: Date.now, onError: () => {} };
    this.#options = { ...defaults, ...options, batchSize, joinChangesMs };
  }

  /** Reports what has changed, soon or as soon as the present run has ended. */
  readonly wake = (): void => {
    if (this.#running) this.#isWoken = true;
    else this.#schedule(Math.max(this.#options.now() + this.#options.joinChangesMs, this.#retryAt));
  };

  /** Tries everything again that has failed, because the service can be reached again or the user asks for it. */
  readonly retryPending = (): void => {
    if (this.#stopping.signal.aborted) return;
    this.#options.repository.retryNow();
    this.#failures = 0;
    this.#retryAt = 0;
    this.wake();
  };

  /** Checks all entries soon, because a change may not have been recorded. */
  readonly recheck = (): void => {
    this.#nextAuditAt = 1;
    this.wake();
  };

  async dispose(): Promise<void> {
    this.#stopping.abort();
    clearTimeout(this.#timer?.handle);
    await this.#running;
  }

  #schedule(at: number): void {
    if (this.#stopping.signal.aborted || (this.#timer && this.#timer.at <= at)) return;
    clearTimeout(this.#timer?.handle);
    const delay = Math.min(Math.max(at - this.#options.now(), 0), longestTimerMs);
    this.#timer = { at, handle: setTimeout(() => this.#start(), delay).unref() };
  }

  #start(): void {
    this.#timer = undefined;
    // The caller wakes the service when this changes.
    if (!this.#options.canRun()) return;
    this.#isWoken = false;
    this.#running = this.#run().finally(() => {
      this.#running = undefined;
      if (this.#stopping.signal.aborted) return;
      if (this.#isWoken) this.wake();
      const { repository } = this.#options;
      const dueAt = Math.min(repository.nextDueAt() ?? Infinity, this.#nextAuditAt);
      this.#schedule(Math.max(dueAt, this.#retryAt));
    });
  }

  async #run(): Promise<void> {
    const { repository, now, onError } = this.#options;
    const { signal } = this.#stopping;
    try {
      if (this.#nextAuditAt > 0 && now() >= this.#nextAuditAt) repository.recheckScope();
      while (repository.capturePage()) await this.#yield();
      repository.retryIssues();
      await this.#report();
      for (let round = 1; repository.isAuditDue(); round++) {
        const differences = await this.#audit();
        await this.#report();
        // In a database that was restored from a backup, two states can have the same version.
        if (differences === 0 || round === maxAudits) repository.finishAudit();
      }
      this.#nextAuditAt ||= now() + auditIntervalMs;
      this.#failures = 0;
      this.#retryAt = 0;
    } catch (error) {
      if (signal.aborted) return;
      this.#retryAt = now() + backoffDelay(this.#failures++, retryBackoff);
      onError(errorCode(error) ?? 'METADATA_SYNC_UNAVAILABLE', { error });
    }
  }

  /** Sends all reports that are due. Throws if the service cannot take any at the moment. */
  async #report(): Promise<void> {
    const { repository, client, batchSize, onError } = this.#options;
    const { signal } = this.#stopping;
    const { deviceId } = repository.scope;
    const sourceInstanceId = repository.resolveSourceInstanceId();
    for (let batch; (batch = repository.claim(batchSize));) {
      const items = batch.operations.map(({ item }) => item);
      const request = { deviceId, sourceInstanceId, items };
      const { outcomes, failure } = await client.report(request, signal).catch((error: unknown) => {
        // It is not known what the directory has taken. After a disposal, the next start finds that out.
        if (!signal.aborted) repository.settle(batch, []);
        throw error;
      });
      signal.throwIfAborted();
      repository.settle(batch, outcomes);
      if (!failure) continue;
      // Others may be accepted if the service has found fault with a single one.
      const isRefused = outcomes.some(
        (outcome) => outcome.kind === 'blocked' && outcome.replacement,
      );
      if (!isRefused) throw failure;
      onError(failure.code, describeErrorBody(failure.failure.payload));
    }
  }

  /** Compares all entries with the directory. Returns how many differed. */
  async #audit(): Promise<number> {
    const { repository, client, now } = this.#options;
    let differences = 0;
    const { signal } = this.#stopping;
    const { deviceId, namespace } = repository.scope;
    for (const type of ['session_project', 'session'] as const) {
      const heldIds = new Set<string>();
      let cursor: string | undefined;
      do {
        const page = await client.listRecords({ type, deviceId, namespace, cursor }, signal);
        signal.throwIfAborted();
        differences += repository.reconcile(type, page.items);
        for (const { id } of page.items) heldIds.add(id);
        const next = page.next_cursor ?? undefined;
        if (next !== undefined && next === cursor)
          throw new CodedError('METADATA_RECONCILIATION_CURSOR_INVALID');
        cursor = next;
        await this.#yield();
      } while (cursor !== undefined);
      differences += repository.reconcileMissing(type, [...heldIds]);
    }
    this.#nextAuditAt = now() + auditIntervalMs;
    return differences;
  }

  /** Lets other work of the application run. Throws once the service is disposed. */
  async #yield(): Promise<void> {
    await setImmediate();
    this.#stopping.signal.throwIfAborted();
  }
}
