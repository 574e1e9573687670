import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { answerFeedbackPatchSchema } from '#shared/diagnostics/answer-feedback.ts';
import { answerFeedbackActions, reportAnswerFeedback } from '../feedback/answer-tracking.ts';
import {
  getInterruptionTargets,
  type InterruptionTarget,
} from '../timeline/interruption-targets.ts';
import { getAnswerFeedback } from './answer-feedback.ts';

const id = z.string().min(1).max(200);
const subjectId = z.string().regex(/^[\w-]{1,128}$/);
/** The path or address of one file or link that the answer has made. */
const artifact = z.string().min(1).max(8192).optional();
const localAnswerSchema = z.object({ chatId: id, subChatId: id, messageId: id, artifact });
const remoteAnswerSchema = z.object({ sessionId: subjectId, turnId: subjectId, artifact });
const answerSchema = z.union([localAnswerSchema, remoteAnswerSchema]);
const change = {
  patch: answerFeedbackPatchSchema,
  /** What the user has clicked. */
  action: z.enum(answerFeedbackActions).optional(),
};
const changeSchema = z.union([localAnswerSchema.extend(change), remoteAnswerSchema.extend(change)]);

export const answerFeedbackProcedures = router({
  /** Returns the user's opinion of an answer, or null if no feedback can be given on it. */
  read: identityProcedure
    .input(answerSchema)
    .query(({ input, signal }) => getAnswerFeedback().read(input, signal)),

  write: identityProcedure
    .input(changeSchema)
    .mutation(async ({ input: { patch, action, ...answer }, signal }) => {
      const result = await getAnswerFeedback().write(answer, patch, signal);
      // It logs its failures itself, and the opinion is saved.
      if (result.isSaved && action && 'messageId' in answer) {
        void reportAnswerFeedback(answer, patch, action).catch(() => {});
      }
      return result;
    }),

  form: identityProcedure
    .input(answerSchema)
    .query(({ input, signal }) => getAnswerFeedback().readForm(input, signal)),

  /** Follows the turn that was cut off at the end of a conversation, on which feedback can be given too. */
  interruptions: identityProcedure
    .input(z.object({ subChatId: id }))
    .subscription(({ input, signal }) =>
      eventStream<readonly InterruptionTarget[]>(
        (next) =>
          getInterruptionTargets().observeNativeInterruptionTargets(input.subChatId, {
            next,
            // The identity has changed, which ends the subscription as well.
            error: () => {},
          }),
        signal,
      ),
    ),
});
