import { useCallback } from 'react';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';

/** Returns an action that saves a copy of a drive's file where the user chooses. */
export function useSaveDriveFile(): (context: SpaceDriveContext, id: string) => Promise<void> {
  const { collaborationSpace } = useRpc();
  return useCallback(
    async (context, id) => {
      const saved = await collaborationSpace.drive.saveFile.mutate({ context, id });
      if (saved.state === 'saved') toast(t('fileActions.saved', { path: saved.filePath }));
      else if (saved.state === 'failed') toast.error(t('fileActions.saveFailed'));
    },
    [collaborationSpace],
  );
}
