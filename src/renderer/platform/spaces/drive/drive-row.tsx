import {
  Download,
  Ellipsis,
  ExternalLink,
  Folder,
  FolderInput,
  Globe,
  type LucideIcon,
  Pencil,
  Trash2,
} from 'lucide-react';
import { createElement, memo } from 'react';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { formatShortDate, formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import { driveFileName, driveParentPath } from '#shared/spaces/drive-paths.ts';
import type { DriveAction } from './use-drive-actions.tsx';

export const driveRowHeight = 44;

interface RowProps {
  entry: DriveEntry;
  now: Date;
  /** Names the folder, where the list shows more than one. */
  showsFolder: boolean;
  /** How far the space has learned a document of a source. */
  learningState: string | null | undefined;
  onOpen: (entry: DriveEntry) => void;
  onAction: (action: DriveAction) => void;
}

/** The list renders on every scroll, so its callbacks must be stable. */
export const DriveRow = memo(function DriveRow(props: RowProps) {
  const { entry, now, showsFolder, learningState, onOpen, onAction } = props;
  const { type, path, size_bytes: size, updated_at: updatedAt, created_by: author } = entry;
  const name = driveFileName(path);
  const place = showsFolder ? driveParentPath(path) : author.name;
  const isLearning = learningState !== undefined && learningState !== 'ready';
  return (
    <div className="flex h-11 items-center gap-2 rounded-control px-2 hover:bg-hover">
      <button
        type="button"
        className="flex min-w-0 flex-1 items-center gap-3 rounded-control text-left"
        onClick={() => onOpen(entry)}
      >
        {createElement(iconOf(entry), {
          size: 20,
          className: 'shrink-0 text-muted',
          'aria-hidden': true,
        })}
        <span title={name} className="min-w-0 flex-1 truncate">
          {name}
        </span>
      </button>
      {isLearning && (
        <span className="text-small text-muted">
          {t(learningState === 'stopped' ? 'spaces.sources.notLearned' : 'spaces.sources.learning')}
        </span>
      )}
      <span className="w-28 truncate text-right text-small text-muted @max-xl:hidden">{place}</span>
      <span className="w-16 text-right text-small text-muted @max-md:hidden">
        {type === 'file' && formatSize(size)}
      </span>
      <time dateTime={updatedAt} className="w-16 text-right text-small text-muted @max-md:hidden">
        {formatShortDate(new Date(updatedAt), now)}
      </time>
      <Menu align="end" entries={listActions(entry, onAction)}>
        <IconButton icon={Ellipsis} label={t('spaces.drive.actions', { name })} />
      </Menu>
    </div>
  );
});

function iconOf({ type, path }: DriveEntry): LucideIcon {
  if (type === 'directory') return Folder;
  return type === 'link' ? Globe : iconOfFile(path);
}

function listActions(entry: DriveEntry, onAction: (action: DriveAction) => void): MenuItem[] {
  const { type, collection } = entry;
  const item = (
    label: LabelKey,
    icon: LucideIcon,
    action: 'open-outside' | 'rename' | 'move' | 'delete',
  ): MenuItem => ({ label: t(label), icon, onSelect: () => onAction({ action, entry }) });
  const outside =
    type === 'link'
      ? item('spaces.drive.openLink', ExternalLink, 'open-outside')
      : item('spaces.drive.download', Download, 'open-outside');
  return [
    ...(type === 'directory' ? [] : [outside]),
    // Only the members' own collection can be put in order.
    ...(collection === 'materials'
      ? [
          item('spaces.drive.rename', Pencil, 'rename'),
          item('spaces.drive.move', FolderInput, 'move'),
        ]
      : []),
    { ...item('spaces.drive.delete', Trash2, 'delete'), isDangerous: true },
  ];
}
