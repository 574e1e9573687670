import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { DriveUploadJob } from '#shared/spaces/transfers.ts';

export type SpaceLocalArtifactUploadApi = ReturnType<typeof createSpaceLocalArtifactUploadApi>;

/** Creates a client of the uploads that the main process runs. They go on when the page closes. */
export function createSpaceLocalArtifactUploadApi({
  drive,
}: Pick<RpcApi['collaborationSpace'], 'drive'>) {
  return {
    start: (context: SpaceDriveContext, resourceId: string) =>
      drive.startLocalArtifactUpload.mutate({ context, resourceId }),
    wait: (context: SpaceDriveContext, id: string) =>
      drive.waitLocalArtifactUpload.query({ context, id }),
    cancel: (context: SpaceDriveContext, id: string) =>
      drive.cancelLocalArtifactUpload.mutate({ context, id }),
    dismiss: (context: SpaceDriveContext, id: string) =>
      drive.dismissLocalArtifactUpload.mutate({ context, id }),
    /** Calls `onData` with each change of the upload, until the returned function is called. */
    watch(context: SpaceDriveContext, id: string, onData: (job: DriveUploadJob) => void): Dispose {
      const subscription = drive.watchLocalArtifactUpload.subscribe({ context, id }, { onData });
      return () => subscription.unsubscribe();
    },
  };
}
