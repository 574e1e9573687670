import * as z from 'zod/mini';
import { engineFailureKindSchema, networkFailurePhaseSchema } from './engine-failure.ts';

const actionSchema = z.object({
  type: z.enum([
    'relogin',
    'open-billing',
    'open-usage',
    'open-network-diagnostics',
    'check-app-update',
    'open-connectors',
    'open-model-settings',
    'retry',
    'new-chat',
    'switch-model',
    'none',
  ]),
});

/** The public fields that identify who reported a failure. */
const failureSourceSchema = z.object({
  namespace: z.string(),
  code: z.optional(z.union([z.number(), z.string()])),
  httpStatus: z.optional(z.number()),
  networkPhase: z.optional(networkFailurePhaseSchema),
});

/** Why a turn failed and what the user can do about it. */
export const apiErrorSchema = z.object({
  /** A code from `agent-error-codes.ts` or from the model gateway. */
  errorCode: z.number(),
  /** The texts of the error are `error.<key>.title` and `.message`. */
  errorKey: z.string(),
  /** The message from the server or the operating system. */
  errorMessage: z.string(),
  failureKind: z.optional(engineFailureKindSchema),
  failureSource: z.optional(failureSourceSchema),
  failureReason: z.optional(z.string()),
  retryable: z.nullable(z.literal(true)),
  primaryAction: actionSchema,
  secondaryAction: z.optional(actionSchema),
  /** "new-chat": the model refuses the history itself, so that every further message would fail too. */
  conversationDisposition: z.enum(['keep', 'new-chat']),
  /** The id under which the model server logged the request. */
  requestId: z.optional(z.string()),
  /** A hash that is equal for equal failures and contains no user or service text. */
  failureFingerprint: z.string(),
  /** Set when only one tool call failed rather than the turn. */
  turnId: z.optional(z.string()),
  toolCallId: z.optional(z.string()),
});

export type ApiError = z.infer<typeof apiErrorSchema>;
export type ApiErrorAction = z.infer<typeof actionSchema>;
export type ApiErrorFailureSource = z.infer<typeof failureSourceSchema>;
