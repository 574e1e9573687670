import {
  ArrowRight,
  Download,
  Ellipsis,
  type LucideIcon,
  MessageSquarePlus,
  Share2,
  Star,
  Trash2,
  Upload,
} from 'lucide-react';
import { memo } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuItem } from '#renderer/platform/design/menu.tsx';
import { formatShortDate, formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { getArtifactPagePolicyForArtifact } from '#shared/artifact-space/list-rules.ts';
import { type ArtifactItem, isFileArtifact } from '#shared/artifact-space/records.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ActionTarget } from '../actions/action-dialog.tsx';
import { useArtifactActions } from '../actions/use-artifact-actions.ts';
import { Thumbnail } from './thumbnail.tsx';

interface RowProps {
  item: ArtifactItem;
  now: Date;
  isSelected: boolean;
  onSelect: (id: string, isSelected: boolean) => void;
  onOpen: (item: ArtifactItem) => void;
  onAction: (target: ActionTarget) => void;
}

/** The list renders several times while it opens and on every scroll, so its callbacks must be stable. */
export const ArtifactRow = memo(function ArtifactRow({
  item,
  now,
  isSelected,
  onSelect,
  onOpen,
  onAction,
}: RowProps) {
  const actions = useArtifactActions();
  const { name, origin, favorite } = item;
  const isLocal = item.resourceType === 'local_file';
  const { canSelect } = getArtifactPagePolicyForArtifact(item);
  const remotePlace = isFileArtifact(item) ? 'artifactSpace.inCloud' : 'artifactSpace.online';
  const place = t(isLocal ? 'artifactSpace.onComputer' : remotePlace);
  return (
    <div className="flex h-15 items-center gap-3 rounded-control px-2 hover:bg-hover">
      <input
        type="checkbox"
        aria-label={t('artifactSpace.select', { name })}
        className="size-4 shrink-0 accent-accent"
        checked={isSelected}
        disabled={!canSelect}
        onChange={({ target }) => onSelect(item.id, target.checked)}
      />
      <button
        type="button"
        className="flex min-w-0 flex-1 items-center gap-3 rounded-control text-left"
        onClick={() => onOpen(item)}
      >
        <Thumbnail key={item.contentRevision} item={item} />
        <span className="min-w-0">
          <span className="block truncate font-medium">{escapeHidden(name)}</span>
          <span className="block truncate text-small text-muted">
            {[place, origin?.title].filter(Boolean).join(' · ')}
          </span>
        </span>
      </button>
      <span className="w-16 text-right text-small text-muted @max-lg:hidden">
        {isFileArtifact(item) && formatSize(item.size)}
      </span>
      <time
        dateTime={item.updatedAt}
        className="w-20 text-right text-small text-muted @max-lg:hidden"
      >
        {formatShortDate(new Date(item.updatedAt), now)}
      </time>
      <IconButton
        icon={Star}
        label={t(favorite ? 'artifactSpace.unfavorite' : 'artifactSpace.favorite')}
        className={favorite ? '[&_svg]:fill-current [&_svg]:text-accent' : undefined}
        disabled={!canSelect}
        onClick={() => void actions.toggleFavorite(item)}
      />
      <ArtifactMenu item={item} onAction={onAction} />
    </div>
  );
});

type ArtifactMenuProps = Pick<RowProps, 'item' | 'onAction'>;

function ArtifactMenu({ item, onAction }: ArtifactMenuProps) {
  const actions = useArtifactActions();
  const { name, origin, capabilities } = item;
  const isLocal = item.resourceType === 'local_file';
  const entry = (
    isOffered: boolean,
    icon: LucideIcon,
    label: LabelKey,
    act: () => unknown,
  ): MenuItem[] =>
    isOffered
      ? [
          {
            icon,
            label: t(label),
            onSelect: () => void act(),
            isDangerous: label === 'artifactSpace.remove',
          },
        ]
      : [];
  const ask = (action: ActionTarget['action']) => () => onAction({ action, items: [item] });
  const entries = [
    ...entry(capabilities.can_attach_to_chat, MessageSquarePlus, 'artifactSpace.newTask', () =>
      actions.startChatFromSelection([item]),
    ),
    ...entry(origin !== undefined, ArrowRight, 'artifactSpace.openSource', () =>
      actions.openArtifactSource(item),
    ),
    ...entry(isLocal, Upload, 'artifactSpace.uploadCopy', () => actions.upload(item)),
    ...entry(capabilities.can_download, Download, 'artifactSpace.download', ask('download')),
    ...entry(!isLocal, Share2, 'artifactSpace.share', ask('share')),
    ...entry(capabilities.can_delete, Trash2, 'artifactSpace.remove', ask('remove')),
  ];
  return (
    <Menu entries={entries} align="end">
      <IconButton icon={Ellipsis} label={t('artifactSpace.actions', { name })} />
    </Menu>
  );
}
