import { assertIdentityFileAccess } from '#main/lib/data/workspaces/identity-file-access.ts';
import { getLocalFileAccess } from '#main/lib/files/access/local-file-access.ts';
import { isDiscoveredArtifact } from '#shared/artifact-space/local-ids.ts';
import type { ArtifactReference } from '#shared/artifact-space/records.ts';
import type { UploadJob } from '#shared/artifact-space/uploads.ts';
import { ArtifactApiError } from '../artifact-api-error.ts';
import type { LocalArtifacts } from '../local/local-artifacts.ts';
import type { ArtifactLocalFiles } from '../local/local-files.ts';
import type { ArtifactSpaceUploadService } from './upload-jobs.ts';
import { fileUploadSource, localArtifactUploadSource, type ShareMode } from './upload-sources.ts';

interface Deps {
  jobs: ArtifactSpaceUploadService;
  local: Pick<LocalArtifacts, 'resolve'>;
  artifactLocalFiles: Pick<ArtifactLocalFiles, 'detail'>;
}

/** Starts uploads of what pages name. */
export class ArtifactUploads {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async startLocal(
    { resourceType, resourceId }: ArtifactReference,
    shareMode?: ShareMode,
  ): Promise<UploadJob> {
    const { jobs, local, artifactLocalFiles } = this.#deps;
    if (resourceType !== 'local_file') throw new ArtifactApiError(400, 'LOCAL_ARTIFACT_REQUIRED');
    if (isDiscoveredArtifact(resourceId)) {
      return jobs.start((context) =>
        localArtifactUploadSource(resourceId, () => context.run(() => local.resolve(resourceId))),
      );
    }
    return this.#startPath(async () => {
      const { localStatus, localPath } = await artifactLocalFiles.detail(resourceId);
      if (localStatus !== 'available' || !localPath)
        throw new ArtifactApiError(404, 'LOCAL_ARTIFACT_UNAVAILABLE');
      return localPath;
    }, shareMode);
  }

  /** Uploads a file that the user has picked or dropped. Credentials and other identities' files are refused. */
  startFile(file: string): Promise<UploadJob> {
    return this.#startPath(() => getLocalFileAccess().authorize(file));
  }

  #startPath(authorize: () => Promise<string>, shareMode?: ShareMode): Promise<UploadJob> {
    return this.#deps.jobs.start(async (context) => {
      const assertAccess = (target: string): void =>
        context.run(() => assertIdentityFileAccess(target, 'local-artifact'));
      return fileUploadSource(await authorize(), context, assertAccess, shareMode);
    });
  }
}
