import * as z from 'zod';
import { cloudIdSchema } from './cloud-records.ts';
import { cloudScopeSchema } from './cloud-scope.ts';

/** What a window learns of a message that it has sent. */
export const cloudDeliverySchema = z.strictObject({
  attemptId: cloudIdSchema,
  operation: z.enum(['create', 'continue']),
  /** "unknown" while nobody can tell whether the message has arrived. It is then sent again, with the same effect. */
  state: z.enum(['sending', 'unknown', 'accepted', 'failed']),
  errorCode: z.string().optional(),
  taskId: cloudIdSchema.optional(),
  turnId: cloudIdSchema.optional(),
});
export type CloudDelivery = z.infer<typeof cloudDeliverySchema>;

export const cloudCreateResultSchema = z.strictObject({
  scope: cloudScopeSchema,
  attemptId: cloudIdSchema,
  resourceState: z.enum(['created', 'unknown', 'rejected']),
  taskId: cloudIdSchema.optional(),
  projectAssignment: cloudIdSchema.optional(),
  delivery: cloudDeliverySchema,
});
export type CloudCreateResult = z.infer<typeof cloudCreateResultSchema>;

export const cloudWindowCreateAttemptsInputSchema = z.strictObject({
  scope: cloudScopeSchema,
  cursor: z.string().nullish(),
  limit: z.int().min(1).max(50).default(20),
});

export const dismissWindowCreateAttemptInputSchema = z.strictObject({
  scope: cloudScopeSchema,
  attemptId: cloudIdSchema,
  draftRevision: z.int().nonnegative(),
});
