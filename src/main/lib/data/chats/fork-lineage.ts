import * as z from 'zod';

const id = z.string().min(1);

/** Describes where a forked chat comes from. It is stored as `fork` in the chat's `ext`. */
export const forkLineageSchema = z.strictObject({
  /** A fork of an original chat has depth 1. */
  depth: z.int().min(1),
  rootChatId: id,
  sourceChatId: id,
  sourceChatName: z.string().nullable(),
  sourceSubChatId: id,
  sourceMessageId: id,
});

export type ForkLineage = z.infer<typeof forkLineageSchema>;

export function isForkLineage(value: unknown): value is ForkLineage {
  return forkLineageSchema.safeParse(value).success;
}
