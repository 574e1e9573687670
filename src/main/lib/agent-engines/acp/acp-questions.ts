import { isRecord } from '#shared/json.ts';
import type {
  EngineInteractionQuestion,
  EngineQuestionOption,
} from '../events/engine-interaction.ts';
import { fieldsOf, readEach, textOf } from '../events/wire-values.ts';

/** Reads an engine's questions. Throws if they are missing or cannot be told apart. */
export function parseEngineInteractionQuestions(
  questions: unknown,
  interactionId: string,
  keyMode: 'id-or-index' | 'index' = 'id-or-index',
): EngineInteractionQuestion[] {
  if (!Array.isArray(questions) || questions.length === 0) {
    throw new Error('engine question request contains no questions');
  }
  const parsed: EngineInteractionQuestion[] = [];
  for (const [index, entry] of questions.entries()) {
    if (!isRecord(entry)) throw new Error(`engine question at index ${index} is not an object`);
    const question = textOf(entry.question);
    if (!question) throw new Error(`engine question at index ${index} has no question text`);
    if (parsed.some((earlier) => earlier.question === question)) {
      throw new Error(`engine question contains duplicate visible text at index ${index}`);
    }
    const responseKey = (keyMode === 'index' ? undefined : textOf(entry.id)) ?? String(index);
    if (parsed.some((earlier) => earlier.responseKey === responseKey)) {
      throw new Error(`engine question contains duplicate response key: ${responseKey}`);
    }
    parsed.push({
      questionId: `${interactionId}:${responseKey}`,
      responseKey,
      question,
      header: textOf(entry.header) ?? `Question ${index + 1}`,
      options: parseOptions(entry.options),
      multiSelect: entry.multiSelect === true || entry.multiple === true,
    });
  }
  return parsed;
}

function parseOptions(options: unknown): EngineQuestionOption[] {
  return readEach(options, (option) => {
    const fields = fieldsOf(option);
    const value = textOf(fields.value);
    const label = textOf(option) ?? textOf(fields.label) ?? value;
    if (!label) return undefined;
    return { label, description: textOf(fields.description) ?? '', ...(value && { value }) };
  });
}
