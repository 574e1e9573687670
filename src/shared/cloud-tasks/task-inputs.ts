import * as z from 'zod';
import { cloudAnswersSchema, cloudIdSchema } from './cloud-records.ts';
import { cloudScopeSchema } from './cloud-scope.ts';

const onTask = z.strictObject({ scope: cloudScopeSchema, taskId: cloudIdSchema });

export const cloudStopTaskInputSchema = onTask;

/** Names one view of a task. The window chooses the subscription id. */
export const cloudOpenTaskInputSchema = onTask.extend({ subscriptionId: cloudIdSchema });

export const cloudAnswerQuestionInputSchema = onTask.extend({
  questionKey: cloudIdSchema,
  answers: cloudAnswersSchema,
});

export const cloudConfirmationInputSchema = onTask.extend({ confirmationKey: cloudIdSchema });

export const cloudRespondConfirmationInputSchema = cloudConfirmationInputSchema.extend({
  decision: z.enum(['approve', 'reject']),
});

export const cloudSessionPageInputSchema = onTask.extend({ cursor: z.string().optional() });

/** Names a file in a task's list of outputs, and the right to act on it that the list gave. */
export const cloudOutputInputSchema = onTask.extend({
  resourceId: cloudIdSchema,
  actionCapabilityId: cloudIdSchema,
});
