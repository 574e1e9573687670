import { useQueryClient } from '@tanstack/react-query';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { DriveCollection, DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { useSpaceChanges } from '../watch/use-collaboration.ts';
import { useSpaceRequest } from '../use-space-request.ts';
import { type BrowserDrivePlatform, useBrowserDrivePlatform } from './browser-drive-platform.ts';
import { useSaveDriveFile } from './use-save-drive-file.ts';

interface DriveOptions {
  scope: SpaceScope;
  spaceId: string;
  collection: DriveCollection;
  preview: (entry: DriveEntry) => void;
}

/** Opens a drive for as long as the component is mounted, and follows what others change in it. */
export function useDrive({
  scope,
  spaceId,
  collection,
  preview,
}: DriveOptions): BrowserDrivePlatform {
  const { activationId } = usePageSession().scope;
  const request = useSpaceRequest();
  const save = useSaveDriveFile();
  const platform = useBrowserDrivePlatform({
    sessionKey: JSON.stringify([activationId, scope, spaceId, collection]),
    queryClient: useQueryClient(),
    host: { configuration: { spaceId, collection }, request, preview, save },
    scope,
    openExternal,
  })!;
  useSpaceChanges(({ spaceId: changed, change }) => {
    if (changed === null || (changed === spaceId && change === 'files')) void platform.reload();
  });
  return platform;
}
