import { useAtomValue, useSetAtom } from 'jotai';
import { useEffect, useState } from 'react';
import { useFeedbackAccount, useFeedbackRpc } from './delivery-context.ts';
import { DeliveryNotices } from './delivery-notices.tsx';
import { closedDialog, feedbackDialogAtom } from './dialog-state.ts';
import { FeedbackDialog } from './feedback-dialog.tsx';
import { FeedbackDraft } from './feedback-draft.ts';

interface HostProps {
  /** Where the dialog is: "workbench", or "login" on the sign-in screen. */
  source: string;
  /** Set it where no task can be open. */
  withoutWorkspace?: boolean;
}

/** Renders the dialog and the notices of one entry point. Both start anew when another account signs in. */
export default function FeedbackDialogHost({ source, withoutWorkspace = false }: HostProps) {
  const account = useFeedbackAccount(source);
  const [known, setKnown] = useState({ account: 'loading', generation: 0 });
  if (account !== 'loading' && account !== known.account) {
    const isChange = known.account !== 'loading';
    setKnown({ account, generation: known.generation + (isChange ? 1 : 0) });
  }
  return (
    <FeedbackSession
      key={`${source} ${known.generation}`}
      source={source}
      withoutWorkspace={withoutWorkspace}
    />
  );
}

function FeedbackSession({ source, withoutWorkspace }: Required<HostProps>) {
  const setDialog = useSetAtom(feedbackDialogAtom);
  useEffect(() => () => setDialog(closedDialog), [setDialog]);
  return (
    <>
      <DeliveryNotices key={source} />
      <DialogBody withoutWorkspace={withoutWorkspace} />
    </>
  );
}

function DialogBody({ withoutWorkspace }: { withoutWorkspace: boolean }) {
  const { isOpen, source = '' } = useAtomValue(feedbackDialogAtom);
  return isOpen && <OpenDialog source={source} withoutWorkspace={withoutWorkspace} />;
}

/** Each opening has a draft of its own, and what it has prepared is deleted when it closes. */
function OpenDialog({ source, withoutWorkspace }: Required<HostProps>) {
  const { auth } = useFeedbackRpc();
  const [draft] = useState(() => new FeedbackDraft(auth, source));
  useEffect(() => draft.open(), [draft]);
  useFocusReturn();
  return <FeedbackDialog draft={draft} withoutWorkspace={withoutWorkspace} />;
}

/** Gives the focus back to what had it before. Each view of the dialog only knows the one before it, which is gone. */
function useFocusReturn(): void {
  const [opener] = useState(() => document.activeElement);
  useEffect(
    () => () => {
      setTimeout(() => {
        const isLost = document.activeElement === document.body;
        if (isLost && opener instanceof HTMLElement) opener.focus();
      });
    },
    [opener],
  );
}
