import * as z from 'zod';
import { getShell } from '#main/lib/desktop/shell.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { CodedError } from '#shared/errors.ts';
import { memberQuerySchema } from './materials/members.ts';
import { toGuestAddress } from './materials/relay.ts';
import { getMaterialLibrary } from './start.ts';

/** The material library in the page that calls. */
export default router({
  /** Shows the library in a slot of the page. Returns false while the identity cannot use it. */
  open: identityProcedure
    .input(z.object({ slot: z.string().min(1).max(100) }))
    .mutation(async ({ ctx, input: { slot } }) => {
      if (!ctx.caller) throw new CodedError('PARTNER_NOT_CONFIGURED');
      const view = await getMaterialLibrary().container.readMaterialView();
      if (view.url === null) return false;
      const { partition } = view;
      const guest = { host: ctx.caller.page, slot, partition, url: toGuestAddress(view.url) };
      await getShell().guests.create(guest);
      return true;
    }),
  searchMembers: identityProcedure
    .input(memberQuerySchema)
    .query(({ input }) => getMaterialLibrary().members.searchMaterialMembers(input)),
  /** Returns null if the service cannot tell. */
  refreshMembership: identityProcedure.query(() =>
    getMaterialLibrary().members.refreshMembership(),
  ),
});
