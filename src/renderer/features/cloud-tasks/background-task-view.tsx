import { useQuery } from '@tanstack/react-query';
import { ChevronDown, CloudOff, FolderOpen, Laptop, MonitorCog, RotateCw } from 'lucide-react';
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { BackgroundModelMenu } from '#renderer/platform/cloud-tasks/background-model-menu.tsx';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { mapCloudConversationError } from '#renderer/platform/cloud-tasks/cloud-errors.ts';
import { placeOfComputer } from '#renderer/platform/cloud-tasks/remote-project.ts';
import { UndeliveredMessages } from '#renderer/platform/cloud-tasks/undelivered-messages.tsx';
import {
  backgroundTaskMenu,
  useCloudSidebarActions,
} from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { useComputerTasks } from '#renderer/platform/cloud-tasks/computer-tasks.ts';
import {
  useCloudCapabilities,
  useCloudTaskList,
} from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { ConversationView } from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { PanelLayout, PanelToggle } from '#renderer/platform/tasks/panel-layout.tsx';
import { RenameField } from '#renderer/platform/tasks/rename-field.tsx';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { OtherComputer } from '#shared/device-sync/directory.ts';
import type { CloudCapabilities, CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { CloudTaskCache } from './cloud-task-cache.ts';
import { TaskFiles } from './task-files.tsx';
import { SeenTask } from './seen-task.ts';
import { useTaskSource } from './use-task-source.ts';

/** Shows a task that runs in the background. */
export default function BackgroundTaskView({ view }: { view: MainView<'background-task'> }) {
  useReturnHomeWithIdentity(view);
  const { value: capabilities, error, refresh } = useCloudCapabilities();
  if (capabilities?.ready) {
    const { runtimeId, generation } = capabilities.scope;
    // Everything that was read in another scope is void.
    const key = JSON.stringify([runtimeId, generation, view.taskId]);
    return <OpenTask key={key} view={view} capabilities={capabilities} />;
  }
  return (
    <>
      <MainHeader />
      {capabilities || error ? (
        <EmptyState icon={CloudOff} title={t('backgroundTasks.signedOut')}>
          <RetryButton onClick={refresh} />
        </EmptyState>
      ) : (
        <Loading />
      )}
    </>
  );
}

/** Opens a new task when the user switches to another identity, which does not have this one. */
function useReturnHomeWithIdentity(view: MainView): void {
  const session = usePageSession();
  useEffect(
    () => () => {
      if (!session.isCurrent()) mainNavigation.leave(view);
    },
    [session, view],
  );
}

interface OpenTaskProps {
  view: MainView<'background-task'>;
  capabilities: CloudCapabilities;
}

function OpenTask({ view, capabilities }: OpenTaskProps) {
  const { taskId, messageId, match } = view;
  const { scope } = capabilities;
  const { item, isListed } = useTaskItem({ taskId, capabilities });
  const { computer } = item ?? {};
  const isElsewhere = computer !== undefined;
  // The component has the task and the scope in its key.
  const [panelChat] = useState({
    id: taskId,
    hasPrivateWorkspace: false,
    isBackground: true,
    cloudScope: scope,
  });
  const [areFilesShown, setAreFilesShown] = useState(false);
  const isOff = computer?.isOnline === false;
  const isAway = isOff || (isElsewhere && !isListed);
  const { cache, snapshot, error } = useTask({ scope, taskId, isAway });
  const source = useTaskSource({
    cache,
    scope,
    taskId,
    isElsewhere,
    isOff,
    onShowFiles: setAreFilesShown,
  });
  const { state = 'ready', errorCode } = snapshot ?? {};
  return (
    <PanelLayout chat={panelChat} subChatId={taskId}>
      <SeenTask scope={scope} item={item} />
      <TaskHeader item={item} place={capabilities.place}>
        {!isElsewhere && (
          <IconButton
            icon={FolderOpen}
            label={t('backgroundTasks.files')}
            onClick={() => setAreFilesShown(true)}
          />
        )}
        <PanelToggle chatId={taskId} isBackground />
      </TaskHeader>
      {!isOff && (state === 'idle' || state === 'loading') && (
        <p role="status" className="px-4 pb-2 text-center text-small text-muted">
          {t('cloudConversation.reconnecting')}
        </p>
      )}
      <div className="mx-auto w-full max-w-[46rem] px-4">
        {computer && isOff && snapshot && (
          <Notice tone="info">{t('taskEnvironment.computerOff.continue', computer)}</Notice>
        )}
        {!isOff && (state === 'disconnected' || state === 'auth-required') && (
          <Notice tone="warning" action={<RetryButton onClick={() => void cache.refresh()} />}>
            {computer && !isListed
              ? t('taskEnvironment.notShared', computer)
              : t(mapCloudConversationError(new Error(errorCode)))}
          </Notice>
        )}
        <UndeliveredMessages scope={scope} taskId={taskId} />
      </div>
      {snapshot ? (
        <ConversationView
          source={source}
          modelMenu={item && !isElsewhere ? <TaskModelMenu scope={scope} item={item} /> : undefined}
          messageId={messageId}
          match={match}
          chat={{ id: taskId, worktreePath: null, hasPrivateWorkspace: false, channel: null }}
          subChat={{ id: taskId, mode: 'agent', modelLevel: null }}
        />
      ) : (
        <UnreadTask
          computer={isOff ? computer : undefined}
          error={error}
          onRetry={() => void cache.refresh()}
        />
      )}
      {areFilesShown && (
        <TaskFiles scope={scope} taskId={taskId} onClose={() => setAreFilesShown(false)} />
      )}
    </PanelLayout>
  );
}

function TaskModelMenu({ scope, item }: { scope: CloudScope; item: CloudTaskItem }) {
  const { chooseModel } = useCloudSidebarActions();
  return (
    <BackgroundModelMenu
      scope={scope}
      modeId={item.modeId}
      onChange={(modeId) => chooseModel(item.ref.id, modeId)}
    />
  );
}

interface UnreadTaskProps {
  /** Given if the task is on a computer that cannot be reached. */
  computer: OtherComputer | undefined;
  error: unknown;
  onRetry: () => void;
}

/** Says why there is no conversation to show yet. */
function UnreadTask({ computer, error, onRetry }: UnreadTaskProps) {
  if (computer) {
    return <EmptyState icon={CloudOff} title={t('taskEnvironment.computerOff.read', computer)} />;
  }
  if (!error) return <Loading />;
  return (
    <EmptyState icon={CloudOff} title={t(mapCloudConversationError(error))}>
      <RetryButton onClick={onRetry} />
    </EmptyState>
  );
}

interface TaskOptions {
  scope: CloudScope;
  taskId: string;
  /** True while nobody can reach the task. */
  isAway: boolean;
}

/** Follows the task, and reads it again when it can be reached again. */
function useTask({ scope, taskId, isAway }: TaskOptions) {
  const { rpc } = usePageSession();
  const cache = useMemo(
    () => new CloudTaskCache({ rpc: rpc.cloudTasks, scope, taskId }),
    // The component has the scope in its key.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
    [rpc, taskId],
  );
  useEffect(() => cache.open(), [cache]);
  const wasAway = useRef(isAway);
  useEffect(() => {
    // The attempts to open the task have ended meanwhile.
    if (wasAway.current && !isAway) void cache.refresh();
    wasAway.current = isAway;
  }, [cache, isAway]);
  const snapshot = useSyncExternalStore(cache.subscribe, cache.getLoaded);
  const error = useSyncExternalStore(cache.subscribe, cache.getError);
  return { cache, snapshot, error };
}

/**
 * Returns the task as the sidebar has it. One that is not listed is read on its own. One that has been archived or deleted
 * elsewhere stays as it was.
 */
function useTaskItem({
  taskId,
  capabilities,
}: Pick<OpenTaskProps, 'capabilities'> & { taskId: string }): {
  item: CloudTaskItem | undefined;
  isListed: boolean;
} {
  const { cloudTasks } = usePageSession().rpc;
  const { scope } = capabilities;
  const list = useCloudTaskList();
  const computerTasks = useComputerTasks().tasks;
  const listed = [...(list?.tasks ?? []), ...computerTasks].find(({ ref }) => ref.id === taskId);
  const [known, setKnown] = useState(listed);
  if (listed && listed !== known) setKnown(listed);
  const { data } = useQuery({
    ...cloudTasks.task.queryOptions({ scope, taskId }),
    enabled: !listed,
  });
  return { item: listed ?? data ?? known, isListed: listed !== undefined };
}

interface TaskHeaderProps {
  item: CloudTaskItem | undefined;
  place: CloudCapabilities['place'];
  children: React.ReactNode;
}

function TaskHeader({ item, place, children }: TaskHeaderProps) {
  const actions = useCloudSidebarActions();
  const [isRenaming, setIsRenaming] = useState(false);
  const task = item && toBackgroundTask(item);
  if (task && isRenaming) {
    const field = (
      <span className="block w-80 max-w-full">
        <RenameField
          autoFocus
          task={task}
          onEnd={(name) => {
            setIsRenaming(false);
            if (name) actions.rename(task, name);
          }}
        />
      </span>
    );
    return <MainHeader title={field}>{children}</MainHeader>;
  }
  const PlaceIcon = item?.computer ? Laptop : MonitorCog;
  const entries = task ? backgroundTaskMenu(task, actions, () => setIsRenaming(true)) : [];
  return (
    <MainHeader
      title={task?.name}
      menu={
        <>
          {task && (
            <Menu entries={entries.map(withoutKeys)}>
              <IconButton icon={ChevronDown} label={t('sidebar.taskMenu')} size="small" />
            </Menu>
          )}
          <span className="flex min-w-0 items-center gap-1.5 px-1 text-small text-muted">
            <PlaceIcon size={14} className="shrink-0" aria-hidden />
            <span className="truncate">
              {item?.computer
                ? placeOfComputer(item.computer)
                : place.kind === 'server'
                  ? t('taskEnvironment.server', { name: place.name })
                  : t('taskEnvironment.background.short')}
            </span>
          </span>
        </>
      }
    >
      {children}
    </MainHeader>
  );
}

/** The keys work only in the sidebar. */
function withoutKeys(entry: MenuEntry): MenuEntry {
  return typeof entry === 'object' ? { ...entry, shortcut: undefined } : entry;
}

function RetryButton({ onClick }: { onClick: () => void }) {
  return (
    <Button icon={RotateCw} onClick={onClick}>
      {t('common.retry')}
    </Button>
  );
}

function Loading() {
  return (
    <>
      <div className="mx-auto w-full max-w-[46rem] flex-1 p-6">
        <SkeletonLines label={t('design.loading')} count={4} />
      </div>
      {/* The message box comes here once the task can be continued. */}
      <div aria-hidden className="mx-auto w-full max-w-[49rem] px-6 pb-4 max-sm:px-4.5">
        <div className="h-24 rounded-card border border-line-strong bg-raised" />
      </div>
    </>
  );
}
