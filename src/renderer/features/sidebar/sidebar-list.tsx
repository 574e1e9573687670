import { useRef, useSyncExternalStore, type MouseEvent } from 'react';
import { useCloudSidebarActions } from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { VirtualList } from '#renderer/platform/design/virtual-list.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { type MainView, taskOf, useMainView } from '#renderer/platform/workbench/navigation.ts';
import { findClicked, rowAt } from './row-at.ts';
import type { RowRequest } from './row-parts.tsx';
import { RowView } from './row-view.tsx';
import type { SidebarRow, SidebarView } from './sidebar-rows.ts';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import { useListFocus } from './use-list-focus.ts';
import { useListKeys } from './use-list-keys.ts';
import { useRenaming } from './use-renaming.tsx';
import { useRowDrag } from './use-row-drag.ts';
import { useRowMenu } from './use-row-menu.tsx';
import { useRowTargets } from './use-row-targets.ts';
import { useSidebarRows } from './use-sidebar-rows.ts';
import { useAppTasks } from '#renderer/platform/tasks/use-app-tasks.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { useSidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';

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
  const { rows, today, toggle, unfold } = useSidebarRows(content, appTasks);
  const activeKey = findActiveKey(rows, useMainView(mainNavigation));
  const actions = useSidebarActions();
  const backgroundActions = useCloudSidebarActions();
  const focus = useListFocus(rows, activeKey);
  const { open, add } = useRowTargets({ toggle, unfold, startAgentTask: actions.startAgentTask });

  const { layout } = content;
  const allActions = { actions, backgroundActions };
  const { edit, fieldFor } = useRenaming(allActions, focus);
  const menu = useRowMenu({ rows, content, ...allActions, edit }, focus);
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
      menu.show(row, { x: left, y: bottom + 4 });
    }
  };
  const handleContextMenu = (event: MouseEvent): void => {
    const row = rowAt(rows, event.target)?.row;
    if (row && menu.show(row, { x: event.clientX, y: event.clientY })) event.preventDefault();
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
            fieldFor(row) ?? (
              <RowView
                row={row}
                today={today}
                isActive={row.key === activeKey}
                isTabStop={row.key === focus.tabStopKey}
                isMenuOpen={row.key === menu.ownerKey}
                dropMark={row.key === drag.target?.key ? drag.target.mark : undefined}
              />
            )
          }
        </VirtualList>
      </div>
      {menu.element}
    </>
  );
}

/** Returns the key of the row whose task is shown. */
function findActiveKey(rows: readonly SidebarRow[], view: MainView): string | undefined {
  if (view.type !== 'background-task') return taskOf(view);
  const isShown = (row: SidebarRow): boolean =>
    row.type === 'background' && row.task.item.ref.id === view.taskId;
  return rows.find(isShown)?.key;
}

function heightOf({ type }: SidebarRow): number {
  if (type === 'section') return 44;
  return type === 'day' ? 28 : 32;
}
