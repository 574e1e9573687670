import * as z from 'zod';
import { getShell } from '#main/lib/desktop/shell.ts';
import { isProgram } from '#main/lib/files/access/programs.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { directoryCommandSchema, directoryQuerySchema } from '#shared/device-sync/directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { downloadComputerFile } from './computer-file.ts';
import { followDirectory, requireDirectory } from './current-directory.ts';

const log = createCategoryLogger('MetadataDirectory');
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
  /**
   * Opens a copy of a task's file with its program, and returns where it is. A program itself is only shown in its folder.
   */
  openFile: identityProcedure
    .input(z.object({ taskId: z.string(), path: z.string() }))
    .mutation(async ({ input }) => {
      const copy = await downloadComputerFile(input);
      const { app } = getShell();
      const opening = (await isProgram(copy)) ? app.showInFolder(copy) : app.openPath(copy);
      // The user has the copy, even if no program here opens such files.
      await opening.catch((error: unknown) =>
        log.info('Failed to open the copy of a file', { error: errorMessage(error) }),
      );
      return { path: copy };
    }),
});
