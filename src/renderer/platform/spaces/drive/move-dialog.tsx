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
  const [directory, setDirectory] = useState(from);
  const { entries, isPending, loadMore } = useDriveEntries(platform, { directory, query: '' });
  // A folder cannot move into itself.
  const folders = entries.filter(({ type, id }) => type === 'directory' && id !== entry.id);
  useEffect(() => {
    // The folders come first, so the rest of the list is not needed.
    if (entries.at(-1)?.type === 'directory') loadMore();
  });
  const move = useDriveChange({ platform, onClose }, (target: string) =>
    withFreeDrivePath(driveChildPath(target, name), (path) => drive.move(context, entry, path)),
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
            disabled={directory === from}
            isBusy={move.isPending}
            onClick={() => move.mutate(directory)}
          >
            {t('spaces.drive.move.action')}
          </Button>
        </>
      }
    >
      <FolderPath path={directory} onOpen={setDirectory} />
      <div className="h-64 overflow-y-auto">
        {isPending && <SkeletonLines label={t('design.loading')} />}
        {!isPending && folders.length === 0 && (
          <p className="p-2 text-muted">{t('spaces.drive.noFolders')}</p>
        )}
        {folders.length > 0 && (
          <List isPlain isLabelHidden label={t('spaces.drive.folders')}>
            {folders.map(({ id, path }) => (
              <ListRow
                key={id}
                icon={Folder}
                title={driveFileName(path)}
                onOpen={() => setDirectory(path)}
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
