import { captureFileAccess } from '#main/lib/files/access/file-access-scope.ts';
import { getArtifactSpace } from '#main/lib/artifact-space/artifact-space.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { DriveUploadJob } from '#shared/spaces/transfers.ts';
import type { DriveUploads } from './drive-uploads.ts';

interface Deps {
  uploads: DriveUploads;
  /** Returns the file of a local artifact, or undefined if it is gone. */
  resolve?: (resourceId: string) => Promise<string | undefined>;
}

/** Starts to upload a file of the user's library to the root of a collection. */
export async function startSpaceLocalArtifactUpload(
  context: SpaceDriveContext,
  resourceId: string,
  { uploads, resolve = resolveLocalArtifact }: Deps,
): Promise<DriveUploadJob> {
  const access = captureFileAccess();
  const file = await resolve(resourceId);
  if (!file) throw new Error('Local artifact unavailable');
  const assertSource = (): void => access?.assertPath(file, 'local-artifact');
  assertSource();
  const job = await uploads.start(context, '/', file, assertSource);
  try {
    assertSource();
  } catch (error) {
    await uploads.cancel(context, job.id).then(
      () => uploads.dismiss(context, job.id),
      () => {},
    );
    throw error;
  }
  return job;
}

async function resolveLocalArtifact(resourceId: string): Promise<string | undefined> {
  const { artifactSpaceService } = getArtifactSpace();
  const reference = { resourceType: 'local_file', resourceId } as const;
  const { localStatus, localPath } = await artifactSpaceService.detail(reference);
  return localStatus === 'available' ? localPath : undefined;
}
