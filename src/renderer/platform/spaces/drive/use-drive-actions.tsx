import { useMutation } from '@tanstack/react-query';
import { type ReactNode, useCallback, useState } from 'react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { driveFileName } from '#shared/spaces/drive-paths.ts';
import { showSpaceFailure } from '../failure-text.ts';
import type { SpaceSource } from '../sources/source-records.ts';
import type { BrowserDrivePlatform, OpenFolder } from './browser-drive-platform.ts';
import { DriveDialog } from './drive-dialogs.tsx';
import type { SpaceUploads } from './space-uploads.ts';

export type DriveDialogTarget =
  | { action: 'rename' | 'move'; entry: DriveEntry }
  | { action: 'new-folder' | 'new-link' | 'add-artifacts'; folder: OpenFolder }
  | { action: 'import'; source: SpaceSource };

interface ImmediateAction {
  action: 'open' | 'open-outside' | 'delete';
  entry: DriveEntry;
}

export type DriveAction = DriveDialogTarget | ImmediateAction;

/** Returns a stable function that carries out an action on the drive, and the dialog that it may need. */
export function useDriveActions(
  platform: BrowserDrivePlatform,
  uploads: SpaceUploads,
): { act: (action: DriveAction) => void; dialog: ReactNode } {
  const [target, setTarget] = useState<DriveDialogTarget>();
  const { mutate: run } = useMutation({
    meta: { showsFailure: true },
    mutationFn: async ({ action, entry }: ImmediateAction) => {
      if (action !== 'delete') {
        await platform.open(entry, { isOutside: action === 'open-outside' });
        return;
      }
      if (!(await confirmDeletion(entry))) return;
      await platform.drive.remove(platform.context, [entry]);
      await platform.reload();
    },
    onError: showSpaceFailure,
  });
  const act = useCallback(
    (action: DriveAction): void => {
      if (isImmediate(action)) run(action);
      else setTarget(action);
    },
    [run],
  );
  const dialog = target && (
    <DriveDialog
      platform={platform}
      uploads={uploads}
      target={target}
      onClose={() => setTarget(undefined)}
    />
  );
  return { act, dialog };
}

function isImmediate(action: DriveAction): action is ImmediateAction {
  return ['open', 'open-outside', 'delete'].includes(action.action);
}

function confirmDeletion({ type, path }: DriveEntry): Promise<boolean> {
  const isFolder = type === 'directory';
  return confirm({
    title: t('spaces.drive.delete.title', { name: driveFileName(path) }),
    text: t(isFolder ? 'spaces.drive.delete.folder' : 'spaces.drive.delete.text'),
    action: t('spaces.drive.delete'),
    isDangerous: true,
  });
}
