import * as z from 'zod/mini';
import { validItems } from '#shared/valid-items.ts';

/** GET reads the personal assistant, POST with an `Idempotency-Key` creates it. */
export const PERSONAL_ASSISTANT_PATH = '/space/v1/personal-assistant';

export const assistantProfileSchema = z.object({
  /** "NONE" before it is created. */
  status: z.enum(['NONE', 'INITIALIZING', 'FAILED', 'READY']),
  failure: z.optional(z.object({ retryable: z.boolean() })),
  profile: z.optional(z.object({ name: z.string(), user_title: z.string() })),
  /** What the user has asked for. */
  creation_profile: z.optional(z.object({ name: z.string(), user_title: z.string() })),
  /** Once it is ready. */
  assistant: z.optional(
    z.object({
      space_id: z.string(),
      conversation_id: z.string(),
      /** False if nothing on this computer can run its turns at the moment. */
      can_execute: z.boolean(),
    }),
  ),
});
export type AssistantProfile = z.infer<typeof assistantProfileSchema>;

export const createAssistantSchema = z.object({
  name: z.string().check(z.minLength(1), z.maxLength(40)),
  user_title: z.string().check(z.maxLength(40)),
});

/** The background tasks that the assistant has started for longer work. The user's other tasks are not among them. */
export const ASSISTANT_TASKS_PATH = `${PERSONAL_ASSISTANT_PATH}/tasks`;

export const assistantTaskSchema = z.object({
  task_id: z.string(),
  /** Deleting this background task also removes it here. */
  session_id: z.string(),
  name: z.string(),
  /** The `session_status` of the background task. */
  status: z.string(),
  created_at: z.string(),
  updated_at: z.string(),
});

export const assistantTaskPageSchema = z.object({
  items: validItems(assistantTaskSchema),
  next_cursor: z.nullable(z.string()),
});
export type AssistantTaskPage = z.infer<typeof assistantTaskPageSchema>;
