import * as z from 'zod';

/** What a check says about the exception of a task. */
export const exceptionPrecheckResultSchema = z.object({
  checkId: z.string(),
  cause: z.string(),
  action: z.string(),
  /** Identifies the event that caused the exception. */
  eventId: z.string(),
});

export type ExceptionPrecheckResult = z.infer<typeof exceptionPrecheckResultSchema>;

export const exceptionPrecheckRequestSchema = z.object({
  chatId: z.string(),
  /** When the exception was noticed, in milliseconds since the epoch. */
  occurredAt: z.number(),
});

export type ExceptionPrecheckRequest = z.infer<typeof exceptionPrecheckRequestSchema>;
