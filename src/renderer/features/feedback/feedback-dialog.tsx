import { useMutation, useQuery } from '@tanstack/react-query';
import { useAtom, useAtomValue } from 'jotai';
import { Bug, Headset, History, Lightbulb, Wifi } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { NetworkCheckDialog } from '#renderer/platform/network-check/network-check-dialog.tsx';
import { CrashReportDialog } from './crash-report-dialog.tsx';
import { useFeedbackRpc, useStaysHere } from './delivery-context.ts';
import { closedDialog, feedbackDialogAtom, type FeedbackView } from './dialog-state.ts';
import type { FeedbackDraft } from './feedback-draft.ts';
import { FeedbackForm } from './feedback-form.tsx';
import { FeedbackHistory } from './feedback-history.tsx';
import { QuestionnaireDialog } from './questionnaire/questionnaire-dialog.tsx';

interface FeedbackDialogProps {
  draft: FeedbackDraft;
  withoutWorkspace: boolean;
}

export function FeedbackDialog({ draft, withoutWorkspace }: FeedbackDialogProps) {
  const [state, setState] = useAtom(feedbackDialogAtom);
  // The form that follows needs the answer from the beginning.
  useStaysHere();
  const { view, invitation, crash } = state;
  const close = (): void => setState(closedDialog);
  const show = (next: FeedbackView): void => setState({ ...state, view: next });
  switch (view) {
    case 'category':
      return <CategoryDialog onChoose={show} onClose={close} />;
    case 'problem':
    case 'idea':
      return (
        <FeedbackForm
          category={view}
          opened={withoutWorkspace ? { ...state, chatId: undefined } : state}
          draft={draft}
          onClose={close}
        />
      );
    case 'network':
      return <NetworkCheckDialog onClose={close} />;
    case 'history':
      return <FeedbackHistory onWrite={() => show('category')} onClose={close} />;
    case 'crash':
      return crash && <CrashReportDialog crash={crash} onClose={close} />;
    case 'questionnaire':
      return invitation && <QuestionnaireDialog invitation={invitation} onClose={close} />;
  }
}

interface CategoryDialogProps {
  onChoose: (view: FeedbackView) => void;
  onClose: () => void;
}

function CategoryDialog({ onChoose, onClose }: CategoryDialogProps) {
  const { auth } = useFeedbackRpc();
  const language = useAtomValue(languageAtom);
  const support = useQuery(auth.feedbackConsultation.queryOptions({ language })).data;
  const openSupport = useMutation({
    ...auth.feedbackConsultationOpen.mutationOptions(),
    onSuccess: onClose,
  });
  return (
    <Dialog
      isOpen
      onClose={onClose}
      title={t('feedback.title')}
      footer={
        <Button kind="quiet" icon={History} onClick={() => onChoose('history')}>
          {t('feedback.history')}
        </Button>
      }
    >
      <CardGrid label={t('feedback.category')}>
        <ActionCard
          icon={Bug}
          title={t('feedback.category.problem')}
          text={t('feedback.category.problem.text')}
          onClick={() => onChoose('problem')}
        />
        <ActionCard
          icon={Lightbulb}
          title={t('feedback.category.idea')}
          text={t('feedback.category.idea.text')}
          onClick={() => onChoose('idea')}
        />
        <ActionCard
          icon={Wifi}
          title={t('feedback.category.network')}
          text={t('feedback.category.network.text')}
          onClick={() => onChoose('network')}
        />
        {support && (
          <ActionCard
            icon={Headset}
            title={support.title ?? t('feedback.support')}
            text={support.description}
            onClick={() => openSupport.mutate()}
          />
        )}
      </CardGrid>
    </Dialog>
  );
}
