import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtom, useSetAtom } from 'jotai';
import { useEffect, useEffectEvent, useState } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { FeedbackDeliveryItem } from '#shared/diagnostics/feedback.ts';
import {
  type FeedbackFailureNotice,
  type FeedbackRendererContext,
  feedbackStageOfStep,
} from '#shared/diagnostics/feedback-timeline.ts';
import { useFeedbackDeliveryContext, useFeedbackRpc } from './delivery-context.ts';
import { feedbackDialogAtom, isFeedbackFollowedAtom } from './dialog-state.ts';
import { DiagnosticNoticeTracker, FeedbackResultNotices } from './notice-memory.ts';
import { useInvitation } from './questionnaire/use-invitation.ts';
import { useDiagnosticFailureDismiss } from './use-failure-dismiss.ts';

const pollMs = 3000;
const failureToast = 'feedback-failure';
const settledStates: ReadonlySet<string> = new Set(['completed', 'needs-attention', 'expired']);

/** Tells the user how their feedback has ended, in whichever window hears of it first. */
export function DeliveryNotices() {
  const { auth } = useFeedbackRpc();
  const { contextKey, input } = useFeedbackDeliveryContext();
  const [notices] = useState(() => new FeedbackResultNotices(localStorage));
  const setDialog = useSetAtom(feedbackDialogAtom);
  const [isFollowed, setIsFollowed] = useAtom(isFeedbackFollowedAtom);
  const isKnown = contextKey !== '';
  const { data: deliveries } = useQuery({
    ...auth.feedbackDeliveries.queryOptions(),
    enabled: isKnown,
    refetchInterval: pollMs,
    refetchIntervalInBackground: true,
  });
  const { data: failures } = useQuery({
    ...auth.feedbackDiagnosticFailures.queryOptions({ accountKey: input.accountKey }),
    enabled: isKnown,
    refetchInterval: pollMs,
  });
  const claim = useMutation({
    ...auth.feedbackNotificationsClaim.mutationOptions(),
    meta: { showsFailure: true },
  });
  const invite = useInvitation();

  const openHistory = (): void =>
    setDialog((dialog) =>
      dialog.isOpen ? dialog : { isOpen: true, view: 'history', source: 'notice' },
    );
  const announce = async (item: FeedbackDeliveryItem): Promise<void> => {
    const { requestId, state, isLocalOnly, url } = item;
    if (state === 'completed') {
      if (!isLocalOnly) toast.success(t('feedback.notice.completed'));
      else {
        const open = { label: t('feedback.open'), onClick: () => void openExternal(url!) };
        toast.success(t('feedback.notice.local'), { ...(url && { action: open }) });
      }
      await invite(requestId);
      return;
    }
    const action = { label: t('feedback.show'), onClick: openHistory };
    // The notice that says why replaces this one.
    toast.warning(t('feedback.notice.needs-attention'), { id: failureToast, action });
  };
  const follow = useEffectEvent(async (items: readonly FeedbackDeliveryItem[]): Promise<void> => {
    const ended = notices.pending(contextKey, items);
    if (ended.length > 0 && !claim.isPending) {
      const asked = ended.map(({ requestId, state }) => ({ requestId, state }));
      const claimed = await claim.mutateAsync({ ...input, items: asked });
      const isClaimed = ({ requestId }: FeedbackDeliveryItem): boolean =>
        claimed.some((item) => item.requestId === requestId);
      await Promise.all(notices.take(contextKey, ended).filter(isClaimed).map(announce));
    }
    const isSettled = items.every(({ state }) => settledStates.has(state));
    if (isFollowed && isSettled && failures?.length === 0) setIsFollowed(false);
  });
  useEffect(() => {
    // A failed claim is repeated with the next answer.
    if (deliveries) follow(deliveries).catch(() => {});
  }, [deliveries, failures]);

  return (
    isKnown &&
    failures &&
    deliveries && (
      <FailureNotices
        context={input}
        failures={failures}
        deliveries={deliveries}
        onOpen={openHistory}
      />
    )
  );
}

interface FailureNoticesProps {
  context: FeedbackRendererContext;
  failures: readonly FeedbackFailureNotice[];
  deliveries: readonly FeedbackDeliveryItem[];
  onOpen: () => void;
}

/** Shows one failure at a time until the user closes it. */
function FailureNotices({ context, failures, deliveries, onOpen }: FailureNoticesProps) {
  const { auth } = useFeedbackRpc();
  const { accountKey } = context;
  const [tracker] = useState(() => new DiagnosticNoticeTracker());
  const { dismiss } = useDiagnosticFailureDismiss(context);
  const show = (failure: FeedbackFailureNotice): void => {
    tracker.show(failure);
    const stage = t(`feedback.stage.${feedbackStageOfStep(failure.phase)}`);
    toast.warning(t('feedback.notice.failure', { stage }), {
      id: failureToast,
      duration: Infinity,
      closeButton: true,
      classNames: { closeButton: 'order-last mt-1 text-muted' },
      action: {
        label: t('feedback.show'),
        onClick() {
          tracker.close();
          onOpen();
        },
      },
      onDismiss() {
        const isShown = (): boolean => tracker.visible?.sequence === failure.sequence;
        // The toast also reports a removal that the user did not ask for.
        if (isShown()) void dismiss(failure, isShown, () => tracker.close());
      },
    });
  };
  const follow = useEffectEvent(async (all: readonly FeedbackFailureNotice[]): Promise<void> => {
    const { visible } = tracker;
    // Feedback that is sent by itself later needs nobody's attention.
    const waiting = deliveries.filter(({ state }) => state === 'waiting-network');
    const found = all.filter(
      (one) => !waiting.some(({ requestId }) => requestId === one.requestId),
    );
    tracker.reconcile(found);
    const arrived = deliveries.filter(({ state }) => state === 'completed');
    tracker.completed(arrived.map(({ requestId }) => requestId));
    if (visible && !tracker.visible) toast.dismiss(failureToast);
    const candidate = tracker.candidate(found);
    if (!candidate) return;
    const { diagnosticId, sequence } = candidate;
    tracker.ignore(candidate);
    const claim = { accountKey, diagnosticId, sequence };
    const claimed = await auth.feedbackDiagnosticFailureClaim.mutate(claim);
    if (claimed) show(claimed);
  });
  useEffect(() => {
    follow(failures).catch(() => {});
  }, [failures, deliveries]);
  useEffect(
    () => () => {
      tracker.close();
      toast.dismiss(failureToast);
    },
    [tracker],
  );
  return null;
}
