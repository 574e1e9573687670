import { stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { getShell } from '#main/lib/desktop/shell.ts';
import { captureFileAccess } from '#main/lib/files/access/file-access-scope.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { exportChat } from '#main/lib/files/chat-export/chat-export.ts';
import { getChatConversationStats } from '#main/lib/files/chat-export/export-records.ts';
import { getFileWindows } from '#main/lib/files/viewing/file-windows.ts';
import { grantHtmlResource } from '#main/lib/files/viewing/html-resource-grant.ts';
import { chatExportSchema } from '#shared/files/file-actions.ts';
import {
  conversationFileSchema,
  filePreviewSchema,
  fileSearchSchema,
  fileSelectionSchema,
} from '#shared/files/file-records.ts';
import { fileActionProcedures } from './file-actions.ts';
import { fileViewingProcedures } from './file-viewing.ts';
import { identityProcedure, router } from './trpc.ts';

export const fileProcedures = router({
  ...fileViewingProcedures,
  ...fileActionProcedures,

  openFile: identityProcedure
    .input(conversationFileSchema)
    .mutation(({ input }) => getFileService().openFile(input)),

  /** Shows the file in a window of its own. */
  openWindow: identityProcedure
    .input(conversationFileSchema)
    .mutation(({ ctx, input }) => getFileWindows().open(input, ctx.scope)),

  showInFolder: identityProcedure
    .input(conversationFileSchema)
    .mutation(({ input }) => getFileService().showInFolder(input)),

  loadPreview: identityProcedure
    .input(filePreviewSchema)
    .query(({ input }) =>
      getFileService().loadPreview(input, input.view, () => grantHtmlResource(input)),
    ),

  readDocument: identityProcedure
    .input(conversationFileSchema)
    .query(({ input }) => getFileService().readDocument(input)),

  search: identityProcedure
    .input(fileSearchSchema)
    .query(({ input }) => getFileService().search(input, captureFileAccess())),

  /** Asks the user for a file name. Its extension selects Markdown or plain text. */
  exportChat: identityProcedure
    .input(chatExportSchema.extend({ extension: z.enum(['md', 'txt']).optional() }))
    .mutation(({ input }) => exportChat(input, getShell().dialogs)),

  chatStats: identityProcedure
    .input(chatExportSchema)
    .query(({ input }) => getChatConversationStats(input)),

  /** Lets the user choose files or folders in the desktop's dialog. */
  selectFilesAndFolders: identityProcedure
    .input(fileSelectionSchema)
    .mutation(async ({ input }) => {
      const { type, title, multiSelect: many, defaultPath, filters } = input;
      const kind = type === 'files' ? 'file' : 'folder';
      const start = defaultPath && (kind === 'file' ? path.dirname(defaultPath) : defaultPath);
      const options = { kind, title, many, start, filters } as const;
      const chosen = await getShell().dialogs.open(null, options);
      const paths = await Promise.all(
        chosen.map(async (file) => {
          const isFolder = (await stat(file)).isDirectory();
          return { path: file, type: isFolder ? ('folder' as const) : ('file' as const) };
        }),
      );
      return { canceled: paths.length === 0, paths };
    }),
});
