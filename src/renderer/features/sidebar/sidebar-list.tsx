import { useAtom } from 'jotai';
import { useMemo, useRef, useState, useSyncExternalStore, type MouseEvent } from 'react';
import * as z from 'zod/mini';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { useCloudSidebarActions } from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { useComputerTasks } from '#renderer/platform/cloud-tasks/computer-tasks.ts';
import { useCloudTaskList } from '#renderer/platform/cloud-tasks/use-cloud-tasks.ts';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { MenuAt } from '#renderer/platform/design/menu.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { useImChannelSidebarGroups } from '#renderer/platform/im-channels/use-im-chats.ts';
import { usePendingPairings } from '#renderer/platform/im-channels/use-pending-pairings.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useToday } from '#renderer/platform/locale/use-today.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { fromSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { type MainView, taskOf, useMainView } from '#renderer/platform/workbench/navigation.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { useHiddenSidebarIds } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import { RenameField } from '#renderer/platform/tasks/rename-field.tsx';
import { findClicked, rowAt } from './row-at.ts';
import { menuOf } from './row-menu.ts';
import type { RowRequest } from './row-parts.tsx';
import { RowView } from './row-view.tsx';
import {
  type BackgroundRow,
  buildSidebarRows,
  type ConversationRow,
  type SidebarRow,
  type SidebarView,
  type TaskRow,
} from './sidebar-rows.ts';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import { useListFocus } from './use-list-focus.ts';
import { useListKeys } from './use-list-keys.ts';
import { useRowDrag } from './use-row-drag.ts';
import { useAppTasks } from '#renderer/platform/tasks/use-app-tasks.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { useSidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';

const closedKeysAtom = storedAtom('sidebar-closed', z.array(z.string()), []);

export function SidebarList() {
  const store = useSidebarStore();
  const content = useSyncExternalStore(store.subscribe, store.getContent);
  const error = useSyncExternalStore(store.subscribe, store.getError);
  // They are asked for together with the other tasks, whose rows they would move later.
  const appTasks = useAppTasks();
  if (error) return <ErrorState error={error} onRetry={() => store.retry()} />;
  if (content) return <KnownList content={content} appTasks={appTasks} />;
  return (
    <div className="p-2">
      <SkeletonLines label={t('design.loading')} count={6} />
    </div>
  );
}

/** Renders the list and handles its rows' events by delegation, which keeps thousands of rows cheap. */
function KnownList({
  content,
  appTasks,
}: { content: SidebarContent } & Pick<SidebarView, 'appTasks'>) {
  const today = useToday();
  const [closedKeys, setClosedKeys] = useAtom(closedKeysAtom);
  const [unfoldedIds, setUnfoldedIds] = useState<readonly string[]>([]);
  const hasChannels = !useHiddenSidebarIds().includes('imChannel');
  const imChats = useImChannelSidebarGroups(hasChannels);
  const requestCount = usePendingPairings(hasChannels)?.length;
  const cloudTasks = useCloudTaskList()?.tasks;
  const computerTasks = useComputerTasks();
  const rows = useMemo(() => {
    const { tasks, projects: remoteProjects } = computerTasks;
    const backgroundTasks = [...(cloudTasks ?? []), ...tasks].map(toBackgroundTask);
    const now = today;
    const lists = { imChats, requestCount, appTasks, backgroundTasks, remoteProjects };
    return buildSidebarRows(content, { closedKeys, unfoldedIds, now, ...lists });
  }, [
    content,
    closedKeys,
    unfoldedIds,
    today,
    imChats,
    requestCount,
    appTasks,
    cloudTasks,
    computerTasks,
  ]);
  const activeKey = findActiveKey(rows, useMainView(mainNavigation));
  const actions = useSidebarActions();
  const backgroundActions = useCloudSidebarActions();
  const [menu, setMenu] = useState<{ row: SidebarRow; place: { x: number; y: number } }>();
  const [renamedKey, setRenamedKey] = useState<string>();
  const focus = useListFocus(rows, activeKey);

  const track = usePageTracking();
  const toggle = ({ key }: SidebarRow): void => {
    const others = closedKeys.filter((closed) => closed !== key);
    const schedule = fromSidebarCronGroupTaskId(key);
    if (schedule) {
      const isOpening = others.length < closedKeys.length;
      const event_type = CRON_EVENTS.GROUP_TOGGLE;
      track({ event_type, task_id: schedule.cronTaskId, enabled: isOpening });
    }
    setClosedKeys(others.length < closedKeys.length ? others : [...others, key]);
  };
  const open = (row: SidebarRow): void => {
    if (row.type === 'task' || row.type === 'conversation') {
      const schedule = row.task.group && fromSidebarCronGroupTaskId(row.task.group.id);
      if (schedule)
        track({ event_type: CRON_EVENTS.GROUP_ITEM_CLICK, task_id: schedule.cronTaskId });
      mainNavigation.navigate({ type: 'chat', chatId: row.task.id });
    } else if (row.type === 'background') {
      mainNavigation.navigate({ type: 'background-task', taskId: row.task.item.ref.id });
    } else if (row.type === 'requests') openChannels();
    else if (row.type === 'rest') setUnfoldedIds([...unfoldedIds, row.ownerId]);
    // The next click folds the conversations.
    else if (row.type === 'app' && row.hasPage && !isShown(row.appId))
      mainNavigation.navigate({ type: 'nkapp', appId: row.appId });
    else toggle(row);
  };
  const add = (row: SidebarRow): void => {
    if (row.key === 'section:channels') openChannels();
    else if (row.type === 'app') actions.startAgentTask(row.appId);
    else if (row.type !== 'project') void commandRegistry.execute(RENDERER_COMMANDS.PROJECT_EDIT);
    else mainNavigation.navigate({ type: 'new-chat', localProjectId: row.project.id });
  };
  const edit = (row: SidebarRow): void => {
    if (isRenamable(row)) setRenamedKey(row.key);
    if (row.type === 'project')
      void commandRegistry.execute(RENDERER_COMMANDS.PROJECT_EDIT, row.project);
  };

  const rename = (row: RenamableRow, name: string): void => {
    if (row.type === 'background') backgroundActions.rename(row.task, name);
    else if (row.type === 'remote-project') backgroundActions.renameProject(row.project, name);
    else actions.rename(row.task, name);
  };

  const { layout } = content;
  const allActions = { actions, backgroundActions };
  const keys = useListKeys({ rows, layout, ...allActions, focus, toggle, edit });
  const drag = useRowDrag({ rows, layout, onDrop: actions.drop });
  const press = useRef<globalThis.MouseEvent>(undefined);
  const handleClick = ({ nativeEvent }: MouseEvent): void => {
    const target = findClicked(nativeEvent, press.current);
    const element = (target as Element).closest<HTMLElement>('[data-request]');
    const row = rowAt(rows, target)?.row;
    if (!element || !row) return;
    const request = element.dataset.request as RowRequest;
    if (request === 'open') open(row);
    if (request === 'add') add(row);
    if (request === 'trash') mainNavigation.navigate({ type: 'trash' });
    if (request === 'menu') {
      const { left, bottom } = element.getBoundingClientRect();
      setMenu({ row, place: { x: left, y: bottom + 4 } });
    }
  };
  const handleContextMenu = (event: MouseEvent): void => {
    const row = rowAt(rows, event.target)?.row;
    if (!row || !menuOf(row, { rows, content, ...allActions, edit })) return;
    event.preventDefault();
    setMenu({ row, place: { x: event.clientX, y: event.clientY } });
  };
  return (
    <>
      <div
        className="flex min-h-0 flex-1 flex-col"
        onMouseDown={({ nativeEvent }) => (press.current = nativeEvent)}
        onClick={handleClick}
        onContextMenu={handleContextMenu}
        {...keys}
        {...drag.handlers}
      >
        <VirtualList
          ref={focus.list}
          label={t('sidebar.tasks')}
          items={rows}
          order={rows}
          keyOf={({ key }) => key}
          estimateHeight={heightOf}
          keptIndex={rows.findIndex(({ key }) => key === focus.tabStopKey)}
          className="-mx-2 -mt-2 min-h-0 flex-1 px-2 pb-4"
        >
          {(row) =>
            isRenamable(row) && row.key === renamedKey ? (
              // The list manages the focus of its rows.
              <div
                data-key={row.key}
                className={classNames(
                  'flex h-8 items-center px-0.5',
                  (row.type === 'conversation'
                    ? !row.isPinned
                    : 'isNested' in row && row.isNested) && 'pl-6',
                )}
              >
                <RenameField
                  task={row.type === 'remote-project' ? row.project : row.task}
                  onEnd={(name, byKey) => {
                    setRenamedKey(undefined);
                    if (name) rename(row, name);
                    if (byKey) focus.moveTo(row.key);
                  }}
                />
              </div>
            ) : (
              <RowView
                row={row}
                today={today}
                isActive={row.key === activeKey}
                isTabStop={row.key === focus.tabStopKey}
                isMenuOpen={row.key === menu?.row.key}
                dropMark={row.key === drag.target?.key ? drag.target.mark : undefined}
              />
            )
          }
        </VirtualList>
      </div>
      {menu && (
        <MenuAt
          place={menu.place}
          entries={menuOf(menu.row, { rows, content, ...allActions, edit }) ?? []}
          onClose={() => {
            setMenu(undefined);
            focus.moveTo(menu.row.key);
          }}
        />
      )}
    </>
  );
}

type RenamableRow =
  | TaskRow
  | BackgroundRow
  | ConversationRow
  | Extract<SidebarRow, { type: 'remote-project' }>;

function isRenamable(row: SidebarRow): row is RenamableRow {
  return ['task', 'background', 'conversation', 'remote-project'].includes(row.type);
}

/** Returns the key of the row whose task is shown. */
function findActiveKey(rows: readonly SidebarRow[], view: MainView): string | undefined {
  if (view.type !== 'background-task') return taskOf(view);
  const isShown = (row: SidebarRow): boolean =>
    row.type === 'background' && row.task.item.ref.id === view.taskId;
  return rows.find(isShown)?.key;
}

/** Returns whether the main area shows the application's page. */
function isShown(appId: string): boolean {
  const view = mainNavigation.getCurrent();
  return view.type === 'nkapp' && view.appId === appId;
}

const openChannels = (): void =>
  void mainNavigation.navigate({ type: 'settings', page: 'im-channels' });

function heightOf({ type }: SidebarRow): number {
  if (type === 'section') return 44;
  return type === 'day' ? 28 : 32;
}
