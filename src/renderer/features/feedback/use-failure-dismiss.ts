import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  FeedbackFailureNotice,
  FeedbackRendererContext,
} from '#shared/diagnostics/feedback-timeline.ts';
import { FEEDBACK_EVENTS } from '#shared/tracking-events/feedback.ts';
import { useFeedbackRpc } from './delivery-context.ts';

type Dismissed = Pick<FeedbackFailureNotice, 'diagnosticId' | 'sequence' | 'requestId'>;

/**
 * Returns a function that hides the notice of a failure for good. It closes the notice only once that is stored, and does
 * nothing for an account that is no longer signed in.
 */
export function useDiagnosticFailureDismiss({
  accountKey,
  contextKey,
}: Partial<FeedbackRendererContext>) {
  const { auth } = useFeedbackRpc();
  const { identity } = usePageServices();
  const queryClient = useQueryClient();
  const isKnown = accountKey !== undefined && accountKey !== 'loading';
  const key = isKnown ? JSON.stringify([accountKey, contextKey]) : undefined;
  const currentKey = useRef(key);
  /** The key under which a dismissal runs. One for another account counts no longer. */
  const busyKey = useRef<string>(undefined);
  const [dismissingKey, setDismissingKey] = useState<string>();
  useEffect(() => {
    currentKey.current = key;
    busyKey.current = undefined;
  }, [key]);

  const dismiss = async (
    failure: Dismissed | undefined,
    isStillShown: () => boolean,
    close: () => void,
  ): Promise<void> => {
    if (busyKey.current !== undefined) return;
    if (!failure) {
      close();
      return;
    }
    if (!isKnown) return;
    busyKey.current = key;
    setDismissingKey(key);
    const captured = identity.capture();
    const isCurrent = (): boolean => currentKey.current === key;
    const reportFailure = (): void => toast.error(t('feedback.delivery.actionFailed'));
    const mayAnswer = (): boolean => isCurrent() && identity.isCurrent(captured) && isStillShown();
    const event_type = FEEDBACK_EVENTS.FEEDBACK_DIALOG_ACTION_CLK;
    auth.trackFeedbackEvent.mutate({ event_type, action: 'diagnostic_close' }).catch(() => {});
    try {
      const { diagnosticId, sequence, requestId } = failure;
      const input = { accountKey, diagnosticId, sequence, requestId };
      const isDismissed = await auth.feedbackDiagnosticFailureDismiss.mutate(input);
      if (mayAnswer()) (isDismissed ? close : reportFailure)();
    } catch {
      if (mayAnswer()) reportFailure();
    } finally {
      if (isCurrent()) {
        busyKey.current = undefined;
        setDismissingKey(undefined);
        void queryClient.invalidateQueries(auth.feedbackDiagnosticFailures.queryFilter());
      }
    }
  };
  return { dismiss, dismissing: key !== undefined && dismissingKey === key };
}
