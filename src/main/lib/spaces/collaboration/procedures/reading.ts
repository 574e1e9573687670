import * as z from 'zod';
import type { RpcContext } from '#main/rpc/trpc.ts';
import type { CollaborationContext } from '../collaboration-context.ts';
import type { ConversationAddress, ConversationPage } from '../conversation/conversation-reader.ts';
import { measureOperation } from '../diagnostics/operation-metrics.ts';
import {
  addressSchema,
  contextSchema,
  findAddress,
  idSchema,
  spaceProcedure,
} from './space-procedure.ts';

const rangeSchema = addressSchema.extend({
  threadId: idSchema.optional(),
  limit: z.int().min(1).max(100).default(50),
});

/** Notes what the page will show, and names the context to which the answer belongs. */
function finishReading(
  { caller, spaces }: RpcContext & { spaces: CollaborationContext },
  address: ConversationAddress,
  page: ConversationPage,
): ConversationPage & { contextId: string } {
  if (caller) spaces.noteRead(caller.window, address, page);
  return { ...page, contextId: spaces.id };
}

export const readingProcedures = {
  /** Returns the newest messages, or what has changed after a revision. */
  listMessages: spaceProcedure
    .input(rangeSchema.extend({ afterRevision: z.int().min(0).optional() }))
    .query(async ({ ctx, input, signal }) => {
      const address = await findAddress(ctx.spaces, input, signal);
      const { conversations } = ctx.spaces;
      const read = () => conversations.listMessages({ ...input, ...address }, signal);
      const isFirst = input.afterRevision === undefined;
      const page = await (isFirst ? measureOperation('conversation_load', read) : read());
      return finishReading(ctx, address, page);
    }),

  readMessageWindow: spaceProcedure
    .input(rangeSchema.extend({ before: z.int().min(1) }))
    .query(async ({ ctx, input, signal }) => {
      const address = await findAddress(ctx.spaces, input, signal);
      const { conversations } = ctx.spaces;
      const page = await conversations.readMessageWindow({ ...input, ...address }, signal);
      return { ...page, contextId: input.contextId };
    }),

  restoreMessageWindow: spaceProcedure
    .input(addressSchema.extend({ threadId: idSchema.optional(), from: z.int().min(0) }))
    .query(async ({ ctx, input, signal }) => {
      const address = await findAddress(ctx.spaces, input, signal);
      const { conversations } = ctx.spaces;
      const page = await conversations.restoreMessageWindow({ ...input, ...address }, signal);
      return finishReading(ctx, address, page);
    }),

  /** Says whether a question still waits for an answer. `turnId` is the id of its message. */
  getAskHumanView: spaceProcedure
    .input(contextSchema.extend({ cardId: idSchema, spaceId: idSchema, turnId: idSchema }))
    .query(async ({ ctx, input: { contextId, cardId, spaceId, turnId: messageId }, signal }) => {
      const question = { spaceId, messageId };
      const state = await ctx.spaces.conversations.readQuestion(question, signal);
      return { contextId, cardId, ...state };
    }),

  /** Lists the conversations with news, also those from while this computer was off. */
  readAttention: spaceProcedure.query(async ({ ctx, input: { contextId }, signal }) => ({
    contextId,
    unread: await ctx.spaces.readAttention(signal),
  })),
};
