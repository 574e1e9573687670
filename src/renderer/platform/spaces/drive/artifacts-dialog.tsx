import { useMutation, useQuery } from '@tanstack/react-query';
import { FileX } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { FileIcon } from '#renderer/platform/design/file-icon.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';
import { showSpaceFailure } from '../failure-text.ts';
import type { SpaceUploads } from './space-uploads.ts';

interface ArtifactsDialogProps {
  uploads: SpaceUploads;
  onClose: () => void;
}

/** Adds files that the user's tasks have made on this computer. */
export function ArtifactsDialog({ uploads, onClose }: ArtifactsDialogProps) {
  const { artifactSpace } = useRpc();
  const [search, setSearch] = useState('');
  const [chosen, setChosen] = useState<readonly string[]>([]);
  const query = useDeferredValue(search.trim().slice(0, 200));
  const { data, isPending } = useQuery(
    artifactSpace.listLocal.queryOptions({ request: { query, filesOnly: true } }),
  );
  const items = data?.items.filter(({ localStatus }) => localStatus !== 'missing') ?? [];
  const add = useMutation({
    mutationFn: async () => {
      for (const id of chosen) {
        await uploads.addLocalArtifact(id).catch(showSpaceFailure);
      }
    },
    onSuccess: onClose,
  });
  return (
    <Dialog
      isOpen
      title={t('spaces.drive.fromTasks')}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>{t('common.cancel')}</Button>
          <Button
            kind="primary"
            disabled={chosen.length === 0}
            isBusy={add.isPending}
            onClick={() => add.mutate()}
          >
            {t('spaces.drive.fromTasks.action')}
          </Button>
        </>
      }
    >
      <SearchField
        label={t('spaces.drive.search')}
        value={search}
        onChange={setSearch}
        isFullWidth
      />
      <div className="mt-2 flex h-72 flex-col overflow-y-auto">
        {isPending && <SkeletonLines label={t('design.loading')} />}
        {!isPending && items.length === 0 && (
          <EmptyState
            icon={FileX}
            title={t(query ? 'spaces.drive.noMatch' : 'spaces.drive.fromTasks.none')}
          />
        )}
        {items.map(({ resourceId, name, origin }) => (
          <label key={resourceId} className="flex min-h-10 items-center gap-3 px-1">
            <input
              type="checkbox"
              className="size-4 shrink-0 accent-accent"
              checked={chosen.includes(resourceId)}
              onChange={({ target }) =>
                setChosen((ids) =>
                  target.checked ? [...ids, resourceId] : ids.filter((id) => id !== resourceId),
                )
              }
            />
            <FileIcon name={name} />
            <span className="min-w-0 flex-1 truncate">{escapeHidden(name)}</span>
            <span className="max-w-40 truncate text-small text-muted">{origin?.title}</span>
          </label>
        ))}
      </div>
    </Dialog>
  );
}
