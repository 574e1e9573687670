import { onNetworkReturned } from '#main/lib/network/network-return.ts';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { Slots } from '#shared/async/slots.ts';
import {
  type FeedbackDeliveryItem,
  type FeedbackFailureResult,
  feedbackIdSchema,
} from '#shared/diagnostics/feedback.ts';
import {
  type FeedbackDeliveryState,
  isDeliveryActive,
} from '#shared/diagnostics/feedback-timeline.ts';
import {
  type FeedbackOpening,
  feedbackOpeningSchema,
  type FeedbackProgress,
  isLastingRefusal,
} from '#shared/diagnostics/feedback-wire.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  ANONYMOUS_FEEDBACK_SCOPE,
  type FeedbackDiagnostics,
  FeedbackScopeChangedError,
  type FeedbackSubmissionScope,
} from '../timeline/types.ts';
import { FeedbackConfirmationScheduler } from './confirmation-scheduler.ts';
import { type DeliveryPhase, DeliveryTimeline } from './delivery-timeline.ts';
import type { FeedbackPendingStore } from './pending-store.ts';
import type { ArchiveSnapshot, FeedbackSubmissionFiles } from './task-files.ts';
import type { FeedbackNetworkTransport } from './transport.ts';
import {
  canRetry,
  FeedbackAttachmentError,
  type FeedbackRecord,
  FeedbackServiceError,
  FeedbackSubmissionError,
  isRemoteLogFeedback,
  normalizeFeedback,
} from './types.ts';

const dayMs = 24 * 60 * 60_000;
const expiryMs = 14 * dayMs;
const historyMs = 90 * dayMs;
/** With the delays below, they last for about two days. */
const maxAutomaticRetries = 50;
const backoffs = {
  retry: { firstMs: 5000, maxMs: 60 * 60_000, spread: [0.8, 1.2] },
  confirmation: { firstMs: 2000, maxMs: 10 * 60_000 },
} as const;
const defaultWaitMs = 10_000;
const maxConcurrentDeliveries = 2;
export interface FeedbackOperationResult {
  result: 'success' | 'failure';
  /** Whether nothing can follow. */
  is_final: boolean;
  stage: string;
  error_code?: string;
  attempt_no: number;
}

export interface FeedbackSubmission extends FeedbackSubmissionScope {
  requestId: string;
  diagnosticId?: string;
  /** The files are copied, and may be deleted afterwards. */
  zipPath: string;
  imagePaths: readonly string[];
  origin?: string;
  /** Throws once the submission is not wanted any more. */
  assertContext?: () => void;
  /** Lets a repeated submission take over the files of an interrupted one. */
  attachmentRecoveryBinding?: string;
  chain: FeedbackRecord['chain'];
  initiate: FeedbackRecord['initiate'];
  trackingContext?: FeedbackRecord['trackingContext'];
}

interface ServiceDeps {
  /** Returns undefined if timelines are not available. */
  diagnostics: () => FeedbackDiagnostics | undefined;
  store: Pick<FeedbackPendingStore, 'load' | 'loadState' | 'remove' | 'save'>;
  files: FeedbackSubmissionFiles;
  getScope: () => FeedbackSubmissionScope;
  /** Returns the account under which timelines are kept. */
  getAccountScope: () => string;
  transport: (
    record: FeedbackRecord,
    assertCurrent: () => void,
    signal: AbortSignal,
  ) => FeedbackNetworkTransport;
  onError: (error: unknown) => void;
  onOperationResult: (
    context: NonNullable<FeedbackRecord['trackingContext']>,
    result: FeedbackOperationResult,
  ) => void;
  now?: () => number;
  /** Returns how long to wait after the given number of earlier attempts. */
  delay?: (next: keyof typeof backoffs, attempts: number) => number;
}

/**
 * Delivers feedback. It is saved before anything is sent, so it survives a crash, and the service recognises its request
 * id, so it arrives once however often it is sent.
 */
export class FeedbackSubmissionService {
  readonly #deps: ServiceDeps;
  readonly #changed = new Emitter<FeedbackRecord>();
  readonly #queue = new KeyedMutex();
  readonly #slots = new Slots({ concurrency: maxConcurrentDeliveries });
  readonly #scheduler: FeedbackConfirmationScheduler;
  readonly #timeline: DeliveryTimeline;
  readonly #closing = new AbortController();
  /** The feedback that is being delivered. */
  readonly #delivering = new Set<string>();
  /** The feedback that the user has sent again while an earlier attempt was ending. */
  readonly #sendAgain = new Set<string>();
  /** The feedback that the user has sent again. Its failures are reported anew. */
  readonly #retriedByHand = new Set<string>();
  /** How often the service was asked whether feedback has arrived. */
  readonly #confirmations = new Map<string, number>();
  #stopFollowingNetwork: Dispose | undefined;

  constructor(deps: ServiceDeps) {
    this.#deps = deps;
    this.#timeline = new DeliveryTimeline(deps.diagnostics);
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
    const records = await this.#listRecords();
    for (const record of records) {
      const { state, attentionReason } = record;
      if (this.#delivering.has(record.requestId)) continue;
      const isWaiting = isDeliveryActive(state) || state === 'waiting-network';
      const isSignedInAgain = reason === 'login' && attentionReason === 'unauthorized';
      const isOverdue = state !== 'completed' && state !== 'expired' && this.expired(record);
      if (isWaiting || isSignedInAgain || isOverdue) void this.send(record);
    }
    if (reason === 'start') await this.#removeOld();
  }

  /** Returns the feedback of the current account, the newest first. */
  async list(): Promise<FeedbackDeliveryItem[]> {
    const items = (await this.#listRecords()).map((record) => this.#toItem(record));
    return items.sort((a, b) => b.createdAt.localeCompare(a.createdAt));
  }

  async getDeliveryItem(requestId: string): Promise<FeedbackDeliveryItem | undefined> {
    assertRequestId(requestId);
    const record = (await this.#listRecords()).find((other) => other.requestId === requestId);
    return record && this.#toItem(record);
  }

  /** Sends the feedback again because the user asked for it. */
  retry(requestId: string): Promise<void> {
    return this.#queue.run('changes by the user', async () => {
      const record = await this.requireRecord(requestId);
      if (record.state === 'completed') return;
      await this.#timeline.ensureDiagnostic(record);
      if (!canRetry(record) || this.expired(record)) {
        throw new FeedbackSubmissionError('此反馈当前无法重试。', requestId);
      }
      this.#retriedByHand.add(requestId);
      record.state = 'queued';
      delete record.attentionReason;
      record.nextAttemptAt = 0;
      await this.save(record);
      if (this.#delivering.has(requestId)) this.#sendAgain.add(requestId);
      else void this.send(record);
    });
  }

  /** Deletes the feedback and its files. Throws while it is being sent. */
  remove(requestId: string): Promise<void> {
    return this.#queue.run('changes by the user', async () => {
      await this.requireRecord(requestId);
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
          this.guard(record);
          if (!isDeliveryActive(record.state)) resolve(record);
        } catch (error) {
          reject(error);
        }
      };
      stop = this.#changed.on(look);
      timer = setTimeout(() => {
        this.requireRecord(requestId).then(resolve, reject);
      }, timeoutMs);
      this.requireRecord(requestId).then(look, reject);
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
  async getRecordForDiagnostics(
    reference: string | { diagnosticId: string },
    accountScope: string,
  ): Promise<FeedbackRecord | undefined> {
    const isId = typeof reference === 'string';
    if (isId) assertRequestId(reference);
    else if (!feedbackIdSchema.safeParse(reference.diagnosticId).success) {
      throw new FeedbackScopeChangedError();
    }
    const assertCurrent = (): void => {
      if (this.#deps.getAccountScope() !== accountScope) throw new FeedbackScopeChangedError();
    };
    assertCurrent();
    const stored = await this.#deps.store.load();
    assertCurrent();
    const { allowAnonymousDelivery } = this.#deps.getScope();
    const found = stored.find((record) => {
      const isMeant = isId
        ? record.requestId === reference
        : record.diagnosticId === reference.diagnosticId;
      return isMeant && matches(record, { accountScope, allowAnonymousDelivery });
    });
    return found && normalizeFeedback(found);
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
    const record = await this.getRecordForDiagnostics(reference, accountScope);
    check();
    if (!record) return { included: false, reason: 'original_unavailable' };
    if (expectedDiagnosticId !== undefined && record.diagnosticId !== expectedDiagnosticId) {
      return { included: false, reason: 'diagnostic_association_mismatch' };
    }
    const copy = await this.#deps.files.snapshotArchive(record, destination, check);
    check();
    return copy;
  }

  expired({ createdAt }: FeedbackRecord): boolean {
    return Date.parse(createdAt) + expiryMs < this.#now();
  }

  /** Throws `FeedbackScopeChangedError` once the feedback is not the current account's. */
  guard(record: FeedbackRecord): void {
    if (!matches(record, this.#deps.getScope())) throw new FeedbackScopeChangedError();
  }

  async requireRecord(requestId: string): Promise<FeedbackRecord> {
    assertRequestId(requestId);
    const record = (await this.#listRecords()).find((other) => other.requestId === requestId);
    if (record) return record;
    throw new FeedbackSubmissionError('未找到当前账号的反馈。', requestId);
  }

  /** Stops the deliveries. They continue at the next start. */
  dispose(): void {
    this.#closing.abort();
    this.#scheduler.dispose();
    this.#stopFollowingNetwork?.();
  }

  async #listRecords(): Promise<FeedbackRecord[]> {
    const scope = this.#deps.getScope();
    const stored = await this.#deps.store.load();
    if (this.#deps.getScope().accountScope !== scope.accountScope) {
      throw new FeedbackScopeChangedError();
    }
    return stored.filter((record) => matches(record, scope)).map(normalizeFeedback);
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
      this.guard(record);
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
        await this.save(record);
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
        record = await this.requireRecord(requestId);
        this.#sendAgain.delete(requestId);
        await this.#deliver(record);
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

  async #deliver(record: FeedbackRecord): Promise<void> {
    const assertCurrent = (): void => {
      this.#closing.signal.throwIfAborted();
      this.guard(record);
    };
    const { requestId } = record;
    if (record.state === 'completed' || record.state === 'expired') return;
    const transport = this.#deps.transport(record, assertCurrent, this.#closing.signal);
    try {
      if (this.expired(record)) return await this.#expire(record, transport);
      const progress =
        record.state === 'confirming'
          ? await this.#timeline.diagnosticOperation(record, 'status', () => transport.readStatus())
          : await this.#upload(record, transport);
      if (progress.state === 'received') return await this.#complete(record, progress);
      if (progress.state === 'uploading') throw new Error('The feedback service has lost files');
      const polls = this.#confirmations.get(requestId) ?? 0;
      this.#confirmations.set(requestId, polls + 1);
      record.state = 'confirming';
      record.nextAttemptAt = this.#timeOf('confirmation', polls);
      await this.save(record);
    } catch (error) {
      // The record stays as it is for the account's next sign-in, or for the next start.
      if (this.#isInterruption(error)) throw error;
      await this.#fail(record, error);
    }
  }

  async #upload(
    record: FeedbackRecord,
    transport: FeedbackNetworkTransport,
  ): Promise<FeedbackProgress> {
    const isAutomatic = record.attempt > 0 && !this.#retriedByHand.has(record.requestId);
    if (isAutomatic) record.automaticRetryCount = (record.automaticRetryCount ?? 0) + 1;
    record.attempt += 1;
    record.trackingAttempt = record.attempt;
    record.state = 'sending';
    record.nextAttemptAt = 0;
    record.endpoint ||= this.#deps.getScope().endpoint;
    await this.save(record);
    const opening = await this.#timeline.diagnosticOperation(record, 'validate_attachments', () =>
      this.#checkFiles(record),
    );
    const run = <Value>(phase: DeliveryPhase, work: () => Promise<Value>): Promise<Value> =>
      this.#timeline.diagnosticOperation(record, phase, work);
    const progress = await run('initiate', () => transport.open(opening));
    if (progress.state !== 'uploading') return progress;
    if (record.imagePaths.length > 0) {
      await run('upload_images', async () => {
        for (const image of record.imagePaths) await transport.upload(image, progress);
      });
    }
    await run(record.chain === 'direct' ? 'upload_jupa' : 'upload_legacy', () =>
      transport.upload(record.zipPath, progress),
    );
    const result = await run('finalize', () => transport.finalize());
    const urls = result.files.flatMap(({ url }) => (url ? [url] : []));
    if (urls.length > 0) record.imageURLs = urls;
    return result;
  }

  /** Returns what opens the upload. Throws if the files are not those that were saved. */
  async #checkFiles(record: FeedbackRecord): Promise<FeedbackOpening> {
    const { files } = this.#deps;
    const { requestId, initiate } = record;
    // A record of an earlier release names a file in the temporary directory.
    record.zipPath =
      (await files.migrateLegacy(requestId, record.zipPath, initiate)) ?? record.zipPath;
    await files.validate(requestId, record.zipPath, record.imagePaths);
    await files.verifyArchive(record.zipPath, initiate);
    const images: FeedbackOpening['images'] = [];
    for (const image of record.imagePaths) {
      const { size } = await files.validateFile(image);
      images.push({ name: nameOf(image), size, sha256: await sha256OfFile(image) });
    }
    return feedbackOpeningSchema.parse({
      extra: '',
      ide_type: '',
      ide_version: '',
      plugin_version: '',
      ...initiate,
      request_id: requestId,
      images,
      chain: record.chain,
    });
  }

  async #complete(record: FeedbackRecord, progress: FeedbackProgress): Promise<void> {
    const { url, is_local_only: isLocalOnly } = progress;
    record.state = 'completed';
    record.nextAttemptAt = 0;
    delete record.attentionReason;
    record.completedResult = { ...(url && { url }), ...(isLocalOnly && { isLocalOnly }) };
    await this.saveAndReport(record, { result: 'success', is_final: true, stage: 'delivery' });
    this.#confirmations.delete(record.requestId);
    await this.#deps.files.cleanup(record.requestId);
  }

  async #expire(record: FeedbackRecord, transport: FeedbackNetworkTransport): Promise<void> {
    if (record.attempt > 0) {
      try {
        const progress = await this.#timeline.diagnosticOperation(record, 'expire_server', () =>
          // A connection that was kept open may have died unnoticed.
          transport.withdraw().catch(() => transport.withdraw()),
        );
        // Only its confirmation was lost.
        if (progress.state === 'received') return await this.#complete(record, progress);
      } catch (error) {
        if (this.#isInterruption(error)) throw error;
        // The service forgets unfinished uploads by itself.
      }
    }
    record.state = 'expired';
    record.nextAttemptAt = 0;
    await this.#timeline.diagnosticOperation(record, 'expire_local', async () => {
      await this.saveAndReport(record, {
        result: 'failure',
        is_final: true,
        stage: 'delivery',
        error_code: 'FEEDBACK_EXPIRED',
      });
      await this.#deps.files.cleanup(record.requestId);
    });
    await this.#diagnosticFailure(record, 'expire_local', new Error('Feedback has expired'));
  }

  async #fail(record: FeedbackRecord, error: unknown): Promise<void> {
    const phase = this.#timeline.phaseOf(record.requestId) ?? 'delivery';
    const reason = attentionReasonOf(error);
    const retries = record.automaticRetryCount ?? 0;
    if (reason === undefined && retries >= maxAutomaticRetries) {
      return this.stopAutomaticRetries(record);
    }
    if (reason === undefined) {
      record.state = 'waiting-network';
      record.nextAttemptAt = this.#timeOf('retry', retries);
      this.#stopFollowingNetwork ??= onNetworkReturned(() => this.#resumeWithNetwork());
    } else {
      record.state = 'needs-attention';
      record.attentionReason = reason;
      record.nextAttemptAt = 0;
    }
    await this.saveAndReport(record, {
      result: 'failure',
      is_final: false,
      stage: phase,
      error_code:
        error instanceof FeedbackServiceError
          ? (error.serviceCode ?? `HTTP_${error.status}`)
          : 'FEEDBACK_ATTEMPT_FAILED',
    });
    await this.#diagnosticFailure(record, phase, error);
  }

  async stopAutomaticRetries(record: FeedbackRecord): Promise<void> {
    record.state = 'needs-attention';
    record.attentionReason = 'retry-limit';
    record.nextAttemptAt = 0;
    await this.saveAndReport(record, {
      result: 'failure',
      is_final: false,
      stage: 'delivery',
      error_code: 'FEEDBACK_AUTOMATIC_RETRY_LIMIT',
    });
    const error = new Error('Automatic feedback retry limit reached');
    await this.#diagnosticFailure(record, 'delivery', error);
  }

  /** Stores the record. No other code does. */
  async save(record: FeedbackRecord): Promise<void> {
    const { requestId } = record;
    const phase = this.#timeline.phaseOf(requestId);
    await this.#timeline.diagnosticOperation(record, 'save_progress', async () => {
      record.updatedAt = new Date(this.#now()).toISOString();
      await this.#deps.store.save(record);
    });
    // The step that is running has not ended with the save.
    this.#timeline.setPhase(requestId, phase);
    await this.#timeline.updateState(record);
    this.#changed.emit(record);
  }

  /** Stores the record, and reports the result if the submission's start was reported. */
  async saveAndReport(
    record: FeedbackRecord,
    result: Omit<FeedbackOperationResult, 'attempt_no'>,
  ): Promise<void> {
    const { trackingContext, trackingAttempt = 1, trackingFinal } = record;
    const isReported = trackingContext !== undefined && !trackingFinal && this.#isCurrent(record);
    if (isReported && result.is_final) record.trackingFinal = true;
    try {
      await this.save(record);
    } catch (error) {
      if (trackingFinal === undefined) delete record.trackingFinal;
      else record.trackingFinal = trackingFinal;
      throw error;
    }
    if (!isReported) return;
    try {
      const attempt = Math.max(1, trackingAttempt);
      this.#deps.onOperationResult(trackingContext, { ...result, attempt_no: attempt });
    } catch {
      // Usage statistics never disturb a delivery.
    }
  }

  #diagnosticFailure(record: FeedbackRecord, phase: DeliveryPhase, error: unknown): Promise<void> {
    const isWanted = this.#retriedByHand.has(record.requestId);
    return this.#timeline.diagnosticFailure(record, phase, error, isWanted);
  }

  #isCurrent(record: FeedbackRecord): boolean {
    try {
      this.guard(record);
      return true;
    } catch {
      return false;
    }
  }

  /** Returns whether the application quits or another account signs in, which says nothing about the feedback. */
  #isInterruption(error: unknown): boolean {
    return this.#closing.signal.aborted || error instanceof FeedbackScopeChangedError;
  }

  async #sendDue(): Promise<void> {
    for (const record of await this.#listRecords()) {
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
      record.state !== 'completed' && !this.#delivering.has(requestId) && this.expired(record);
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

  #timeOf(next: keyof typeof backoffs, attempts: number): number {
    const { delay = (kind, count) => backoffDelay(count, backoffs[kind]) } = this.#deps;
    return this.#now() + delay(next, attempts);
  }

  #now(): number {
    return (this.#deps.now ?? Date.now)();
  }
}

function createRecord(submission: FeedbackSubmission, createdAt: string): FeedbackRecord {
  const { requestId, diagnosticId, accountScope, endpoint, chain, initiate } = submission;
  const { origin, attachmentRecoveryBinding, trackingContext } = submission;
  return {
    version: 2,
    requestId,
    ...(diagnosticId !== undefined && { diagnosticId }),
    accountScope,
    endpoint,
    state: 'queued',
    createdAt,
    updatedAt: createdAt,
    chain,
    zipPath: '',
    imagePaths: [],
    imageURLs: [],
    attempt: 0,
    automaticRetryCount: 0,
    nextAttemptAt: 0,
    initiate,
    ...(origin !== undefined && { origin }),
    ...(attachmentRecoveryBinding !== undefined && { attachmentRecoveryBinding }),
    ...(trackingContext && { trackingContext }),
  };
}

function assertRequestId(requestId: string): void {
  if (!feedbackIdSchema.safeParse(requestId).success) throw new Error('Invalid feedback id');
}

function matches(
  { accountScope }: Pick<FeedbackRecord, 'accountScope'>,
  scope: Pick<FeedbackSubmissionScope, 'accountScope' | 'allowAnonymousDelivery'>,
): boolean {
  const isAnonymous = accountScope === ANONYMOUS_FEEDBACK_SCOPE;
  return accountScope === scope.accountScope || (isAnonymous && scope.allowAnonymousDelivery);
}

/** Returns why the user has to act, or undefined if a later attempt may succeed by itself. */
function attentionReasonOf(error: unknown): string | undefined {
  if (error instanceof FeedbackAttachmentError) return 'files';
  if (!(error instanceof FeedbackServiceError)) return undefined;
  const { status } = error;
  if (status === 401 || status === 403) return 'unauthorized';
  return isLastingRefusal(status) ? 'rejected' : undefined;
}

function nameOf(file: string): string {
  return file.slice(Math.max(file.lastIndexOf('/'), file.lastIndexOf('\\')) + 1);
}

/** Returns what a page learns of a submission that has failed. */
export function toFeedbackFailureResult(error: unknown): FeedbackFailureResult {
  const readId = (name: string): string | undefined =>
    feedbackIdSchema.safeParse(isRecord(error) ? error[name] : undefined).data;
  const [requestId, diagnosticId] = [readId('requestId'), readId('diagnosticId')];
  const ownCode = errorCode(error);
  const code = ownCode === 'ENOSPC' || ownCode === 'EDQUOT' ? 'DISK_FULL' : ownCode;
  return {
    success: false,
    pending: false,
    message: error instanceof Error ? error.message : 'Failed to submit feedback',
    ...(code && { code }),
    ...(requestId && { requestId }),
    ...(diagnosticId && { diagnosticId }),
  };
}
