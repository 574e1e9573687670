import type { InteractionQuestion } from '#shared/chat-session/interactions.ts';

type AskedQuestion = Pick<InteractionQuestion, 'question' | 'header' | 'options'> &
  Partial<Pick<InteractionQuestion, 'multiSelect'>>;

const recommendation = /[(（](?:recommended|推荐)[)）]\s*$/i;

/** What the agent would choose; undefined when it leaves one of the questions open. */
export function readRecommendedAnswers(
  questions: readonly InteractionQuestion[],
): Record<string, string> | undefined {
  const answers = questions.map(({ responseKey, options }) => [
    responseKey,
    options.find(({ label }) => recommendation.test(label))?.label,
  ]);
  if (answers.some(([, label]) => label === undefined)) return undefined;
  return Object.fromEntries(answers) as Record<string, string>;
}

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
