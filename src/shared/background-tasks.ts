import * as z from 'zod';
import { modelApiFormatSchema } from './model-api/model-api-format.ts';

/** The routes that say whether tasks can run while the application is closed, and set the model that they use. */
export const backgroundTaskPaths = {
  status: '/api/background-tasks/status',
  model: '/api/background-tasks/model',
} as const;

export const backgroundTaskStatusSchema = z.object({
  /** Says in English why no task can run on this computer. */
  obstacle: z.string().nullable(),
  /** The application's key of the user's own model, if tasks use one. Its API key is never sent back. */
  modelKey: z.string().nullable(),
  /** The practice model would do the tasks. Schedules need another. */
  isPractice: z.boolean(),
});
export type BackgroundTaskStatus = z.infer<typeof backgroundTaskStatusSchema>;

export const backgroundModelSchema = z.object({
  /** The application's key for the model. */
  key: z.string().min(1),
  address: z.url({ protocol: /^https?$/ }),
  apiKey: z.string().regex(/^[ -~]*$/),
  format: modelApiFormatSchema,
  /** The name of the model on its server. */
  model: z.string().min(1),
  contextWindow: z.int().positive(),
  maxOutputTokens: z.int().positive(),
  readsImages: z.boolean(),
});
export type BackgroundModel = z.infer<typeof backgroundModelSchema>;

/** Null takes the model back, and its API key with it. */
export const backgroundModelChangeSchema = z.object({ model: backgroundModelSchema.nullable() });

/** Why a turn could not run, in the `code` of its error's data. */
export type TaskErrorCode =
  | 'SANDBOX_UNAVAILABLE'
  | 'MODEL_REQUIRED'
  | 'SIGNED_OUT'
  | 'STORAGE_FULL';
