import { useSetAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useFeedbackRpc } from './delivery-context.ts';
import { feedbackDialogAtom } from './dialog-state.ts';

/** The start belongs to the user's work. */
const quietMs = 5000;
/** Pages that crash come back by themselves, so the question about them must not stay in the way. */
const partOfferMs = 15_000;
const toastId = 'crash-report';

/** Asks after a crash whether it may be reported. Nothing is sent without an answer. */
export function CrashReportOffer(): null {
  const { auth } = useFeedbackRpc();
  const setDialog = useSetAtom(feedbackDialogAtom);
  const ask = useEffectEvent(async (isMounted: () => boolean): Promise<void> => {
    const crash = await auth.crashReportOffer.query();
    if (!crash || !isMounted()) return;
    // The toast also reports its removal with the page.
    const dismiss = (): void => {
      if (isMounted()) auth.crashReportDismiss.mutate().catch(() => {});
    };
    toast.info(t(`crashReport.offer.${crash.crashed}`), {
      id: toastId,
      duration: crash.crashed === 'part' ? partOfferMs : Infinity,
      closeButton: true,
      classNames: { closeButton: 'order-last mt-1 text-muted' },
      action: {
        label: t('crashReport.look'),
        onClick: () => setDialog({ isOpen: true, view: 'crash', source: 'crash', crash }),
      },
      onDismiss: dismiss,
      onAutoClose: dismiss,
    });
  });
  useEffect(() => {
    let isMounted = true;
    // Without an answer, the next start asks again.
    const timer = setTimeout(() => void ask(() => isMounted).catch(() => {}), quietMs);
    return () => {
      isMounted = false;
      clearTimeout(timer);
      toast.dismiss(toastId);
    };
  }, []);
  return null;
}
