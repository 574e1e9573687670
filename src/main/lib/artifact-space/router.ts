import * as z from 'zod';
import { repeatAfterPause } from '#main/auth/identity/scope.ts';
import { getCurrentSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { artifactReferenceSchema, listRequestSchema } from '#shared/artifact-space/records.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { artifactSpaceEventSchema } from '#shared/tracking-events/artifact-space.ts';
import { getArtifactSpace } from './artifact-space.ts';
import { cacheArtifactFile } from './cloud/cloud-files.ts';
import { creationIdsSchema } from './cloud/creations.ts';
import { captureLocalArtifactHostContext } from './local/contexts.ts';
import { readPreviewImage } from './preview-image.ts';

const service = () => getArtifactSpace().artifactSpaceService;
const onArtifact = identityProcedure.input(artifactReferenceSchema);
const onList = identityProcedure.input(
  z.object({ request: listRequestSchema, cursor: z.string().optional() }),
);
const onJob = identityProcedure.input(z.object({ id: z.string() }));

export const artifactSpaceProcedures = router({
  // The two lists are separate, so that local files show at once, and also without a network.
  listLocal: onList.query(({ input }) =>
    getArtifactSpace().local.list(input.request, input.cursor),
  ),
  listCloud: onList.query(({ ctx: { scope }, input, signal }) =>
    repeatAfterPause(scope, () => service().listCloud(input.request, input.cursor, signal), signal),
  ),
  refreshLocal: identityProcedure.input(z.object({ force: z.boolean() })).mutation(({ input }) => {
    const { index } = getArtifactSpace();
    const context = captureLocalArtifactHostContext();
    return input.force ? index.rebuild(context) : index.refresh(context);
  }),
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream(getArtifactSpace().onChanged, signal),
  ),
  /** Returns what a stored submission must match before this window may resume it. */
  getDraftOwner: identityProcedure.query(({ ctx: { caller } }) => ({
    appModeId: AppProfile.appModeId,
    namespace: getCurrentSessionNamespace(),
    windowStorageId: caller ? windowManager.getStorageId(caller.window) : 'main',
  })),
  ensurePresets: identityProcedure.mutation(() => getArtifactSpace().presets.ensure()),

  detail: onArtifact.query(({ input }) => service().detail(input)),
  resolveConversation: onArtifact.query(({ input }) => service().resolveConversation(input)),
  readPreviewImage: onArtifact.query(({ input }) => readPreviewImage(input)),
  shareDetails: onArtifact.query(({ input }) => getArtifactSpace().artifactSharing.details(input)),
  recordAccess: onArtifact.mutation(({ input }) => service().recordAccess(input)),
  remove: onArtifact.mutation(({ input }) => service().remove(input)),
  setFavorite: identityProcedure
    .input(z.object({ ...artifactReferenceSchema.shape, favorite: z.boolean() }))
    .mutation(({ input }) => service().setFavorite(input, input.favorite)),
  cacheFile: identityProcedure
    .input(z.object({ resourceId: z.string(), purpose: z.enum(['preview', 'attachment']) }))
    .mutation(({ ctx: { scope }, input: { resourceId, purpose }, signal }) =>
      repeatAfterPause(
        scope,
        () => cacheArtifactFile(getArtifactSpace().cloud, resourceId, purpose),
        signal,
      ),
    ),

  chooseDownloadFolder: identityProcedure.mutation(() =>
    getArtifactSpace().downloads.chooseFolder(),
  ),
  download: identityProcedure
    .input(z.object({ ...artifactReferenceSchema.shape, name: z.string(), folder: z.string() }))
    .mutation(async ({ ctx: { scope }, input, signal }) => {
      const presign = () => service().presign(input, 'download');
      const { url } = await repeatAfterPause(scope, presign, signal);
      return getArtifactSpace().downloads.save({ url, name: input.name }, input.folder);
    }),

  listUploads: identityProcedure.query(() => getArtifactSpace().uploadJobs.list()),
  uploadFile: identityProcedure
    .input(z.object({ path: z.string() }))
    .mutation(({ input }) => getArtifactSpace().artifactUploads.startFile(input.path)),
  uploadLocal: identityProcedure
    .input(
      z.object({
        ...artifactReferenceSchema.shape,
        shareMode: z.literal('session-share').optional(),
      }),
    )
    .mutation(({ input }) => getArtifactSpace().artifactUploads.startLocal(input, input.shareMode)),
  retryUpload: onJob.mutation(({ input }) => getArtifactSpace().uploadJobs.retry(input.id)),
  cancelUpload: onJob.mutation(({ input }) => getArtifactSpace().uploadJobs.cancel(input.id)),
  dismissUpload: onJob.mutation(({ input }) => getArtifactSpace().uploadJobs.dismiss(input.id)),

  listCreations: identityProcedure.query(() => getArtifactSpace().flickoCreations.list()),
  removeCreations: identityProcedure
    .input(creationIdsSchema)
    .mutation(({ input }) => getArtifactSpace().flickoCreations.remove(input)),
  /** Returns false if the creation has expired. */
  downloadCreation: identityProcedure
    .input(z.object({ id: z.string(), folder: z.string() }))
    .mutation(async ({ input }) => {
      const { flickoCreations, downloads } = getArtifactSpace();
      const source = await flickoCreations.resolveDownload(input.id);
      if (source) await downloads.save(source, input.folder);
      return source !== undefined;
    }),

  track: identityProcedure
    .input(artifactSpaceEventSchema)
    .mutation(({ input }) => trackingService.trackEvent({ ...input, module: 'artifact_space' })),
});
