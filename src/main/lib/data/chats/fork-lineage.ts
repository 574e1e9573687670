import * as z from 'zod';
import { defineChatField } from './core/define-chat-field.ts';

const id = z.string().min(1);

const forkLineageSchema = z.strictObject({
  /** A fork of an original chat has depth 1. */
  depth: z.int().min(1),
  rootChatId: id,
  sourceChatId: id,
  sourceChatName: z.string().nullable(),
  sourceSubChatId: id,
  sourceMessageId: id,
});

export type ForkLineage = z.infer<typeof forkLineageSchema>;

/** Says where a forked chat comes from. */
export const forkLineage = defineChatField({
  name: 'fork',
  schema: forkLineageSchema,
  sync: false,
});
