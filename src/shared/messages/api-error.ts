import { z } from 'zod';
import { engineFailureKindSchema, networkFailurePhaseSchema } from './engine-failure.ts';

const apiErrorActionSchema = z.object({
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

/** Who reported a failure, as far as it may leave the main process. */
const apiErrorSourceSchema = z.object({
  namespace: z.string(),
  code: z.union([z.number(), z.string()]).optional(),
  httpStatus: z.number().optional(),
  networkPhase: networkFailurePhaseSchema.optional(),
});

/** Why a turn failed and the one thing that the user can do about it. */
export const apiErrorSchema = z.object({
  errorCode: z.number(),
  /** The texts of the error are `error.<key>.title`, `.message` and `.button`. */
  errorKey: z.string(),
  errorMessage: z.string(),
  failureKind: engineFailureKindSchema.optional(),
  failureSource: apiErrorSourceSchema.optional(),
  failureReason: z.string().optional(),
  retryable: z.literal(true).nullable(),
  primaryAction: apiErrorActionSchema,
  secondaryAction: apiErrorActionSchema.optional(),
  /** "new-chat": the model refuses the history itself, so that every further message would fail too. */
  conversationDisposition: z.enum(['keep', 'new-chat']),
  requestId: z.string().optional(),
  /** Equal for equal failures; holds no text of the user or the service. */
  failureFingerprint: z.string(),
  /** Only the one tool call failed and not the turn. */
  turnId: z.string().optional(),
  toolCallId: z.string().optional(),
});

export type ApiError = z.infer<typeof apiErrorSchema>;
export type ApiErrorAction = z.infer<typeof apiErrorActionSchema>;
export type ApiErrorSource = z.infer<typeof apiErrorSourceSchema>;
