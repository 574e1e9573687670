import * as z from 'zod';
import { neutralizeHostTags } from '#main/lib/chat-sessions/prompt/host-tags.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentResponse } from '../response-model.ts';

const answerSchema = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('text'), value: z.string() }),
  z.strictObject({ type: z.literal('confirm'), value: z.boolean() }),
  z.strictObject({ type: z.literal('single_select'), optionId: z.string() }),
  z.strictObject({ type: z.literal('multi_select'), optionIds: z.array(z.string()) }),
]);

/** How an application answers a question of its agent. */
export type AgentInteractionAnswer = z.infer<typeof answerSchema>;

interface Option {
  readonly id: string;
  readonly label: string;
}

/** The question of a "user_question" interaction. */
export type AgentQuestion =
  | { readonly type: 'text'; readonly required: boolean; readonly maxLength: number }
  | { readonly type: 'confirm' }
  | { readonly type: 'single_select'; readonly options: readonly Option[] }
  | {
      readonly type: 'multi_select';
      readonly options: readonly Option[];
      readonly minItems: number;
      readonly maxItems: number;
    };

export function readAnswer(value: unknown): AgentInteractionAnswer {
  const { data } = answerSchema.safeParse(value);
  if (data) return data;
  throw new AgentCapabilityError('INVALID_REQUEST', 'response must be an answer to a question', {
    param: 'response',
  });
}

/** Tests whether the answer is one that the question allows. */
export function isAnswerTo(question: AgentQuestion, answer: AgentInteractionAnswer): boolean {
  if (question.type === 'text' && answer.type === 'text') {
    return answer.value.length <= question.maxLength && !(question.required && answer.value === '');
  }
  if (question.type === 'single_select' && answer.type === 'single_select') {
    return question.options.some(({ id }) => id === answer.optionId);
  }
  if (question.type === 'multi_select' && answer.type === 'multi_select') {
    const chosen = new Set(answer.optionIds);
    return (
      chosen.size === answer.optionIds.length &&
      chosen.size >= question.minItems &&
      chosen.size <= question.maxItems &&
      answer.optionIds.every((chosenId) => question.options.some(({ id }) => id === chosenId))
    );
  }
  return question.type === 'confirm' && answer.type === 'confirm';
}

/** Returns an allowed answer as the agent reads it. */
export function describeAnswer(question: AgentQuestion, answer: AgentInteractionAnswer): string {
  if (question.type !== answer.type) throw new Error('Agent interaction response type mismatch');
  // An application has written it, and must not pose as the host.
  if (answer.type === 'text') return neutralizeHostTags(answer.value);
  if (answer.type === 'confirm') return answer.value ? 'yes' : 'no';
  const options = 'options' in question ? question.options : [];
  const chosen = answer.type === 'single_select' ? [answer.optionId] : answer.optionIds;
  return chosen.map((id) => options.find((option) => option.id === id)?.label).join(', ');
}

/** Throws unless the application may give this answer to the interaction that the response waits for. */
export function assertAnswerable(
  pending: NonNullable<AgentResponse['pendingInteraction']>,
  interactionId: string,
  answer: AgentInteractionAnswer,
  now: number,
): void {
  const refuse = (code: ConstructorParameters<typeof AgentCapabilityError>[0]): never => {
    const message = `The answer does not fit the pending interaction "${pending.id}"`;
    throw new AgentCapabilityError(code, message, { param: 'response' });
  };
  // The user decides about permissions and budgets, never the application.
  if (pending.id !== interactionId || !pending.question) refuse('INTERACTION_NOT_RESPONDABLE');
  if (pending.expiresAt && Date.parse(pending.expiresAt) <= now) refuse('INTERACTION_EXPIRED');
  const question = pending.question as unknown as AgentQuestion;
  if (!isAnswerTo(question, answer)) refuse('INTERACTION_TYPE_MISMATCH');
}
