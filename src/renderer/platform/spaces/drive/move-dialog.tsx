import { Folder } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { driveChildPath, driveFileName, driveParentPath } from '#shared/spaces/drive-paths.ts';
import { spaceFailureText } from '../failure-text.ts';
import type { OpenFolder } from './browser-drive-platform.ts';
import { withFreeDrivePath } from './drive-api.ts';
import { FolderPath } from './folder-path.tsx';
import { type DialogProps, useDriveChange } from './use-drive-change.ts';
import { useDriveEntries } from './use-drive-entries.ts';

interface MoveDialogProps extends DialogProps {
  entry: DriveEntry;
}

/** Lets the user choose the folder into which an entry moves. */
export function MoveDialog({ platform, entry, onClose }: MoveDialogProps) {
  const { drive, context } = platform;
  const name = driveFileName(entry.path);
  const from = driveParentPath(entry.path);
  const [folder, setFolder] = useState<OpenFolder>({ path: from });
  const { entries, path, isPending, loadMore } = useDriveEntries(platform, { folder, query: '' });
  // A folder cannot move into itself.
  const folders = entries.filter(({ type, id }) => type === 'directory' && id !== entry.id);
  useEffect(() => {
    // The folders come first, so the rest of the list is not needed.
    if (entries.at(-1)?.type === 'directory') loadMore();
  });
  const move = useDriveChange({ platform, onClose }, async (target: OpenFolder) =>
    withFreeDrivePath(driveChildPath(await platform.locate(target), name), (free) =>
      drive.move(context, entry, free),
    ),
  );
  return (
    <Dialog
      isOpen
      title={t('spaces.drive.move.title', { name })}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            disabled={path === from}
            isBusy={move.isPending}
            onClick={() => move.mutate(folder)}
          >
            {t('spaces.drive.move.action')}
          </Button>
        </>
      }
    >
      <FolderPath path={path} onOpen={(opened) => setFolder({ path: opened })} />
      <div className="h-64 overflow-y-auto">
        {isPending && <SkeletonLines label={t('design.loading')} />}
        {!isPending && folders.length === 0 && (
          <p className="p-2 text-muted">{t('spaces.drive.noFolders')}</p>
        )}
        {folders.length > 0 && (
          <List isPlain isLabelHidden label={t('spaces.drive.folders')}>
            {folders.map((each) => (
              <ListRow
                key={each.id}
                icon={Folder}
                title={driveFileName(each.path)}
                onOpen={() => setFolder(each)}
              />
            ))}
          </List>
        )}
      </div>
      {move.error && (
        <p role="alert" className="text-danger">
          {spaceFailureText(move.error)}
        </p>
      )}
    </Dialog>
  );
}
