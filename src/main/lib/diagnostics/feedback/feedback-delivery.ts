import { sha256OfFile } from '#main/lib/system/digest.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import {
  type FeedbackOpening,
  feedbackOpeningSchema,
  type FeedbackProgress,
  isLastingRefusal,
} from '#shared/diagnostics/feedback-wire.ts';
import { FeedbackScopeChangedError, type FeedbackSubmissionScope } from '../timeline/types.ts';
import type { DeliveryPhase, DeliveryTimeline } from './delivery-timeline.ts';
import type { FeedbackRecords } from './feedback-records.ts';
import type { FeedbackSubmissionFiles } from './task-files.ts';
import type { FeedbackNetworkTransport } from './transport.ts';
import { FeedbackAttachmentError, type FeedbackRecord, FeedbackServiceError } from './types.ts';

/** With the delays below, they last for about two days. */
const maxAutomaticRetries = 50;
const backoffs = {
  retry: { firstMs: 5000, maxMs: 60 * 60_000, spread: [0.8, 1.2] },
  confirmation: { firstMs: 2000, maxMs: 10 * 60_000 },
} as const;

export interface FeedbackDeliveryDeps {
  files: FeedbackSubmissionFiles;
  getScope: () => FeedbackSubmissionScope;
  transport: (
    record: FeedbackRecord,
    assertCurrent: () => void,
    signal: AbortSignal,
  ) => FeedbackNetworkTransport;
  /** Returns how long to wait after the given number of earlier attempts. */
  delay?: (next: keyof typeof backoffs, attempts: number) => number;
}

interface Deps extends FeedbackDeliveryDeps {
  records: FeedbackRecords;
  timeline: DeliveryTimeline;
  now: () => number;
  /** Aborted when the application quits. */
  signal: AbortSignal;
  /** Returns whether the user has asked for this attempt. */
  isRetriedByHand: (record: FeedbackRecord) => boolean;
  /** Called when feedback has to wait for the network. */
  onWaiting: () => void;
}

/** Makes one attempt after another to deliver feedback, and stores with it how each has ended. */
export class FeedbackDelivery {
  readonly #deps: Deps;
  /** How often the service was asked whether feedback has arrived. */
  readonly #confirmations = new Map<string, number>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Sends the feedback, or asks whether it has arrived. Throws only if something else has interrupted that. */
  async deliver(record: FeedbackRecord): Promise<void> {
    const assertCurrent = (): void => {
      this.#deps.signal.throwIfAborted();
      this.#deps.records.assertCurrent(record);
    };
    const { requestId } = record;
    if (record.state === 'completed' || record.state === 'expired') return;
    const transport = this.#deps.transport(record, assertCurrent, this.#deps.signal);
    try {
      if (this.#deps.records.hasExpired(record)) return await this.#expire(record, transport);
      const progress =
        record.state === 'confirming'
          ? await this.#deps.timeline.diagnosticOperation(record, 'status', () =>
              transport.readStatus(),
            )
          : await this.#upload(record, transport);
      if (progress.state === 'received') return await this.#complete(record, progress);
      if (progress.state === 'uploading') throw new Error('The feedback service has lost files');
      const polls = this.#confirmations.get(requestId) ?? 0;
      this.#confirmations.set(requestId, polls + 1);
      record.state = 'confirming';
      record.nextAttemptAt = this.#timeOf('confirmation', polls);
      await this.#deps.records.save(record);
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
    const isAutomatic = record.attempt > 0 && !this.#deps.isRetriedByHand(record);
    if (isAutomatic) record.automaticRetryCount = (record.automaticRetryCount ?? 0) + 1;
    record.attempt += 1;
    record.trackingAttempt = record.attempt;
    record.state = 'sending';
    record.nextAttemptAt = 0;
    record.endpoint ||= this.#deps.getScope().endpoint;
    await this.#deps.records.save(record);
    const opening = await this.#deps.timeline.diagnosticOperation(
      record,
      'validate_attachments',
      () => this.#checkFiles(record),
    );
    const run = <Value>(phase: DeliveryPhase, work: () => Promise<Value>): Promise<Value> =>
      this.#deps.timeline.diagnosticOperation(record, phase, work);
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
    await this.#deps.records.saveAndReport(record, {
      result: 'success',
      is_final: true,
      stage: 'delivery',
    });
    this.#confirmations.delete(record.requestId);
    await this.#deps.files.cleanup(record.requestId);
  }

  async #expire(record: FeedbackRecord, transport: FeedbackNetworkTransport): Promise<void> {
    if (record.attempt > 0) {
      try {
        const progress = await this.#deps.timeline.diagnosticOperation(
          record,
          'expire_server',
          () =>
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
    await this.#deps.timeline.diagnosticOperation(record, 'expire_local', async () => {
      await this.#deps.records.saveAndReport(record, {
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
    const phase = this.#deps.timeline.phaseOf(record.requestId) ?? 'delivery';
    const reason = attentionReasonOf(error);
    const retries = record.automaticRetryCount ?? 0;
    if (reason === undefined && retries >= maxAutomaticRetries) {
      return this.#stopAutomaticRetries(record);
    }
    if (reason === undefined) {
      record.state = 'waiting-network';
      record.nextAttemptAt = this.#timeOf('retry', retries);
      this.#deps.onWaiting();
    } else {
      record.state = 'needs-attention';
      record.attentionReason = reason;
      record.nextAttemptAt = 0;
    }
    await this.#deps.records.saveAndReport(record, {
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

  async #stopAutomaticRetries(record: FeedbackRecord): Promise<void> {
    record.state = 'needs-attention';
    record.attentionReason = 'retry-limit';
    record.nextAttemptAt = 0;
    await this.#deps.records.saveAndReport(record, {
      result: 'failure',
      is_final: false,
      stage: 'delivery',
      error_code: 'FEEDBACK_AUTOMATIC_RETRY_LIMIT',
    });
    const error = new Error('Automatic feedback retry limit reached');
    await this.#diagnosticFailure(record, 'delivery', error);
  }

  #diagnosticFailure(record: FeedbackRecord, phase: DeliveryPhase, error: unknown): Promise<void> {
    const isWanted = this.#deps.isRetriedByHand(record);
    return this.#deps.timeline.diagnosticFailure(record, phase, error, isWanted);
  }

  /** Returns whether the application quits or another account signs in, which says nothing about the feedback. */
  #isInterruption(error: unknown): boolean {
    return this.#deps.signal.aborted || error instanceof FeedbackScopeChangedError;
  }

  #timeOf(next: keyof typeof backoffs, attempts: number): number {
    const { delay = (kind, count) => backoffDelay(count, backoffs[kind]) } = this.#deps;
    return this.#deps.now() + delay(next, attempts);
  }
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
