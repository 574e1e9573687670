import * as z from 'zod';
import { getSelfControlConnector } from '#main/lib/app-connectors/self-control/start.ts';
import { identityProcedure, router } from './trpc.ts';

/** Says whether agents may operate the application itself. */
export default router({
  isEnabled: identityProcedure.query(() => getSelfControlConnector().isEnabled()),
  setEnabled: identityProcedure
    .input(z.object({ isEnabled: z.boolean() }))
    .mutation(({ input }) => getSelfControlConnector().setEnabled(input.isEnabled)),
});
