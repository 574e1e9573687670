import * as z from 'zod';
import { modelApiFormatSchema } from './model-api/model-api-format.ts';

/** The routes that say whether tasks can run while the application is closed, and set the models that they use. */
export const backgroundTaskPaths = {
  status: '/api/background-tasks/status',
  /** A model is at `/<key>` below it. */
  models: '/api/background-tasks/models',
  /** Stops all running tasks of the identity. */
  stop: '/api/background-tasks/stop',
} as const;

export const backgroundTaskStatusSchema = z.object({
  /** Why no task can start. */
  reason: z.enum(['no-sandbox', 'no-model']).nullable(),
  /** Says in English what is missing for the sandbox. */
  obstacle: z.string().nullable(),
  /** The application's keys of the user's own models that tasks may use. Their API keys are never sent back. */
  modelKeys: z.array(z.string()),
  /** How many tasks are running or wait for an answer. */
  runningTasks: z.int().nonnegative(),
  /** Whether schedules start tasks while the application is closed. */
  hasSchedules: z.boolean(),
  /** Whether phones have access while the application is closed. Services of an earlier version do not say. */
  hasPhones: z.boolean().default(false),
});
export type BackgroundTaskStatus = z.infer<typeof backgroundTaskStatusSchema>;

export const backgroundModelSchema = z.object({
  /** The application's key for the model. */
  key: z.string().min(1).max(256),
  address: z.url({ protocol: /^https?$/ }),
  apiKey: z.string().regex(/^[ -~]*$/),
  format: modelApiFormatSchema,
  /** The name of the model on its server. */
  model: z.string().min(1),
  contextWindow: z.int().positive(),
  maxOutputTokens: z.int().positive(),
  readsImages: z.boolean(),
  isReasoning: z.boolean(),
});
export type BackgroundModel = z.infer<typeof backgroundModelSchema>;

/** Why a turn could not run, in the `code` of its error's data. */
export type TaskErrorCode =
  | 'SANDBOX_UNAVAILABLE'
  | 'MODEL_REQUIRED'
  | 'SIGNED_OUT'
  | 'STORAGE_FULL'
  /** The task mentions a skill or connector that it cannot use. The message names it. */
  | 'RESOURCE_UNAVAILABLE';
