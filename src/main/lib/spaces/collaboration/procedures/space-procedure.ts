import * as z from 'zod';
import { identityProcedure, type RpcContext } from '#main/rpc/trpc.ts';
import {
  authorizeCollaborationRequest,
  authorizeCollaborationWindow,
  describeCaller,
} from '../access.ts';
import type { CollaborationContext } from '../collaboration-context.ts';
import type { ConversationAddress } from '../conversation/conversation-reader.ts';
import {
  getCollaborationRuntime,
  getCollaborationService,
  getVerifiedCollaborationScope,
} from '../current-runtime.ts';

export const idSchema = z.string().trim().min(1).max(256);
export const contextSchema = z.object({ contextId: idSchema });
/** A page may not know the space of a conversation. */
export const addressSchema = contextSchema.extend({
  conversationId: idSchema,
  spaceId: idSchema.optional(),
});

/** Throws unless one of the main windows calls. With `requireScope`, the signed-in account's spaces must be in use. */
function authorize({ caller }: RpcContext, requireScope: boolean): void {
  authorizeCollaborationRequest(describeCaller(caller), requireScope, {
    authorizeWindow: (request) => authorizeCollaborationWindow(request),
    getVerifiedScope: getVerifiedCollaborationScope,
    service: {
      markAuthPending: () => getCollaborationRuntime().markAuthPending(),
      assertActiveScope: (scope) => getCollaborationService().assertActiveScope(scope),
    },
  });
}

export const windowProcedure = identityProcedure.use(({ ctx, next }) => {
  authorize(ctx, false);
  return next();
});

/** A procedure of a page that shows spaces. `ctx.spaces` is the context that the page names. */
export const spaceProcedure = identityProcedure.input(contextSchema).use(({ ctx, input, next }) => {
  authorize(ctx, true);
  const spaces = getCollaborationService().requireContext(input.contextId);
  return next({ ctx: { spaces } });
});

export async function findAddress(
  spaces: CollaborationContext,
  { conversationId, spaceId }: z.infer<typeof addressSchema>,
  signal?: AbortSignal,
): Promise<ConversationAddress> {
  return { conversationId, spaceId: spaceId ?? (await spaces.findSpaceId(conversationId, signal)) };
}
