import { failureText, type FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { FeedbackSubmissionResult } from '#shared/diagnostics/feedback.ts';

const texts: FailureTexts = {
  FEEDBACK_SCOPE_CHANGED: 'feedback.failure.accountChanged',
  FEEDBACK_AUTH_NOT_READY: 'feedback.failure.accountChanged',
  FEEDBACK_ATTACHMENT_INVALID: 'feedback.failure.picture',
};

/** Says why feedback was not even saved, or returns undefined. */
export function describeSubmissionFailure({
  data,
  error,
}: {
  data?: FeedbackSubmissionResult;
  error: unknown;
}): string | undefined {
  if (error) return failureText(error, texts, 'feedback.failure.notSaved');
  if (!data || data.success) return undefined;
  return failureText(new Error(data.code ?? data.message), texts, 'feedback.failure.notSaved');
}

/** Tells the user that feedback is saved. The notice of its end follows. */
export function announceSubmission(result: FeedbackSubmissionResult): void {
  if (!result.success) return;
  if (result.state === 'waiting-network') toast.info(t('feedback.waiting'));
  else if (result.pending) toast.info(t('feedback.saved'));
}
