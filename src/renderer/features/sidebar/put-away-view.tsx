import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Archive, RotateCcw, Trash2 } from 'lucide-react';
import { useEffect } from 'react';
import { forgetDrafts } from '#renderer/platform/composer/draft.ts';
import { forgetPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { HiddenChat } from '#shared/chats/chat-records.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';

/** Lists the tasks in the archive or in the trash. */
export default function PutAwayView({ view }: { view: MainView<'archive' | 'trash'> }) {
  const { scope, rpc } = usePageSession();
  const { chats } = rpc;
  const isTrash = view.type === 'trash';
  const list = isTrash ? chats.listDeleted : chats.listArchived;
  const tasks = useQuery(list.queryOptions());
  const { refetch } = tasks;
  // Reload when the sidebar's task count changes, because removed tasks appear here.
  const shownCount = useSidebarContent()?.tasks.size;
  useEffect(() => void refetch({ cancelRefetch: false }), [refetch, shownCount]);
  const change = useChange();
  const emptyTrash = async (): Promise<void> => {
    const deleted = tasks.data ?? [];
    const isAgreed = await confirm({
      title: t('putAway.emptyTrash.title', { count: deleted.length }),
      text: t('putAway.delete.text'),
      action: t('putAway.delete'),
      isDangerous: true,
    });
    if (!isAgreed) return;
    change.mutate(async () => {
      await chats.emptyTrash.mutate();
      for (const { id } of deleted) forgetTask(scope.identityKey, id);
    });
  };
  return (
    <>
      <MainHeader title={t(`putAway.${view.type}`)} />
      {tasks.isPending && (
        <div className="mx-auto w-full max-w-4xl p-6">
          <SkeletonLines label={t('design.loading')} />
        </div>
      )}
      {tasks.isError && <ErrorState error={tasks.error} onRetry={() => void tasks.refetch()} />}
      {tasks.data?.length === 0 && (
        <EmptyState
          icon={isTrash ? Trash2 : Archive}
          title={t(`putAway.${view.type}.none`)}
          text={t(`putAway.${view.type}.none.text`)}
        />
      )}
      {tasks.data && tasks.data.length > 0 && (
        <>
          <div className="mx-auto w-full max-w-4xl px-6 pt-2">
            <PageIntro text={t(`putAway.${view.type}.none.text`)}>
              {isTrash && (
                <Button isBusy={change.isPending} onClick={() => void emptyTrash()}>
                  {t('putAway.emptyTrash')}
                </Button>
              )}
            </PageIntro>
          </div>
          <VirtualList
            label={t(`putAway.${view.type}`)}
            items={tasks.data}
            order={tasks.data}
            keyOf={({ id }) => id}
            estimateHeight={() => 49}
            className="min-h-0 flex-1"
          >
            {(task) => <PutAwayTask task={task} isTrash={isTrash} />}
          </VirtualList>
        </>
      )}
    </>
  );
}

function PutAwayTask({ task, isTrash }: { task: HiddenChat; isTrash: boolean }) {
  const { scope, rpc } = usePageSession();
  const { chats } = rpc;
  const change = useChange();
  const { id, since } = task;
  const name = nameOf(task);
  const selection = { ids: [id] };
  const restore = isTrash ? chats.restoreFromTrash : chats.unarchive;
  const askToDelete = async (): Promise<void> => {
    const isAgreed = await confirm({
      title: t('putAway.delete.title', { name }),
      text: t('putAway.delete.text'),
      action: t('putAway.delete'),
      isDangerous: true,
    });
    if (!isAgreed) return;
    change.mutate(async () => {
      const deletedIds = await chats.deletePermanently.mutate(selection);
      if (deletedIds.includes(id)) forgetTask(scope.identityKey, id);
    });
  };
  const texts = (
    <>
      <span className="block truncate">{name}</span>
      <span className="block text-small text-muted">{formatDay(since)}</span>
    </>
  );
  return (
    <div className="mx-auto w-full max-w-4xl px-6">
      <div className="flex items-center gap-1 border-b border-line py-1.5">
        {isTrash ? (
          <div className="min-w-0 flex-1">{texts}</div>
        ) : (
          <button
            type="button"
            className="min-w-0 flex-1 rounded-control text-left"
            onClick={() => mainNavigation.navigate({ type: 'chat', chatId: id })}
          >
            {texts}
          </button>
        )}
        <Button
          kind="quiet"
          icon={RotateCcw}
          aria-label={t('putAway.restore.name', { name })}
          isBusy={change.isPending}
          onClick={() => change.mutate(() => restore.mutate(selection))}
        >
          {t('putAway.restore')}
        </Button>
        {isTrash && (
          <IconButton
            icon={Trash2}
            label={t('putAway.delete.name', { name })}
            onClick={() => void askToDelete()}
          />
        )}
      </div>
    </div>
  );
}

function useChange() {
  const { chats } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (work: () => Promise<unknown>) => work(),
    onSettled: () =>
      Promise.all([
        queryClient.invalidateQueries(chats.listArchived.queryFilter()),
        queryClient.invalidateQueries(chats.listDeleted.queryFilter()),
      ]),
  });
}

/** Removes what the window has stored for a deleted task. */
function forgetTask(owner: string, chatId: string): void {
  forgetDrafts(owner, chatId);
  forgetPanel(owner, chatId);
}
