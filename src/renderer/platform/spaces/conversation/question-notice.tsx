import { useEffect, useEffectEvent, useState } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { AskHumanView } from '../watch/watch-transport.ts';
import { type OpenQuestion, readOpenQuestion } from './question-card.ts';
import { useSpaceContext, useSpaceMessages } from './space-context.ts';

/** Tells who has answered a question while the user was still reading it, because its card disappears then. */
export function QuestionNotices() {
  const messages = useSpaceMessages(({ state }) => state?.messages);
  const [followed, setFollowed] = useState<readonly OpenQuestion[]>([]);
  const isNew = ({ outputId }: OpenQuestion): boolean =>
    !followed.some((known) => known.outputId === outputId);
  const added = (messages ?? []).flatMap((message) => readOpenQuestion(message) ?? []);
  if (added.some(isNew)) setFollowed([...followed, ...added.filter(isNew)]);
  return followed.map((question) => <QuestionNotice key={question.outputId} question={question} />);
}

function QuestionNotice({ question }: { question: OpenQuestion }) {
  const { client, space, scope } = useSpaceContext();
  const { outputId: cardId, messageId: turnId } = question;
  const [isOpen, setIsOpen] = useState(true);
  const show = useEffectEvent((view: AskHumanView) => {
    setIsOpen(view.isOpen);
    if (view.isOpen || !view.by || view.by.id === scope.userId) return;
    toast.info(t('spaceChat.question.answeredBy', { name: view.by.name }), { id: cardId });
  });
  useEffect(() => {
    if (!isOpen) return undefined;
    const watch = client.observeAskHuman({ cardId, spaceId: space.id, turnId, onUpdate: show });
    return () => watch.dispose();
  }, [client, isOpen, cardId, space.id, turnId]);
  return null;
}
