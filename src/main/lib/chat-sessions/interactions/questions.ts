import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';

type AskedQuestion = Pick<InteractionQuestion, 'question' | 'header' | 'options'> &
  Partial<Pick<InteractionQuestion, 'multiSelect'>>;

/** The questions of an "AskUserQuestion" call, which the agent SDK has checked, as a page shows them. */
export function readQuestions(
  interactionId: string,
  { questions }: Record<string, unknown>,
): InteractionQuestion[] {
  return (questions as AskedQuestion[]).map(
    ({ question, header, options, multiSelect = false }, index) => ({
      questionId: `${interactionId}:${index}`,
      responseKey: String(index),
      question,
      header,
      options,
      multiSelect,
    }),
  );
}
