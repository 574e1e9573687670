import { onNetworkReturned } from '#main/lib/network/network-return.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { Slots } from '#shared/async/slots.ts';
import type { FeedbackDeliveryItem } from '#shared/diagnostics/feedback.ts';
import {
  type FeedbackDeliveryState,
  isDeliveryActive,
} from '#shared/diagnostics/feedback-timeline.ts';
import type { FeedbackDiagnostics } from '../timeline/types.ts';
import { FeedbackConfirmationScheduler } from './confirmation-scheduler.ts';
import { DeliveryTimeline } from './delivery-timeline.ts';
import { FeedbackDelivery, type FeedbackDeliveryDeps } from './feedback-delivery.ts';
import { assertRequestId, FeedbackRecords, type FeedbackRecordsDeps } from './feedback-records.ts';
import type { FeedbackPendingStore } from './pending-store.ts';
import { createRecord, type FeedbackSubmission } from './submission.ts';
import type { ArchiveSnapshot } from './task-files.ts';
import {
  canRetry,
  type FeedbackRecord,
  FeedbackSubmissionError,
  isRemoteLogFeedback,
  normalizeFeedback,
} from './types.ts';

const dayMs = 24 * 60 * 60_000;
const historyMs = 90 * dayMs;
const defaultWaitMs = 10_000;
const maxConcurrentDeliveries = 2;

interface ServiceDeps extends FeedbackRecordsDeps, FeedbackDeliveryDeps {
  /** Returns undefined if timelines are not available. */
  diagnostics: () => FeedbackDiagnostics | undefined;
  store: Pick<FeedbackPendingStore, 'load' | 'loadState' | 'remove' | 'save'>;
  onError: (error: unknown) => void;
  now?: () => number;
}

/**
 * Delivers feedback. It is saved before anything is sent, so it survives a crash, and the service recognises its request
 * id, so it arrives once however often it is sent.
 */
export class FeedbackSubmissionService {
  readonly #deps: ServiceDeps;
  readonly #queue = new KeyedMutex();
  readonly #slots = new Slots({ concurrency: maxConcurrentDeliveries });
  readonly #scheduler: FeedbackConfirmationScheduler;
  readonly #timeline: DeliveryTimeline;
  readonly #records: FeedbackRecords;
  readonly #delivery: FeedbackDelivery;
  readonly #closing = new AbortController();
  /** The feedback that is being delivered. */
  readonly #delivering = new Set<string>();
  /** The feedback that the user has sent again while an earlier attempt was ending. */
  readonly #sendAgain = new Set<string>();
  /** The feedback that the user has sent again. Its failures are reported anew. */
  readonly #retriedByHand = new Set<string>();
  #stopFollowingNetwork: Dispose | undefined;

  constructor(deps: ServiceDeps) {
    this.#deps = deps;
    this.#timeline = new DeliveryTimeline(deps.diagnostics);
    const shared = { ...deps, timeline: this.#timeline, now: () => this.#now() };
    this.#records = new FeedbackRecords(shared);
    this.#delivery = new FeedbackDelivery({
      ...shared,
      records: this.#records,
      signal: this.#closing.signal,
      isRetriedByHand: ({ requestId }) => this.#retriedByHand.has(requestId),
      onWaiting: () => {
        this.#stopFollowingNetwork ??= onNetworkReturned(() => this.#resumeWithNetwork());
      },
    });
    this.#scheduler = new FeedbackConfirmationScheduler(
      () => this.#sendDue(),
      deps.onError,
      () => this.#now(),
    );
  }

  /** Saves new feedback and starts its delivery. Afterwards the caller may delete its files. */
  enqueue(submission: FeedbackSubmission): Promise<FeedbackRecord> {
    const { requestId } = submission;
    assertRequestId(requestId);
    return this.#queue.run(requestId, async () => {
      const record = await this.#saveNew(submission);
      void this.send(record);
      return record;
    });
  }

  /**
   * Sends the unfinished feedback of the current account. After a sign-in, this includes what the service has refused
   * for want of one.
   */
  async resume(reason: 'start' | 'login' | 'network'): Promise<void> {
    const records = await this.#records.list();
    for (const record of records) {
      const { state, attentionReason } = record;
      if (this.#delivering.has(record.requestId)) continue;
      const isWaiting = isDeliveryActive(state) || state === 'waiting-network';
      const isSignedInAgain = reason === 'login' && attentionReason === 'unauthorized';
      const isOverdue =
        state !== 'completed' && state !== 'expired' && this.#records.hasExpired(record);
      if (isWaiting || isSignedInAgain || isOverdue) void this.send(record);
    }
    if (reason === 'start') await this.#removeOld();
  }

  /** Returns the feedback of the current account, the newest first. */
  async list(): Promise<FeedbackDeliveryItem[]> {
    const items = (await this.#records.list()).map((record) => this.#toItem(record));
    return items.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
  }

  async getDeliveryItem(requestId: string): Promise<FeedbackDeliveryItem | undefined> {
    assertRequestId(requestId);
    const record = (await this.#records.list()).find((other) => other.requestId === requestId);
    return record && this.#toItem(record);
  }

  /** Sends the feedback again because the user asked for it. */
  retry(requestId: string): Promise<void> {
    return this.#queue.run('changes by the user', async () => {
      const record = await this.#records.require(requestId);
      if (record.state === 'completed') return;
      await this.#timeline.ensureDiagnostic(record);
      if (!canRetry(record) || this.#records.hasExpired(record)) {
        throw new FeedbackSubmissionError('此反馈当前无法重试。', requestId);
      }
      this.#retriedByHand.add(requestId);
      record.state = 'queued';
      delete record.attentionReason;
      record.nextAttemptAt = 0;
      await this.#records.save(record);
      if (this.#delivering.has(requestId)) this.#sendAgain.add(requestId);
      else void this.send(record);
    });
  }

  /** Deletes the feedback and its files. Throws while it is being sent. */
  remove(requestId: string): Promise<void> {
    return this.#queue.run('changes by the user', async () => {
      await this.#records.require(requestId);
      if (this.#delivering.has(requestId)) {
        throw new FeedbackSubmissionError('Feedback is being sent', requestId);
      }
      this.#scheduler.cancel(requestId);
      await this.#deps.store.remove([requestId]);
      await this.#deps.files.cleanup(requestId);
    });
  }

  /** Resolves as soon as the delivery has ended or waits for something, and after the given time in any case. */
  async waitForDelivery(
    requestId: string,
    timeoutMs = defaultWaitMs,
  ): Promise<{ state: FeedbackDeliveryState; url?: string }> {
    let stop: Dispose | undefined;
    let timer: NodeJS.Timeout | undefined;
    const settled = new Promise<FeedbackRecord>((resolve, reject) => {
      const look = (record: FeedbackRecord): void => {
        if (record.requestId !== requestId) return;
        try {
          this.#records.assertCurrent(record);
          if (!isDeliveryActive(record.state)) resolve(record);
        } catch (error) {
          reject(error);
        }
      };
      stop = this.#records.onChange(look);
      timer = setTimeout(() => {
        this.#records.require(requestId).then(resolve, reject);
      }, timeoutMs);
      this.#records.require(requestId).then(look, reject);
    });
    try {
      const { state, completedResult } = await settled;
      return { state, ...(completedResult?.url && { url: completedResult.url }) };
    } finally {
      stop?.();
      clearTimeout(timer);
    }
  }

  /** Returns the feedback with the request id or timeline, if it belongs to the account. */
  getRecordForDiagnostics(
    reference: string | { diagnosticId: string },
    accountScope: string,
  ): Promise<FeedbackRecord | undefined> {
    return this.#records.findForDiagnostics(reference, accountScope);
  }

  /** Copies the diagnostic package of a feedback to a file, so that the user can hand it to somebody. */
  async snapshotDiagnosticArchive(
    reference: string | { diagnosticId: string },
    accountScope: string,
    destination: string,
    {
      signal,
      assertActive,
      expectedDiagnosticId,
    }: { signal?: AbortSignal; assertActive?: () => void; expectedDiagnosticId?: string } = {},
  ): Promise<ArchiveSnapshot> {
    const check = (): void => {
      signal?.throwIfAborted();
      assertActive?.();
    };
    check();
    const record = await this.#records.findForDiagnostics(reference, accountScope);
    check();
    if (!record) return { included: false, reason: 'original_unavailable' };
    if (expectedDiagnosticId !== undefined && record.diagnosticId !== expectedDiagnosticId) {
      return { included: false, reason: 'diagnostic_association_mismatch' };
    }
    const copy = await this.#deps.files.snapshotArchive(record, destination, check);
    check();
    return copy;
  }

  /** Stops the deliveries. They continue at the next start. */
  dispose(): void {
    this.#closing.abort();
    this.#scheduler.dispose();
    this.#stopFollowingNetwork?.();
  }

  async #saveNew(submission: FeedbackSubmission): Promise<FeedbackRecord> {
    const { files, store } = this.#deps;
    const { requestId, assertContext, attachmentRecoveryBinding: binding } = submission;
    const known = (await store.load()).find((record) => record.requestId === requestId);
    if (known) {
      const record = normalizeFeedback(known);
      const isRepeated = binding !== undefined && record.attachmentRecoveryBinding === binding;
      if (isRepeated) return record;
      throw new FeedbackSubmissionError('Feedback was already submitted', requestId);
    }
    const record = createRecord(submission, new Date(this.#now()).toISOString());
    const assertActive = (): void => {
      assertContext?.();
      this.#records.assertCurrent(record);
    };
    assertActive();
    await this.#timeline.ensureDiagnostic(record);
    await this.#timeline.diagnosticOperation(record, 'save_local', async () => {
      const directory = await files.ensureTask(requestId, assertActive, binding);
      try {
        const { zipPath, imagePaths } = submission;
        const copied = await files.copy(directory, zipPath, imagePaths, assertActive);
        record.zipPath = copied.zipPath;
        record.imagePaths = copied.imagePaths;
        record.initiate = { ...record.initiate, ...copied.facts };
        await this.#records.save(record);
      } catch (error) {
        await files.cleanup(requestId);
        throw error;
      }
    });
    return record;
  }

  /** Delivers the feedback in the background. Its failures are stored with it and never reach the caller. */
  async send({ requestId }: Pick<FeedbackRecord, 'requestId'>): Promise<void> {
    if (this.#delivering.has(requestId) || this.#closing.signal.aborted) return;
    this.#delivering.add(requestId);
    this.#scheduler.cancel(requestId);
    const release = this.#deps.files.lease(requestId);
    let record: FeedbackRecord | undefined;
    try {
      await this.#slots.acquire(this.#closing.signal);
      try {
        record = await this.#records.require(requestId);
        this.#sendAgain.delete(requestId);
        await this.#delivery.deliver(record);
      } finally {
        this.#slots.release();
      }
    } catch (error) {
      if (!this.#closing.signal.aborted) this.#deps.onError(error);
    } finally {
      release();
      this.#delivering.delete(requestId);
      this.#timeline.setPhase(requestId, undefined);
      const next = record?.nextAttemptAt ?? 0;
      if (this.#sendAgain.delete(requestId)) {
        void this.send({ requestId });
      } else {
        this.#retriedByHand.delete(requestId);
        // Even if the last save has failed, because the disk was full.
        if (next > 0) this.#scheduler.schedule(requestId, next);
      }
    }
  }

  async #sendDue(): Promise<void> {
    for (const record of await this.#records.list()) {
      const isWaiting = record.state === 'waiting-network' || isDeliveryActive(record.state);
      // The stored time says nothing if its save has failed, or if the clock was set since.
      if (isWaiting && !this.#scheduler.has(record.requestId)) void this.send(record);
    }
  }

  #resumeWithNetwork(): void {
    this.#stopFollowingNetwork?.();
    this.#stopFollowingNetwork = undefined;
    this.resume('network').catch(this.#deps.onError);
  }

  /** Forgets what ended long ago, and deletes files whose feedback was never saved. */
  async #removeOld(): Promise<void> {
    const { store, files } = this.#deps;
    const { records: stored, encryptedReadable } = await store.loadState();
    // The files of feedback whose records a locked keyring hides look abandoned.
    if (!encryptedReadable) return;
    const records = stored.map(normalizeFeedback);
    const limit = this.#now() - historyMs;
    const [ended, open] = [true, false].map((hasEnded) =>
      records.filter(({ state }) => (state === 'completed' || state === 'expired') === hasEnded),
    ) as [FeedbackRecord[], FeedbackRecord[]];
    const old = ended.filter(({ updatedAt }) => Date.parse(updatedAt) < limit);
    if (old.length > 0) await store.remove(old.map(({ requestId }) => requestId));
    // A crash can come between the end of a delivery and the removal of its files.
    const recorded = new Set(open.map(({ requestId }) => requestId));
    await files.removeAbandoned(recorded, this.#now() - dayMs);
  }

  #toItem(record: FeedbackRecord): FeedbackDeliveryItem {
    const { requestId, diagnosticId, initiate, createdAt, updatedAt, completedResult } = record;
    const { url, isLocalOnly } = completedResult ?? {};
    const isExpired =
      record.state !== 'completed' &&
      !this.#delivering.has(requestId) &&
      this.#records.hasExpired(record);
    const attentionReason =
      record.stage === 'COMPLETED' ? 'legacy-completed' : record.attentionReason;
    return {
      requestId,
      ...(diagnosticId !== undefined && { diagnosticId }),
      description: initiate.description,
      createdAt,
      updatedAt,
      state: isExpired ? 'expired' : record.state,
      ...(attentionReason !== undefined && { attentionReason }),
      canRetry: !isExpired && canRetry(record),
      ...(url && { url }),
      ...(isLocalOnly && { isLocalOnly }),
      ...(isRemoteLogFeedback(record) && { isLogRequest: true }),
    };
  }

  #now(): number {
    return (this.#deps.now ?? Date.now)();
  }
}
