import { useMutation } from '@tanstack/react-query';
import { LibraryBig, SearchX, Star } from 'lucide-react';
import { useCallback, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useToday } from '#renderer/platform/locale/use-today.ts';
import type { ArtifactItem, ListRequestInput } from '#shared/artifact-space/records.ts';
import { type ActionTarget, ArtifactActionDialog } from '../actions/action-dialog.tsx';
import { useArtifactActions } from '../actions/use-artifact-actions.ts';
import { useArtifactList, useReloadLists } from '../page/use-artifact-list.ts';
import { ArtifactRow } from './artifact-row.tsx';

const rowHeight = 60;
/** The next page is requested when the first visible row is this close to the end. */
const rowsAhead = 50;

interface ListProps {
  request: ListRequestInput;
  onOpen: (item: ArtifactItem) => void;
}

export function ArtifactList({ request, onOpen }: ListProps) {
  const list = useArtifactList(request);
  const reload = useReloadLists();
  const [selectedIds, setSelectedIds] = useState<string[]>([]);
  const [target, setTarget] = useState<ActionTarget>();
  /** A cancelled dialog also calls this, once its work is done. Another one may be open by then. */
  const closeDialog = (): void => setTarget((now) => (now === target ? undefined : now));
  const today = useToday();
  const select = useCallback(
    (id: string, isSelected: boolean) =>
      setSelectedIds((ids) => (isSelected ? [...ids, id] : ids.filter((other) => other !== id))),
    [],
  );
  const selected = list.items.filter(({ id }) => selectedIds.includes(id));

  if (list.loading || list.authPending) return <SkeletonLines label={t('design.loading')} />;
  if (list.error) return <ErrorState error={list.error} onRetry={() => void reload()} />;
  return (
    <>
      {list.cloudError && (
        <Notice
          tone="warning"
          action={
            <Button size="small" onClick={() => void reload()}>
              {t('common.retry')}
            </Button>
          }
        >
          {t('artifactSpace.cloudUnavailable')}
        </Notice>
      )}
      {list.items.length === 0 ? (
        <NoArtifacts request={request} />
      ) : (
        <VirtualList
          label={t('artifactSpace.title')}
          items={list.items}
          order={list.items}
          keyOf={({ id }) => id}
          estimateHeight={() => rowHeight}
          className="min-h-0 flex-1"
          onScrolled={({ firstIndex }) =>
            firstIndex + rowsAhead > list.items.length && list.loadMore()
          }
        >
          {(item) => (
            <ArtifactRow
              item={item}
              now={today}
              isSelected={selectedIds.includes(item.id)}
              onSelect={select}
              onOpen={onOpen}
              onAction={setTarget}
            />
          )}
        </VirtualList>
      )}
      {selected.length > 0 && (
        <SelectionBar selected={selected} onAction={setTarget} onClear={() => setSelectedIds([])} />
      )}
      {target && <ArtifactActionDialog target={target} onClose={closeDialog} />}
    </>
  );
}

interface SelectionBarProps {
  selected: ArtifactItem[];
  onAction: (target: ActionTarget) => void;
  onClear: () => void;
}

/** Offers what the user can do with all selected artifacts. */
function SelectionBar({ selected, onAction, onClear }: SelectionBarProps) {
  const actions = useArtifactActions();
  // A document of the user's own can be selected too, but not deleted here.
  const removable = selected.filter(({ capabilities }) => capabilities.can_delete);
  const startTask = useMutation({ mutationFn: () => actions.startChatFromSelection(selected) });
  return (
    <div
      role="group"
      aria-label={t('artifactSpace.selection')}
      className="my-3 flex flex-wrap items-center gap-2 rounded-card bg-raised px-3 py-2 shadow-floating"
    >
      <p className="flex-1 whitespace-nowrap">
        {t('artifactSpace.selected', { count: selected.length })}
      </p>
      <Button kind="quiet" onClick={onClear}>
        {t('artifactSpace.clearSelection')}
      </Button>
      <Button onClick={() => onAction({ action: 'download', items: selected })}>
        {t('artifactSpace.download')}
      </Button>
      {removable.length > 0 && (
        <Button onClick={() => onAction({ action: 'remove', items: removable })}>
          {t('artifactSpace.remove')}
        </Button>
      )}
      <Button kind="primary" isBusy={startTask.isPending} onClick={() => startTask.mutate()}>
        {t('artifactSpace.newTask')}
      </Button>
    </div>
  );
}

function NoArtifacts({ request }: { request: ListRequestInput }) {
  if (request.query || request.categories?.length)
    return <EmptyState icon={SearchX} title={t('artifactSpace.noMatch')} />;
  if (request.tab === 'favorites')
    return (
      <EmptyState
        icon={Star}
        title={t('artifactSpace.noFavorites')}
        text={t('artifactSpace.noFavorites.text')}
      />
    );
  return (
    <EmptyState
      icon={LibraryBig}
      title={t('artifactSpace.empty')}
      text={t('artifactSpace.empty.text')}
    />
  );
}
