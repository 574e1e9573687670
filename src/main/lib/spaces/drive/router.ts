import * as z from 'zod';
import { captureFileAccess } from '#main/lib/files/access/file-access-scope.ts';
import { getLocalFileAccess } from '#main/lib/files/access/local-file-access.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { spaceDriveContextSchema } from '#shared/spaces/route-request.ts';
import { startSpaceLocalArtifactUpload } from './local-artifacts.ts';
import { getSpaceDrives } from './space-drives.ts';

const inDrive = <Shape extends z.core.$ZodLooseShape>(shape: Shape) =>
  identityProcedure.input(z.object({ context: spaceDriveContextSchema, ...shape }));
const onEntry = inDrive({ id: z.string().min(1) });
const onJob = inDrive({ id: z.string() });
const onUpload = inDrive({ uploadId: z.string().min(1) });

const uploads = () => getSpaceDrives().spaceDriveUploads;
const attachments = () => getSpaceDrives().spaceAttachmentService;

/** The procedures for the files of spaces. */
export const spaceDriveProcedures = router({
  startLocalArtifactUpload: inDrive({ resourceId: z.string() }).mutation(({ input }) =>
    startSpaceLocalArtifactUpload(input.context, input.resourceId, { uploads: uploads() }),
  ),
  /** Uploads a file that the user has picked or dropped. */
  startFileUpload: inDrive({ directory: z.string(), path: z.string() }).mutation(
    async ({ input }) => {
      const file = await getLocalFileAccess().authorize(input.path);
      const assertSource = captureFileAccess()?.assertCurrent;
      return uploads().start(input.context, input.directory, file, assertSource);
    },
  ),
  waitLocalArtifactUpload: onJob.query(({ input }) => uploads().wait(input.context, input.id)),
  cancelLocalArtifactUpload: onJob.mutation(({ input }) =>
    uploads().cancel(input.context, input.id),
  ),
  dismissLocalArtifactUpload: onJob.mutation(({ input }) =>
    uploads().dismiss(input.context, input.id),
  ),
  watchLocalArtifactUpload: onJob.subscription(({ input, signal }) =>
    uploads().watch(input.context, input.id, signal),
  ),

  createUpload: inDrive({ path: z.string(), sizeBytes: z.int().min(0) }).mutation(
    ({ input: { context, ...request }, signal }) => attachments().create(context, request, signal),
  ),
  uploadPart: inDrive({
    uploadId: z.string().min(1),
    offset: z.int().min(0),
    base64Data: z.string(),
  }).mutation(({ input: { context, uploadId, offset, base64Data } }) =>
    attachments().part(context, uploadId, offset, base64Data),
  ),
  completeUpload: onUpload.mutation(({ input }) =>
    attachments().complete(input.context, input.uploadId),
  ),
  cancelUpload: onUpload.mutation(({ input }) =>
    attachments().cancel(input.context, input.uploadId),
  ),

  cacheFile: onEntry.mutation(({ input, signal }) =>
    getSpaceDrives().files.cacheSpaceDriveFile(input.context, input.id, signal),
  ),
  saveFile: onEntry.mutation(({ input, signal }) =>
    getSpaceDrives().files.saveAs(input.context, input.id, captureFileAccess(), signal),
  ),
  preview: onEntry.mutation(({ input, ctx, signal }) =>
    getSpaceDrives().previews.open(input.context, input.id, ctx.caller!, signal),
  ),
  revokePreview: inDrive({ address: z.string() }).mutation(({ input }) =>
    getSpaceDrives().previews.revokeSpacePreview(input.address, input.context),
  ),
});
