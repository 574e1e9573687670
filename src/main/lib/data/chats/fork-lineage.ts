import * as z from 'zod';

const id = z.string().min(1);

/** Where a forked chat comes from; kept as `fork` in its ext. */
export const forkLineageSchema = z.strictObject({
  /** 1 for a fork of an original. */
  depth: z.int().min(1),
  rootChatId: id,
  sourceChatId: id,
  sourceChatName: z.string().nullable(),
  sourceSubChatId: id,
  sourceMessageId: id,
});

export type ForkLineage = z.infer<typeof forkLineageSchema>;
