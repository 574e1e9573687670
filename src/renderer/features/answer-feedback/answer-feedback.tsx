import type { SlotProps } from '#renderer/platform/workbench/contributions.ts';
import { useIsInterruptedAnswer } from './interruption-observer.ts';
import { Opinion } from './opinion.tsx';

/** The buttons below an answer with which users say what they think of it. */
export default function AnswerFeedback({ answer, scene, isLast }: SlotProps['answer-actions']) {
  const isLocal = 'messageId' in answer;
  const wasInterrupted = useIsInterruptedAnswer(
    isLocal && isLast && scene === 'INTERRUPTION' ? answer.subChatId : undefined,
    isLocal ? answer.messageId : '',
  );
  const takesFeedback = scene === 'RESULT' || !isLocal || wasInterrupted;
  return takesFeedback && <Opinion subject={answer} scene={scene} loadsAtOnce={isLast} />;
}
