import { type FeedbackFailureResult, feedbackIdSchema } from '#shared/diagnostics/feedback.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { FeedbackSubmissionScope } from '../timeline/types.ts';
import type { FeedbackRecord } from './types.ts';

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

export function createRecord(submission: FeedbackSubmission, createdAt: string): FeedbackRecord {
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
