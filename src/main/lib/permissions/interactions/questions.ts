import type { InteractionQuestion, QuestionOption } from '#shared/chat-session/interactions.ts';
import { removeHidden } from '#shared/hidden-characters.ts';
import { isRecord } from '#shared/json.ts';

const recommendation = /[(（](?:recommended|推荐)[)）]\s*$/i;

/** Returns the options that the agent recommends, or undefined unless every question has one. */
export function readRecommendedAnswers(
  questions: readonly InteractionQuestion[],
): Record<string, string> | undefined {
  const answers = questions.map(({ responseKey, options }) => [
    responseKey,
    options.find(({ label }) => recommendation.test(label))?.label,
  ]);
  if (answers.length === 0 || answers.some(([, label]) => label === undefined)) return undefined;
  return Object.fromEntries(answers) as Record<string, string>;
}

/** Normalises the questions of an "AskUserQuestion" call. The input may come from any engine, unchecked. */
export function readQuestions(
  interactionId: string,
  { questions }: Record<string, unknown>,
): InteractionQuestion[] {
  return toList(questions).map((entry, index) => {
    const { question, header, options, multiSelect } = isRecord(entry) ? entry : noFields;
    return {
      questionId: `${interactionId}:${index}`,
      responseKey: String(index),
      question: toText(question),
      header: toText(header),
      options: toList(options)
        .map(readOption)
        .filter(({ label }) => label !== ''),
      multiSelect: multiSelect === true,
    };
  });
}

const noFields: Record<string, unknown> = {};

function readOption(option: unknown): QuestionOption {
  if (!isRecord(option)) return { label: toText(option), description: '' };
  const { label, description, value } = option;
  return {
    label: toText(label) || toText(value),
    description: toText(description),
    ...(typeof value === 'string' && { value }),
  };
}

function toList(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

function toText(value: unknown): string {
  return typeof value === 'string' ? removeHidden(value) : '';
}
