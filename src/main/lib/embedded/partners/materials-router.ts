import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { CodedError } from '#shared/errors.ts';
import { memberQuerySchema } from './materials/members.ts';
import { getMaterialLibrary } from './start.ts';

/** The material library in the page that calls. */
export default router({
  /** Shows the library in a slot of the page. Returns false while the identity cannot use it. */
  open: identityProcedure
    .input(z.object({ slot: z.string().min(1).max(100) }))
    .mutation(({ ctx, input: { slot } }) => {
      if (!ctx.caller) throw new CodedError('PARTNER_NOT_CONFIGURED');
      return getMaterialLibrary().container.showIn(ctx.caller.page, slot);
    }),
  searchMembers: identityProcedure
    .input(memberQuerySchema)
    .query(({ input }) => getMaterialLibrary().members.searchMaterialMembers(input)),
  /** Returns null if the service cannot tell. */
  refreshMembership: identityProcedure.query(() =>
    getMaterialLibrary().members.refreshMembership(),
  ),
});
