import * as z from 'zod';

/** What went wrong with a turn, whoever noticed it. */
export const failureKindSchema = z.enum([
  'authentication-required',
  'setup-required',
  'folder-missing',
  'permission-denied',
  'credit-exhausted',
  'rate-limited',
  'invalid-request',
  'model-not-found',
  'model-unavailable',
  'server-overloaded',
  'context-window-exceeded',
  'content-policy',
  'unsupported-media',
  'server-error',
  'timeout',
  'network',
  'unknown',
]);

const actionSchema = z.object({
  type: z.enum([
    'relogin',
    'open-network-diagnostics',
    'retry',
    'new-chat',
    'switch-model',
    'none',
  ]),
});

/** Why a turn failed and what the user can do about it. */
export const apiErrorSchema = z.object({
  errorCode: z.number(),
  /** The texts of the error are `error.<key>.title` and `.message`. */
  errorKey: z.string(),
  /** What the server said, or the system. */
  errorMessage: z.string(),
  failureKind: failureKindSchema,
  primaryAction: actionSchema,
  secondaryAction: actionSchema.optional(),
});

export type FailureKind = z.infer<typeof failureKindSchema>;
export type ApiError = z.infer<typeof apiErrorSchema>;
export type ApiErrorAction = z.infer<typeof actionSchema>;
