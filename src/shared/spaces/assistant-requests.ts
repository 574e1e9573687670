import * as z from 'zod/mini';
import { spaceScopeSchema } from './scope.ts';

/** What a page may ask the service of the personal assistant. */
export const assistantRequestSchema = z.discriminatedUnion('operation', [
  z.object({ operation: z.literal('profile'), scope: spaceScopeSchema }),
  z.object({
    operation: z.literal('initialize'),
    scope: spaceScopeSchema,
    input: z.object({
      name: z.string().check(z.minLength(1), z.maxLength(40)),
      userTitle: z.string().check(z.maxLength(40)),
    }),
    /** The same for each repetition, so that only one assistant is created. */
    idempotencyKey: z.uuid(),
  }),
  z.object({
    operation: z.literal('tasks'),
    scope: spaceScopeSchema,
    cursor: z.optional(z.string()),
  }),
]);
export type AssistantRequest = z.infer<typeof assistantRequestSchema>;

export const assistantConnectorActionSchema = z.discriminatedUnion('action', [
  /** Returns whether the deployment offers the connector, and whether the user has connected it. */
  z.object({ action: z.literal('status'), scope: spaceScopeSchema }),
  /** Has the user sign in to it. */
  z.object({
    action: z.literal('authorize'),
    scope: spaceScopeSchema,
    authorizationId: z.string().check(z.minLength(1), z.maxLength(128)),
  }),
]);
export type AssistantConnectorAction = z.infer<typeof assistantConnectorActionSchema>;

export const assistantConnectorCancellationSchema = z.object({
  scope: spaceScopeSchema,
  authorizationId: z.string(),
});

export interface AssistantConnectorStatus {
  isOffered: boolean;
  isConnected: boolean;
}

/** How a page's attempt to load the assistant's profile went. */
export const profileLoadSchema = z.object({
  loadId: z.string().check(z.maxLength(128)),
  attempt: z.int(),
  result: z.string().check(z.maxLength(64)),
  durationMs: z.number().check(z.minimum(0)),
  status: z.optional(z.int()),
  reason: z.optional(z.string().check(z.maxLength(128))),
});
export type ProfileLoadReport = z.infer<typeof profileLoadSchema>;
