import { useSetAtom } from 'jotai';
import { useEffect, useRef } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { feedbackDialogAtom } from '../dialog-state.ts';
import { createNpsInvitationLoader } from './invitation.ts';
import { useFeedbackApi } from './use-feedback-api.ts';

const log = createPageLogger('Feedback');
const offerMs = 20_000;

/** Returns a function that offers the service's questions about a feedback, if it has any. */
export function useInvitation(): (requestId: string) => Promise<void> {
  const api = useFeedbackApi();
  const setDialog = useSetAtom(feedbackDialogAtom);
  const unmounted = useRef<AbortController>(undefined);
  useEffect(() => {
    const controller = new AbortController();
    unmounted.current = controller;
    return () => controller.abort();
  }, []);
  return async (requestId) => {
    const signal = unmounted.current?.signal;
    const labels = {
      title: t('questionnaire.title'),
      comment: t('questionnaire.comment'),
      submit: t('questionnaire.submit'),
    };
    try {
      const result = await createNpsInvitationLoader(api, labels)({ requestId, signal });
      if (result.kind === 'deny' || signal?.aborted) return;
      const { invitation } = result;
      const onClick = (): void =>
        setDialog({ isOpen: true, view: 'questionnaire', source: 'notice', invitation });
      const action = { label: t('questionnaire.open'), onClick };
      toast.info(t('questionnaire.offer'), { duration: offerMs, action });
    } catch (error) {
      // Nobody is asked then.
      log.info('No questionnaire for a feedback', { error: errorMessage(error) });
    }
  };
}
