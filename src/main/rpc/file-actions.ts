import { stat } from 'node:fs/promises';
import * as z from 'zod';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { captureFileAccess } from '#main/lib/files/access/file-access-scope.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { isSecretFile } from '#main/lib/files/access/secret-files.ts';
import { writePastedText } from '#main/lib/files/saving/pasted-text.ts';
import {
  fileInspectionSchema,
  navigationRequestSchema,
  openWithSchema,
  pastedTextSchema,
  remoteFileSchema,
  saveImageSchema,
} from '#shared/files/file-actions.ts';
import { type ConversationFile, conversationFileSchema } from '#shared/files/file-records.ts';
import { identityProcedure } from './trpc.ts';

// Most sessions use none of these services, so each loads with its first call.
const applications = async () =>
  (await import('#main/lib/files/applications/system-applications.ts')).getSystemFileApplications();
const saver = async () => (await import('#main/lib/files/saving/file-saver.ts')).createFileSaver();
const previews = async () =>
  (await import('#main/lib/files/thumbnails/document-previews.ts')).getDocumentPreviews();
const navigation = async () =>
  (
    await import('#main/lib/chat-sessions/environment/artifact-navigation.ts')
  ).createArtifactFileNavigation();

const authorize = (file: ConversationFile) => getFileService().authorize(file);

/** The procedures of the `files` router that open, save and inspect files. */
export const fileActionProcedures = {
  openTargets: identityProcedure
    .input(conversationFileSchema)
    .query(async ({ input }) => (await applications()).listApplications(await authorize(input))),

  openWith: identityProcedure.input(openWithSchema).mutation(async ({ input }) => {
    const service = await applications();
    const file = await authorize(input);
    return (await stat(file)).isDirectory()
      ? service.openFolder(file, input.target, requireChatIdentityScope)
      : service.openIdentityTarget(file, input.target, requireChatIdentityScope);
  }),

  copyFile: identityProcedure.input(conversationFileSchema).mutation(async ({ input }) => {
    const { getSystemClipboard } = await import('#main/lib/files/applications/system-clipboard.ts');
    const assertCurrent = captureFileAccess()?.assertCurrent;
    await getSystemClipboard().copyFileReferences([await authorize(input)], assertCurrent);
  }),

  saveAs: identityProcedure
    .input(conversationFileSchema)
    .mutation(async ({ input }) =>
      (await saver()).saveFileAs(() => authorize(input), captureFileAccess()),
    ),

  saveImageAs: identityProcedure
    .input(saveImageSchema)
    .mutation(async ({ input }) => (await saver()).saveImageAs(input, null, captureFileAccess())),

  thumbnail: identityProcedure
    .input(conversationFileSchema)
    .query(async ({ input }) => (await previews()).extractPreview(await authorize(input))),

  tiffPreview: identityProcedure
    .input(conversationFileSchema.extend({ version: z.string().optional() }))
    .query(async ({ input }) => (await previews()).getTiffPreviewDataUrl(await authorize(input))),

  navigate: identityProcedure
    .input(navigationRequestSchema)
    .query(async ({ input }) => (await navigation()).navigate(input)),

  inspectFile: identityProcedure.input(fileInspectionSchema).query(async ({ input }) => {
    const { FileInspector } = await import('#main/lib/files/access/inspect-file.ts');
    const inspector = new FileInspector({
      authorize,
      isSecret: isSecretFile,
      navigation: await navigation(),
    });
    return inspector.inspectFile(input, captureFileAccess(), requireChatIdentityScope);
  }),

  cacheRemoteFile: identityProcedure.input(remoteFileSchema).mutation(async ({ input }) => {
    const { getRemoteFileCache } =
      await import('#main/lib/files/remote-cache/remote-file-cache.ts');
    return getRemoteFileCache().cacheRemoteFile(input);
  }),

  writePastedText: identityProcedure
    .input(pastedTextSchema)
    .mutation(({ input }) => writePastedText(input)),
};
