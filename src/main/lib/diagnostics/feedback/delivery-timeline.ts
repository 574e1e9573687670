import type { FeedbackPhase } from '#shared/diagnostics/feedback-timeline.ts';
import type { FeedbackDiagnostics, FeedbackEvent } from '../timeline/types.ts';
import { canRetry, type FeedbackRecord } from './types.ts';

/** The steps of a delivery that its timeline names. */
export type DeliveryPhase = FeedbackPhase | 'validate_attachments' | 'delivery';

const localPhases: ReadonlySet<string> = new Set([
  'save_progress',
  'validate_attachments',
  'save_local',
]);

/** Writes the steps of deliveries to the timelines of their feedback. A failure there never changes a delivery. */
export class DeliveryTimeline {
  /** Returns undefined if timelines are not available. */
  readonly #getDiagnostics: () => FeedbackDiagnostics | undefined;
  /** The current step of each delivery. */
  readonly #phases = new Map<string, DeliveryPhase>();

  constructor(getDiagnostics: () => FeedbackDiagnostics | undefined) {
    this.#getDiagnostics = getDiagnostics;
  }

  phaseOf(requestId: string): DeliveryPhase | undefined {
    return this.#phases.get(requestId);
  }

  setPhase(requestId: string, phase: DeliveryPhase | undefined): void {
    if (phase) this.#phases.set(requestId, phase);
    else this.#phases.delete(requestId);
  }

  /** Opens a timeline for feedback that has none. */
  async ensureDiagnostic(record: FeedbackRecord): Promise<void> {
    if (record.diagnosticId !== undefined) return;
    const { accountScope, endpoint } = record;
    try {
      const diagnostics = this.#getDiagnostics();
      const start = { accountScope, entrySource: 'feedback_delivery', endpoint };
      const started = await diagnostics?.start(start);
      if (started) record.diagnosticId = started.diagnosticId;
    } catch {
      // The feedback is delivered without a timeline.
    }
  }

  /** Runs a step of the delivery and records how it went. */
  async diagnosticOperation<Value>(
    record: FeedbackRecord,
    phase: DeliveryPhase,
    work: () => Promise<Value>,
  ): Promise<Value> {
    const { requestId, attempt } = record;
    this.#phases.set(requestId, phase);
    const startedAt = performance.now();
    const note = (event: FeedbackEvent): Promise<void> =>
      this.#tell(record, (diagnostics, id) => diagnostics.record(id, { attempt, ...event }));
    const elapsed = (): number => Math.floor(performance.now() - startedAt);
    await note({ phase, event: 'started' });
    try {
      const value = await work();
      const critical = phase === 'save_progress';
      await note({ phase, event: 'succeeded', elapsedMs: elapsed(), critical });
      return value;
    } catch (error) {
      const failed = this.#phases.get(requestId) ?? phase;
      await note({ phase: failed, event: 'failed', elapsedMs: elapsed(), error, critical: true });
      throw error;
    }
  }

  updateState(record: FeedbackRecord): Promise<void> {
    const { state, endpoint, requestId } = record;
    const retryable = canRetry(record);
    return this.#tell(record, (diagnostics, diagnosticId) =>
      diagnostics.updateState(diagnosticId, {
        state,
        savedLocally: true,
        retryable,
        endpoint,
        requestId,
      }),
    );
  }

  /** Records a failure, of which the user learns: again if they have asked for the attempt. */
  diagnosticFailure(
    record: FeedbackRecord,
    phase: DeliveryPhase,
    error: unknown,
    isWanted: boolean,
  ): Promise<void> {
    const { state, attentionReason } = record;
    const isWaiting = state === 'waiting-network';
    const waitingCategory = localPhases.has(phase) ? 'files' : 'temporary';
    return this.#tell(record, (diagnostics, diagnosticId) =>
      diagnostics.fail(diagnosticId, {
        kind: state === 'expired' || isWaiting ? state : 'needs-attention',
        category: isWaiting ? waitingCategory : attentionReason,
        phase,
        error,
        state,
        savedLocally: true,
        retryable: canRetry(record),
        ...(isWanted && { forceNotification: true }),
      }),
    );
  }

  async #tell(
    { diagnosticId }: FeedbackRecord,
    write: (diagnostics: FeedbackDiagnostics, diagnosticId: string) => Promise<void>,
  ): Promise<void> {
    const diagnostics = this.#getDiagnostics();
    if (!diagnostics || diagnosticId === undefined) return;
    await write(diagnostics, diagnosticId).catch(() => {});
  }
}
