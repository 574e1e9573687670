import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import {
  ANONYMOUS_FEEDBACK_SCOPE,
  FeedbackScopeChangedError,
  type FeedbackSubmissionScope,
} from '../timeline/types.ts';
import type { DeliveryTimeline } from './delivery-timeline.ts';
import type { FeedbackPendingStore } from './pending-store.ts';
import { type FeedbackRecord, FeedbackSubmissionError, normalizeFeedback } from './types.ts';

const expiryMs = 14 * 24 * 60 * 60_000;

export interface FeedbackOperationResult {
  result: 'success' | 'failure';
  /** Whether nothing can follow. */
  is_final: boolean;
  stage: string;
  error_code?: string;
  attempt_no: number;
}

export interface FeedbackRecordsDeps {
  store: Pick<FeedbackPendingStore, 'load' | 'save'>;
  getScope: () => FeedbackSubmissionScope;
  /** Returns the account under which timelines are kept. */
  getAccountScope: () => string;
  onOperationResult: (
    context: NonNullable<FeedbackRecord['trackingContext']>,
    result: FeedbackOperationResult,
  ) => void;
}

/** The stored feedback of the current account. */
export class FeedbackRecords {
  readonly #deps: FeedbackRecordsDeps & { timeline: DeliveryTimeline; now: () => number };
  readonly #changed = new Emitter<FeedbackRecord>();

  constructor(deps: FeedbackRecordsDeps & { timeline: DeliveryTimeline; now: () => number }) {
    this.#deps = deps;
  }

  /** Tells of each record that is stored. */
  onChange(listener: (record: FeedbackRecord) => void): Dispose {
    return this.#changed.on(listener);
  }

  /** Returns the feedback with the request id or timeline, if it belongs to the account. */
  async findForDiagnostics(
    reference: string | { diagnosticId: string },
    accountScope: string,
  ): Promise<FeedbackRecord | undefined> {
    const isId = typeof reference === 'string';
    if (isId) assertRequestId(reference);
    else if (!feedbackIdSchema.safeParse(reference.diagnosticId).success) {
      throw new FeedbackScopeChangedError();
    }
    const assertSameAccount = (): void => {
      if (this.#deps.getAccountScope() !== accountScope) throw new FeedbackScopeChangedError();
    };
    assertSameAccount();
    const stored = await this.#deps.store.load();
    assertSameAccount();
    const { allowAnonymousDelivery } = this.#deps.getScope();
    const found = stored.find((record) => {
      const isMeant = isId
        ? record.requestId === reference
        : record.diagnosticId === reference.diagnosticId;
      return isMeant && matches(record, { accountScope, allowAnonymousDelivery });
    });
    return found && normalizeFeedback(found);
  }

  /** Returns whether the feedback is too old to be sent. */
  hasExpired({ createdAt }: FeedbackRecord): boolean {
    return Date.parse(createdAt) + expiryMs < this.#deps.now();
  }

  /** Throws `FeedbackScopeChangedError` once the feedback is not the current account's. */
  assertCurrent(record: FeedbackRecord): void {
    if (!matches(record, this.#deps.getScope())) throw new FeedbackScopeChangedError();
  }

  async require(requestId: string): Promise<FeedbackRecord> {
    assertRequestId(requestId);
    const record = (await this.list()).find((other) => other.requestId === requestId);
    if (record) return record;
    throw new FeedbackSubmissionError('未找到当前账号的反馈。', requestId);
  }

  async list(): Promise<FeedbackRecord[]> {
    const scope = this.#deps.getScope();
    const stored = await this.#deps.store.load();
    if (this.#deps.getScope().accountScope !== scope.accountScope) {
      throw new FeedbackScopeChangedError();
    }
    return stored.filter((record) => matches(record, scope)).map(normalizeFeedback);
  }

  /** Stores the record. No other code does. */
  async save(record: FeedbackRecord): Promise<void> {
    const { requestId } = record;
    const phase = this.#deps.timeline.phaseOf(requestId);
    await this.#deps.timeline.diagnosticOperation(record, 'save_progress', async () => {
      record.updatedAt = new Date(this.#deps.now()).toISOString();
      await this.#deps.store.save(record);
    });
    // The step that is running has not ended with the save.
    this.#deps.timeline.setPhase(requestId, phase);
    await this.#deps.timeline.updateState(record);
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

  #isCurrent(record: FeedbackRecord): boolean {
    try {
      this.assertCurrent(record);
      return true;
    } catch {
      return false;
    }
  }
}

export function assertRequestId(requestId: string): void {
  if (!feedbackIdSchema.safeParse(requestId).success) throw new Error('Invalid feedback id');
}

function matches(
  { accountScope }: Pick<FeedbackRecord, 'accountScope'>,
  scope: Pick<FeedbackSubmissionScope, 'accountScope' | 'allowAnonymousDelivery'>,
): boolean {
  const isAnonymous = accountScope === ANONYMOUS_FEEDBACK_SCOPE;
  return accountScope === scope.accountScope || (isAnonymous && scope.allowAnonymousDelivery);
}
