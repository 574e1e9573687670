import { getFileService } from '#main/lib/files/access/file-service.ts';
import { conversationFileSchema, filePreviewSchema } from '#shared/files/file-records.ts';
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
});
