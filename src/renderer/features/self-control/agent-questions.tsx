import { useQueryClient } from '@tanstack/react-query';
import { atom, useAtom } from 'jotai';
import { Suspense, useEffect } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type {
  ActionQuestion,
  NavigationQuestion,
  SettledQuestion,
} from '#shared/app-connectors/self-control.ts';
import { applyPreference } from './apply-preference.ts';

export type AgentQuestion = NavigationQuestion | ActionQuestion;

interface OpenQuestion {
  /** The activation of the identity whose agent asks. */
  owner: string;
  question: AgentQuestion;
}

/** Outlives the component, which is mounted anew when the language changes. */
const openQuestionsAtom = atom<readonly OpenQuestion[]>([]);

const QuestionDialog = lazyWithTexts(() => import('./question-dialog.tsx'));

/** Shows what agents ask before they operate the application, one question at a time. */
export function AgentQuestions() {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const [questions, setQuestions] = useAtom(openQuestionsAtom);
  const owner = session.scope.activationId;

  useEffect(() => {
    const receive = (event: AgentQuestion | SettledQuestion): void => {
      setQuestions((open) => [
        ...open.filter(({ question }) => question.requestId !== event.requestId),
        ...('isSettled' in event ? [] : [{ owner, question: event }]),
      ]);
    };
    const desktop = getDesktopApi();
    const disposals = [
      desktop.onDevizOvevConnectorNavigationConfirmation?.(receive),
      desktop.onDevizOvevConnectorMcpConfigConfirmation?.(receive),
      desktop.onDevizOvevConnectorUpdatePreference?.((update) => {
        if (session.isCurrent()) applyPreference(update, session.rpc, queryClient);
      }),
    ];
    return () => disposals.forEach((dispose) => dispose?.());
  }, [session, owner, queryClient, setQuestions]);

  const question = questions.find((open) => open.owner === owner)?.question;
  if (!question) return null;
  const answer = (approved: boolean): void => {
    const { requestId } = question;
    setQuestions((open) => open.filter((other) => other.question !== question));
    const desktop = getDesktopApi();
    const respond =
      'breadcrumb' in question
        ? desktop.respondDevizOvevConnectorNavigationConfirmation
        : desktop.respondDevizOvevConnectorMcpConfigConfirmation;
    respond?.({ requestId, approved }).catch(showErrorToast);
  };
  return (
    <Suspense>
      <QuestionDialog key={question.requestId} question={question} onAnswer={answer} />
    </Suspense>
  );
}
