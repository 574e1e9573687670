import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getFileService } from '#main/lib/files/access/file-service.ts';
import { isSecretFile } from '#main/lib/files/access/secret-files.ts';
import { getRemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { createTrash } from '#main/lib/host-tools/safe-delete/trash.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { isFlickoWorkspaceEnabled } from '#main/lib/remote-config/gates/flicko-workspace.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { ConversationFile } from '#shared/files/file-records.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { ArtifactSpaceService } from './artifact-space-service.ts';
import { ArtifactClient } from './cloud/artifact-client.ts';
import { type ArtifactScope, captureArtifactScope } from './cloud/artifact-scope.ts';
import type { CloudFileDeps } from './cloud/cloud-files.ts';
import { FlickoCreations } from './cloud/creations.ts';
import { ArtifactDownloads } from './cloud/downloads.ts';
import { ArtifactPresetService } from './cloud/presets.ts';
import { ArtifactSharing } from './cloud/sharing.ts';
import {
  captureLocalArtifactHostContext,
  captureLocalArtifactOperation,
  isCurrent,
} from './local/contexts.ts';
import { ArtifactDeliveryRepository } from './local/delivery-repository.ts';
import { LocalArtifactIndexRepository } from './local/index-repository.ts';
import { LocalArtifactIndexService } from './local/index-service.ts';
import { LocalArtifacts } from './local/local-artifacts.ts';
import { ArtifactLocalFiles } from './local/local-files.ts';
import { ArtifactUploads } from './uploads/artifact-uploads.ts';
import { ArtifactSpaceUploadService } from './uploads/upload-jobs.ts';

/** A chunk takes longer than other requests on a slow connection. */
const uploadTimeoutMs = 5 * 60_000;

const space = new LazyService(createArtifactSpace);

/** Returns the services of the artifact space. */
export const getArtifactSpace = space.get;
export const followArtifactSpace = space.follow;

function createArtifactSpace() {
  const changes = new Emitter<{ reason: 'local' | 'cloud' | 'uploads' }>();
  const repository = new LocalArtifactIndexRepository(getDatabase);
  const deliveries = new ArtifactDeliveryRepository();
  const index = new LocalArtifactIndexService({ repository, deliveries, isSecret: isSecretFile });
  const access = {
    capture: captureLocalArtifactHostContext,
    deliveries,
    authorize: (file: ConversationFile) => getFileService().authorize(file),
  };
  const local = new LocalArtifacts({ ...access, index, repository, moveToTrash: createTrash() });
  const artifactLocalFiles = new ArtifactLocalFiles({ ...access, isSecret: isSecretFile });
  const cloud: CloudFileDeps = {
    capture: () => captureArtifactScope(),
    client: (scope, options) => new ArtifactClient(scope, options),
    cacheRemoteFile: (request) => getRemoteFileCache().cacheRemoteFile(request),
  };
  const artifactSpaceService = new ArtifactSpaceService({ ...cloud, local, artifactLocalFiles });
  const uploadJobs = new ArtifactSpaceUploadService({
    capture: () => ({
      operation: captureLocalArtifactOperation(),
      context: captureLocalArtifactHostContext(),
    }),
    watch: watchOperation,
    changed: () => changes.emit({ reason: 'cloud' }),
    client: (scope) => new ArtifactClient(scope, { timeoutMs: uploadTimeoutMs }),
  });
  index.onChanged(() => changes.emit({ reason: 'local' }));
  uploadJobs.onJobsChanged(() => changes.emit({ reason: 'uploads' }));
  return {
    onChanged: changes.on,
    index,
    local,
    cloud,
    artifactSpaceService,
    uploadJobs,
    artifactUploads: new ArtifactUploads({ jobs: uploadJobs, local, artifactLocalFiles }),
    presets: new ArtifactPresetService(cloud),
    artifactSharing: new ArtifactSharing({
      ...cloud,
      detail: (reference) => artifactSpaceService.detail(reference),
      artifactSharePublicVisibility: () => !getServiceEndpoints().isPremiumEdition(),
    }),
    flickoCreations: new FlickoCreations({
      capture: () => captureArtifactScope(),
      isEnabled: () => AppProfile.policy.flicko.isEntryEnabled() && isFlickoWorkspaceEnabled(),
    }),
    downloads: new ArtifactDownloads({
      chooseFolder: async () => (await getShell().dialogs.open(null, { kind: 'folder' }))[0],
      fetch: (url) => getNetworkRuntime().getFetch()(url),
    }),
  };
}

function watchOperation(operation: ArtifactScope, onEnd: () => void) {
  return getAuthManagerV2().onAuthContextChanged(() => {
    if (!isCurrent(operation)) onEnd();
  });
}
