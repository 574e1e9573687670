import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { resourceProcedures } from './resources/procedures.ts';
import { getEmbeddedApps } from './start.ts';

/** The web applications that an organisation adds to the window. */
export default router({
  ...resourceProcedures,

  /** Shows an application in a slot of the calling page. It stays open while the page shows something else. */
  open: identityProcedure
    .input(z.object({ route: z.string().max(32), slot: z.string().min(1).max(200) }))
    .mutation(({ ctx, input }) =>
      getEmbeddedApps().open(input.route, { host: ctx.caller!.page, slot: input.slot }),
    ),

  /** Called when the first application opens, and after each change of the theme or the language. */
  setHostContext: identityProcedure
    .input(z.object({ theme: z.string().max(100), language: z.string().max(35) }))
    .mutation(({ input }) => getEmbeddedApps().syncEmbeddedAppHostContext(input)),

  /** Copies a file of an application's bundle to where tasks can read it. */
  saveResourceFileFromUrl: identityProcedure
    .input(z.object({ name: z.string().min(1).max(255), fileUrl: z.string().max(4096) }))
    .mutation(({ input }) => getEmbeddedApps().saveResourceFile(input.name, input.fileUrl)),
});
