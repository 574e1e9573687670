import * as z from 'zod';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { toFrameAddress } from '#main/lib/files/viewing/enclosing-page.ts';
import {
  FileOpenResourceError,
  type FileOpenSource,
} from '#main/lib/files/opening/file-open-source.ts';
import type { RpcContext } from '#main/rpc/trpc.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { artifactSpaceSessionId } from '#shared/artifact-space/records.ts';
import { openTargetSchema } from '#shared/files/file-actions.ts';
import { type ConversationFile, conversationFileSchema } from '#shared/files/file-records.ts';
import { fileViewerCandidateSchema } from '#shared/files/file-viewers.ts';
import { waitForInstalledApps } from '../app-catalogs.ts';
import { getFileViewerRuntime } from './file-viewer-runtime.ts';

const id = z.string().min(1).max(256);
const operationSchema = z.object({ operationId: id, contentInstanceId: id });
const mountSchema = operationSchema.extend({ mountId: id });

function pageOf({ caller }: RpcContext): number {
  if (caller) return caller.page.id;
  throw new FileOpenResourceError('INVALID_REQUEST', 'Only a window can show a file');
}

/** Says on whose behalf a tool opens a file. */
function findSource(
  file: ConversationFile,
  filePath: string,
): { chatId: string; source: FileOpenSource } {
  const { subChatId } = file;
  if (subChatId === artifactSpaceSessionId) {
    const authorize = () => getFileService().authorize(file);
    const copy = { kind: 'artifact', resourceId: filePath, filePath, authorize } as const;
    return { chatId: subChatId, source: { ...copy, assertCurrent: () => undefined } };
  }
  const chatId = findChatIdOfSubChat(subChatId);
  if (chatId !== undefined) return { chatId, source: { chatId, subChatId, executionEnv: 'local' } };
  throw new FileOpenResourceError('SOURCE_INVALID', 'The file belongs to no conversation');
}

/** Files that installed applications show in their views. */
export const appFileProcedures = router({
  /** Mounts a view for a file of a conversation. */
  open: identityProcedure
    .input(
      operationSchema.extend({
        candidate: fileViewerCandidateSchema,
        file: conversationFileSchema,
        isRestored: z.boolean().optional(),
      }),
    )
    .mutation(async ({ ctx, input: { candidate, file, ...request } }) => {
      if (candidate.type !== 'app' || candidate.target !== 'nkapp-view') {
        throw new FileOpenResourceError('NOT_SUPPORTED', 'The viewer is not a view');
      }
      await waitForInstalledApps();
      const { subChatId } = file;
      const filePath = await getFileService().authorize(file);
      const chatId = findChatIdOfSubChat(subChatId) ?? subChatId;
      const source = { chatId, subChatId, executionEnv: 'local' } as const;
      const { viewers } = getFileViewerRuntime();
      return viewers.open(pageOf(ctx), { ...request, candidate, filePath, source });
    }),

  /** Opens a file of a conversation, or the copy of one from elsewhere, with a tool. Returns the page with the result. */
  openWithTool: identityProcedure
    .input(z.object({ viewerId: z.string().min(1).max(1024), file: conversationFileSchema }))
    .mutation(async ({ ctx, input: { viewerId, file } }) => {
      await waitForInstalledApps();
      const { subChatId } = file;
      const filePath = await getFileService().authorize(file);
      const request = { viewerId, subChatId, filePath, ...findSource(file, filePath) };
      const frame = await getFileViewerRuntime().tools.open(ctx.scope, pageOf(ctx), request);
      return { ...frame, address: toFrameAddress(frame.address) };
    }),

  cancel: identityProcedure
    .input(operationSchema)
    .mutation(({ ctx, input }) => getFileViewerRuntime().viewers.cancel(pageOf(ctx), input)),

  /** Has the view save and close, and opens the file in another application. */
  handOver: identityProcedure
    .input(mountSchema.extend({ target: openTargetSchema }))
    .mutation(({ ctx, input }) => getFileViewerRuntime().viewers.handOver(pageOf(ctx), input)),

  queryClose: identityProcedure
    .input(mountSchema)
    .query(({ ctx, input }) => getFileViewerRuntime().handoffs.queryClose(pageOf(ctx), input)),

  confirmOwnerRemoved: identityProcedure
    .input(z.object({ mountId: id }))
    .mutation(({ ctx, input }) =>
      getFileViewerRuntime().handoffs.confirmOwnerRemoved(pageOf(ctx), input.mountId),
    ),
});
