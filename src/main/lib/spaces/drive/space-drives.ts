import { t } from '#main/lib/desktop/language.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { getRemoteFileCache } from '#main/lib/files/remote-cache/remote-file-cache.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { findUserFolder } from '#platform/system/user-folder.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { getSpaceApi } from '../api/space-api.ts';
import { SpaceAttachmentService } from './attachments.ts';
import { DriveFiles } from './drive-files.ts';
import { DrivePreviews } from './drive-previews.ts';
import { DriveUploads } from './drive-uploads.ts';
import { SpaceDrive } from './space-drive.ts';

const drives = new LazyService(createSpaceDrives);

/** Returns the services for the files of spaces. */
export const getSpaceDrives = drives.get;
export const followSpaceDrives = drives.follow;

function createSpaceDrives() {
  const api = getSpaceApi();
  const log = createCategoryLogger('SpaceDrive');
  const fetch: NetworkFetch = (input, init) => getNetworkRuntime().getFetch()(input, init);
  const drive = new SpaceDrive({ api, log });
  const assertDriveContext = ({ scope }: SpaceDriveContext): void => api.assertSpaceScope(scope);
  const deps = { drive, assertDriveContext, fetch, log };
  return {
    drive,
    spaceDriveUploads: new DriveUploads(deps),
    spaceAttachmentService: new SpaceAttachmentService(deps),
    files: new DriveFiles({
      ...deps,
      cache: getRemoteFileCache,
      async chooseTarget(name) {
        const options = { name, title: t('desktop.saveAs'), start: findUserFolder('DOCUMENTS') };
        return (await getShell().dialogs.save(null, options)) ?? null;
      },
    }),
    previews: new DrivePreviews(deps),
  };
}
