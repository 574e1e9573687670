import path from 'node:path';
import { getDeviceUserDataDir } from '#main/lib/data/paths/path-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { FeedbackFailureNotice } from '#shared/diagnostics/feedback-timeline.ts';
import { errorMessage } from '#shared/errors.ts';
import { getFeedbackDiagnosticAccountScope, supportsAnonymousFeedback } from './account-scope.ts';
import { FeedbackDiagnosticRecorder } from './recorder.ts';
import type { TimelineSnapshot } from './timeline-record.ts';
import {
  ANONYMOUS_FEEDBACK_SCOPE,
  type FeedbackDiagnostics,
  FeedbackScopeChangedError,
} from './types.ts';

interface Deps {
  /** Returns undefined if timelines are not available. */
  recorder: () => FeedbackDiagnostics | undefined;
  getAccountScope: () => string;
  supportsAnonymous: () => boolean;
}

const ownershipErrors: readonly string[] = [
  'Invalid diagnostic ID',
  'Unknown diagnostic record',
  'Diagnostic account scope mismatch',
];

/** Gives the current account its timelines, and those of feedback that was written before signing in. */
export class FeedbackTimelines {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns the timeline for a feedback dialog that opens, or undefined if timelines are not available: the dialog works
   * without. Throws `FeedbackScopeChangedError` if the given timeline is another account's or was submitted already.
   */
  async beginFeedbackDiagnostic(
    diagnosticId?: string,
    entrySource = 'feedback_dialog',
  ): Promise<string | undefined> {
    const { getAccountScope, recorder } = this.#deps;
    try {
      const accountScope = getAccountScope();
      const diagnostics = recorder();
      if (!diagnostics) return undefined;
      let id = diagnosticId;
      if (id === undefined) {
        ({ diagnosticId: id } = await diagnostics.start({ accountScope, entrySource }));
      } else {
        const { summary } = await diagnostics.snapshot(id, accountScope);
        if (summary.requestId) throw new FeedbackScopeChangedError('Feedback already submitted');
      }
      this.#assertCurrent(accountScope);
      return id;
    } catch (error) {
      if (error instanceof FeedbackScopeChangedError) throw error;
      const message = errorMessage(error);
      if (ownershipErrors.includes(message)) throw new FeedbackScopeChangedError(message);
      return undefined;
    }
  }

  async readAccessibleFeedbackDiagnostic(
    diagnosticId: string,
    accountScope: string,
  ): Promise<TimelineSnapshot> {
    this.#assertCurrent(accountScope);
    const diagnostics = this.#deps.recorder();
    if (!diagnostics) throw new Error('Unknown diagnostic record');
    const read = async (owner: string): Promise<TimelineSnapshot> => {
      try {
        return await diagnostics.snapshot(diagnosticId, owner);
      } finally {
        this.#assertCurrent(accountScope);
      }
    };
    try {
      return await read(accountScope);
    } catch (error) {
      if (error instanceof FeedbackScopeChangedError || !this.#includesAnonymous(accountScope)) {
        throw error;
      }
      const snapshot = await read(ANONYMOUS_FEEDBACK_SCOPE);
      this.#assertAnonymous();
      return snapshot;
    }
  }

  async listAccessibleFeedbackDiagnosticFailures(
    accountScope: string,
  ): Promise<FeedbackFailureNotice[]> {
    this.#assertCurrent(accountScope);
    const diagnostics = this.#deps.recorder();
    if (!diagnostics) return [];
    const own = await diagnostics.listFailures(accountScope);
    this.#assertCurrent(accountScope);
    if (!this.#includesAnonymous(accountScope)) return own;
    const anonymous = await diagnostics.listFailures(ANONYMOUS_FEEDBACK_SCOPE);
    this.#assertCurrent(accountScope);
    this.#assertAnonymous();
    return [...own, ...anonymous];
  }

  #includesAnonymous(accountScope: string): boolean {
    return accountScope !== ANONYMOUS_FEEDBACK_SCOPE && this.#deps.supportsAnonymous();
  }

  #assertAnonymous(): void {
    if (!this.#deps.supportsAnonymous()) throw new FeedbackScopeChangedError();
  }

  #assertCurrent(accountScope: string): void {
    if (this.#deps.getAccountScope() !== accountScope) throw new FeedbackScopeChangedError();
  }
}

const recorder = new LazyService(() => {
  const log = createCategoryLogger('Feedback');
  return new FeedbackDiagnosticRecorder({
    rootPath: path.join(getDeviceUserDataDir(), 'feedback', 'timelines'),
    onError: (error) => {
      log.warn('Failed to store a feedback timeline', { error: errorMessage(error) });
    },
  });
});

/** Returns the one recorder. Throws if the folder of the user's data is not known. */
export const getFeedbackDiagnosticRecorder = recorder.get;

export function tryGetFeedbackDiagnosticRecorder(): FeedbackDiagnosticRecorder | undefined {
  try {
    return getFeedbackDiagnosticRecorder();
  } catch {
    return undefined;
  }
}

const timelines = new LazyService(
  () =>
    new FeedbackTimelines({
      recorder: tryGetFeedbackDiagnosticRecorder,
      getAccountScope: getFeedbackDiagnosticAccountScope,
      supportsAnonymous: supportsAnonymousFeedback,
    }),
);

export const getFeedbackTimelines = timelines.get;
