import * as z from 'zod';
import { engineFailureKindSchema, networkFailurePhaseSchema } from './engine-failure.ts';

const actionSchema = z.object({
  type: z.enum([
    'relogin',
    'open-billing',
    'open-usage',
    'open-network-diagnostics',
    'check-app-update',
    'open-connectors',
    'retry',
    'new-chat',
    'switch-model',
    'none',
  ]),
});

/** Who reported a failure, as far as others may know. */
const failureSourceSchema = z.object({
  namespace: z.string(),
  code: z.union([z.number(), z.string()]).optional(),
  httpStatus: z.number().optional(),
  networkPhase: networkFailurePhaseSchema.optional(),
});

/** Why a turn failed and what the user can do about it. */
export const apiErrorSchema = z.object({
  /** One of `agent-error-codes.ts`, or of the model gateway. */
  errorCode: z.number(),
  /** The texts of the error are `error.<key>.title` and `.message`. */
  errorKey: z.string(),
  /** What the server said, or the system. */
  errorMessage: z.string(),
  failureKind: engineFailureKindSchema.optional(),
  failureSource: failureSourceSchema.optional(),
  failureReason: z.string().optional(),
  retryable: z.literal(true).nullable(),
  primaryAction: actionSchema,
  secondaryAction: actionSchema.optional(),
  /** "new-chat": the model refuses the history itself, so that every further message would fail too. */
  conversationDisposition: z.enum(['keep', 'new-chat']),
  /** By which the model's server can find the request. */
  requestId: z.string().optional(),
  /** Equal for equal failures; holds no text of the user or the service. */
  failureFingerprint: z.string(),
  /** Only the one tool call has failed, and not the turn. */
  turnId: z.string().optional(),
  toolCallId: z.string().optional(),
});

export type ApiError = z.infer<typeof apiErrorSchema>;
export type ApiErrorAction = z.infer<typeof actionSchema>;
export type ApiErrorFailureSource = z.infer<typeof failureSourceSchema>;
