import * as z from 'zod';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { directoryCommandSchema, directoryQuerySchema } from '#shared/device-sync/directory.ts';
import { copyComputerFile } from './computer-file.ts';
import { followDirectory, requireDirectory } from './current-directory.ts';

const inContext = identityProcedure.input(z.object({ contextId: z.string() }));

/** The tasks and projects of the user's other computers. */
export const desktopMetadataProcedures = router({
  /** Yields the context for the other procedures, and again when the pages have to be read anew. */
  changes: identityProcedure.subscription(({ signal }) => followDirectory(signal)),
  page: inContext
    .input(z.object({ query: directoryQuerySchema }))
    .query(({ input: { contextId, query } }) => requireDirectory(contextId).load(query)),
  /** Has the computer that owns an entry change it. */
  command: inContext
    .input(z.object({ command: directoryCommandSchema }))
    .mutation(({ input: { contextId, command } }) => requireDirectory(contextId).command(command)),
  /** Copies a task's file to where viewers can show it, and returns the copy's path. */
  copyFile: identityProcedure
    .input(z.object({ taskId: z.string(), path: z.string() }))
    .mutation(({ input }) => copyComputerFile(input)),
});
