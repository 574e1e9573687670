import { getShell } from '#main/lib/desktop/shell.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { exportChat } from '#main/lib/files/chat-export/chat-export.ts';
import { chatSchema } from '#shared/chats/chat-requests.ts';
import {
  conversationFileSchema,
  filePreviewSchema,
  fileSearchSchema,
  fileSelectionSchema,
} from '#shared/files/file-records.ts';
import { identityProcedure, router } from './trpc.ts';

export const fileProcedures = router({
  openFile: identityProcedure
    .input(conversationFileSchema)
    .mutation(({ input }) => getFileService().openFile(input)),

  showInFolder: identityProcedure
    .input(conversationFileSchema)
    .mutation(({ input }) => getFileService().showInFolder(input)),

  loadPreview: identityProcedure
    .input(filePreviewSchema)
    .query(({ input }) => getFileService().loadPreview(input, input.view)),

  readDocument: identityProcedure
    .input(conversationFileSchema)
    .query(({ input }) => getFileService().readDocument(input)),

  search: identityProcedure.input(fileSearchSchema).query(async ({ input }) => ({
    items: await getFileService().search(input.projectPath, input.query, input.limit),
  })),

  /** Asks the user for a file name. Its extension selects Markdown or plain text. */
  exportChat: identityProcedure
    .input(chatSchema)
    .mutation(({ input }) => exportChat(input.id, getShell().dialogs)),

  /** Lets the user choose files or folders in the desktop's dialog. */
  selectFilesAndFolders: identityProcedure
    .input(fileSelectionSchema)
    .mutation(async ({ input }) => {
      const { type, title, multiSelect: many } = input;
      const kind = type === 'files' ? 'file' : 'folder';
      const paths = await getShell().dialogs.open(null, { kind, title, many });
      return { canceled: paths.length === 0, paths: paths.map((path) => ({ path })) };
    }),
});
