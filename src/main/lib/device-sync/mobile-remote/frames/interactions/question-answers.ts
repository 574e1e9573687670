import type { PendingInteraction } from '#shared/chat-session/interactions.ts';
import { isRecord } from '#shared/json.ts';
import { invalidRequest } from '../../../session-sdk/errors.ts';
import type { RequestFrame } from './request-frame.ts';

const maxAnswerLength = 8000;

interface Asked {
  frame: RequestFrame;
}

/** Returns the texts of the questions, by which a device names its answers. */
export function questionKeys({ frame }: Asked): string[] {
  const { rawInput } = frame.params.toolCall;
  const questions = isRecord(rawInput) ? rawInput.questions : undefined;
  if (!Array.isArray(questions) || questions.length === 0)
    throw invalidRequest('Invalid question answers');
  const keys = questions.map((entry: unknown) => (isRecord(entry) ? entry.question : undefined));
  const isClear =
    keys.every((key) => typeof key === 'string') && new Set(keys).size === keys.length;
  if (!isClear) throw invalidRequest('Invalid or ambiguous question answers');
  return keys as string[];
}

/** Returns the answers in the order of the questions. Throws if one is missing, empty or too long. */
export function questionAnswerTexts(asked: Asked, result: unknown): string[] {
  const keys = questionKeys(asked);
  const answers = isRecord(result) ? result.answers : undefined;
  if (!isRecord(answers)) throw invalidRequest('Invalid question answers');
  if (Object.keys(answers).length !== keys.length)
    throw invalidRequest('Invalid or ambiguous question answers');
  return keys.map((key) => {
    const answer = Object.hasOwn(answers, key) ? answers[key] : undefined;
    const isText = typeof answer === 'string' && answer.trim() !== '';
    if (!isText || answer.length > maxAnswerLength) throw invalidRequest('Invalid question answer');
    return answer;
  });
}

/** Returns the input with which the agent's call goes on. `clean` is what the labels went through before they were shown. */
export function answeredInput(
  { toolInput, questions = [] }: PendingInteraction,
  texts: readonly string[],
  clean: (label: string) => string,
): Record<string, unknown> {
  if (texts.length !== questions.length)
    throw invalidRequest('Invalid or ambiguous question answers');
  const answers = questions.map(({ responseKey, options, multiSelect }, index) => {
    const text = texts[index]!;
    const labels = new Map(options.map(({ label }) => [clean(label), label]));
    if (!multiSelect) return [responseKey, labels.get(text) ?? text] as const;
    const chosen = text.split(', ').flatMap((label) => labels.get(label) ?? []);
    const areChoices = chosen.length === text.split(', ').length;
    return [responseKey, areChoices ? chosen : text] as const;
  });
  return { ...toolInput, answers: Object.fromEntries(answers) };
}
