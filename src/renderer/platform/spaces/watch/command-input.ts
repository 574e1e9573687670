import * as z from 'zod/mini';
import { isPlainRecord } from '#shared/json.ts';
import { watchScopeSchema } from '#shared/spaces/watch.ts';
import { CollaborationClientError } from './collaboration-client-error.ts';
import type { ReactionInput } from './watch-transport.ts';

const id = z.string().check(
  z.refine((text) => text.trim() !== ''),
  z.maxLength(256),
);
const commandId = z.string().check(z.regex(/^[\w-]{1,128}$/));
const revision = z.optional(z.int().check(z.nonnegative()));

const removalSchema = z.strictObject({
  contextId: id,
  spaceId: z.optional(id),
  commandId,
  conversationId: id,
  messageId: id,
  expectedRevision: revision,
});

const reactionSchema = z.object({
  messageId: id,
  commandId,
  emoji: z.string().check(z.minLength(1), z.maxLength(32)),
  isSet: z.boolean(),
});

const limitSchema = z.optional(z.int().check(z.minimum(1), z.maximum(100)));
const conversationSchema = z.object({
  conversationId: id,
  limit: limitSchema,
  scope: z.optional(watchScopeSchema),
});
const windowSchema = z.object({ ...conversationSchema.shape, scope: watchScopeSchema });
const askHumanSchema = z.object({ cardId: id, spaceId: id, turnId: id });

function assertInput(schema: z.ZodMiniType, input: unknown): void {
  if (!schema.safeParse(input).success) throw new CollaborationClientError('INVALID_INPUT');
}

/** Throws "INVALID_INPUT" unless the input names a message to remove, and nothing else. */
export function assertSpaceCommandInput(input: unknown): void {
  assertInput(removalSchema, isPlainRecord(input) ? input : undefined);
}

export const assertReactionInput = (input: ReactionInput): void =>
  assertInput(reactionSchema, input);
export const assertWindowInput = (input: unknown): void => assertInput(windowSchema, input);
export const assertAskHumanInput = (input: unknown): void => assertInput(askHumanSchema, input);
