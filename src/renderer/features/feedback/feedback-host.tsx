import { useAtomValue } from 'jotai';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { CrashReportOffer } from './crash-report-offer.tsx';
import { feedbackDialogAtom, isFeedbackFollowedAtom } from './dialog-state.ts';

const FeedbackDialogHost = lazyWithTexts(() => import('./feedback-dialog-host.tsx'));

/** Loads the dialog when it is opened, or when the user still has to hear how their feedback has ended. */
export function FeedbackHost() {
  const isNeeded = useIsFeedbackNeeded();
  return (
    <>
      <CrashReportOffer />
      {isNeeded && <FeedbackDialogHost source="workbench" />}
    </>
  );
}

function useIsFeedbackNeeded(): boolean {
  const { isOpen } = useAtomValue(feedbackDialogAtom);
  return useAtomValue(isFeedbackFollowedAtom) || isOpen;
}

/** The dialog on the sign-in screen. `startup` is true where the application has not started completely. */
export function LoginFeedbackEntry({ startup = false }: { startup?: boolean }) {
  const isNeeded = useIsFeedbackNeeded();
  return (
    <>
      <CrashReportOffer />
      {isNeeded && <FeedbackDialogHost source="login" withoutWorkspace={startup} />}
    </>
  );
}
