import type * as z from 'zod';
import type { cloudAnswersSchema } from '#shared/cloud-tasks/cloud-records.ts';
import type { OpenInteraction } from '../records/project-records.ts';
import { CloudProviderError } from './provider-error.ts';

export type ConfirmationDecision = 'approve' | 'reject';

export type SessionAnswer = {
  permissionRequestId: string;
  outcome: 'selected' | 'cancelled';
  optionId?: string;
  /** The answers to all questions of the request, in their order. */
  answerTexts?: string[];
};

/** The question tool reports a question without an answer in this way. */
const noAnswer = '(no answer)';

/** Returns the answer to the questions of a request, each named by its text. Without any, the user has declined. */
export function toQuestionAnswer(
  { question, requestId, answerOptionId }: OpenInteraction,
  answers: z.infer<typeof cloudAnswersSchema>,
): SessionAnswer {
  if (!question) throw new CloudProviderError('NOT_FOUND');
  const texts = question.questions.map(({ question: text }) => {
    const answer = Object.hasOwn(answers, text) ? [answers[text] ?? []].flat() : [];
    return answer.join(', ').trim();
  });
  return texts.every((text) => text === '')
    ? { permissionRequestId: requestId, outcome: 'cancelled' }
    : {
        permissionRequestId: requestId,
        outcome: 'selected',
        optionId: answerOptionId,
        answerTexts: texts.map((text) => text || noAnswer),
      };
}

/** Returns the answer to a request for the user's consent. */
export function toConfirmationAnswer(
  { confirmation, requestId }: OpenInteraction,
  decision: ConfirmationDecision,
): SessionAnswer {
  if (!confirmation) throw new CloudProviderError('NOT_FOUND');
  const { allowOptionId, denyOptionId } = confirmation;
  return {
    permissionRequestId: requestId,
    outcome: 'selected',
    optionId: decision === 'approve' ? allowOptionId : denyOptionId,
  };
}
