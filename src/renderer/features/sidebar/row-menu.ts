import {
  Archive,
  ArrowDown,
  ArrowUp,
  Blocks,
  ChartColumn,
  FileDown,
  FolderInput,
  History,
  Link2,
  Pencil,
  Pin,
  PinOff,
  Plus,
  Settings,
  SquarePen,
  Trash2,
  Unlink,
} from 'lucide-react';
import { getDefaultStore } from 'jotai';
import { isBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import {
  backgroundTaskMenu,
  type CloudSidebarActions,
} from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { fromSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { findStep, type MovableRow } from './drop-target.ts';
import type {
  ConversationRow,
  ProjectRow,
  SidebarRow,
  SidebarSection,
  TaskRow,
} from './sidebar-rows.ts';
import { countedTaskAtom } from './task-statistics-host.tsx';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import type { SidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';

interface MenuParts {
  rows: readonly SidebarRow[];
  content: SidebarContent;
  actions: SidebarActions;
  backgroundActions: CloudSidebarActions;
  /** Renames a task, or opens the dialog of a project. */
  edit: (row: SidebarRow) => void;
}

/** Returns a row's menu entries, or undefined if it has no menu. */
export function menuOf(row: SidebarRow, parts: MenuParts): MenuEntry[] | undefined {
  switch (row.type) {
    case 'section':
      return sectionMenu(row.section, parts);
    case 'project':
      return projectMenu(row, parts);
    case 'task':
      return taskMenu(row, parts);
    case 'background':
      return backgroundTaskMenu(row.task, parts.backgroundActions, () => parts.edit(row)).toSpliced(
        2,
        0,
        ...stepEntries(row, parts),
      );
    case 'remote-project':
      return [
        {
          icon: Pencil,
          label: t('sidebar.rename'),
          shortcut: 'F2',
          onSelect: () => parts.edit(row),
        },
        ...stepEntries(row, parts),
        'separator',
        {
          icon: Archive,
          label: t('projects.archiveTasks'),
          onSelect: () => parts.backgroundActions.archiveTasksOf(row.project),
        },
        {
          icon: Trash2,
          label: t('projects.delete'),
          shortcut: 'delete',
          onSelect: () => parts.backgroundActions.deleteProject(row.project),
        },
      ];
    case 'group':
      return groupMenu(row, parts);
    case 'conversation':
      return conversationMenu(row, parts);
    case 'channel':
    case 'app':
    case 'requests':
    case 'day':
    case 'rest':
    case 'hint':
      return undefined;
  }
}

function taskMenu(row: TaskRow, parts: MenuParts): MenuEntry[] {
  const { content, actions, edit } = parts;
  const { task, isPinned } = row;
  const moveTo = (container: TaskMove['container']): void =>
    actions.move({ type: 'task', taskId: task.id, container });
  const home = toContainer(task.localProjectId);
  return [
    { icon: Pencil, label: t('sidebar.rename'), shortcut: 'F2', onSelect: () => edit(row) },
    pinEntry(isPinned, () => moveTo(isPinned ? home : { type: 'pinned' })),
    ...stepEntries(row, parts),
    {
      icon: FolderInput,
      label: t('sidebar.moveTo'),
      entries: [
        ...content.projects.map(({ id, name }) => ({
          label: name,
          isChecked: id === task.localProjectId,
          onSelect: () => moveTo(toContainer(id)),
        })),
        ...(content.projects.length > 0 ? (['separator'] as const) : []),
        {
          label: t('sidebar.noProject'),
          isChecked: task.localProjectId === null,
          onSelect: () => moveTo(toContainer(null)),
        },
        'separator',
        {
          icon: Plus,
          label: t('projects.new'),
          onSelect: () =>
            void commandRegistry.execute(RENDERER_COMMANDS.PROJECT_EDIT, undefined, (id) =>
              moveTo(toContainer(id)),
            ),
        },
      ],
    },
    'separator',
    { icon: FileDown, label: t('sidebar.export'), onSelect: () => actions.export(task, 'md') },
    {
      icon: FileDown,
      label: t('fileActions.exportText'),
      onSelect: () => actions.export(task, 'txt'),
    },
    {
      icon: ChartColumn,
      label: t('taskStatistics.title'),
      onSelect: () => getDefaultStore().set(countedTaskAtom, task),
    },
    { icon: Archive, label: t('sidebar.archive'), onSelect: () => actions.archive(task) },
    {
      icon: Trash2,
      label: t('sidebar.delete'),
      shortcut: 'delete',
      onSelect: () => actions.moveToTrash(task),
    },
  ];
}

function pinEntry(isPinned: boolean, onSelect: () => void): MenuEntry {
  const label = t(isPinned ? 'sidebar.unpin' : 'sidebar.pin');
  return { icon: isPinned ? PinOff : Pin, label, onSelect };
}

function conversationMenu(row: ConversationRow, { actions, edit }: MenuParts): MenuEntry[] {
  const { task, boundToId, isPinned } = row;
  const changePin = (): void =>
    actions.move({
      type: 'task',
      taskId: task.id,
      container: { type: isPinned ? 'recent' : 'pinned' },
    });
  const binding: MenuEntry[] = boundToId
    ? [
        {
          icon: Link2,
          label: t('channels.binding.open'),
          onSelect: () => mainNavigation.navigate({ type: 'chat', chatId: boundToId }),
        },
        {
          icon: Unlink,
          label: t('channels.binding.remove'),
          onSelect: () => actions.unbindImChat(task.id),
        },
        'separator',
      ]
    : [];
  return [
    { icon: Pencil, label: t('sidebar.rename'), shortcut: 'F2', onSelect: () => edit(row) },
    ...(isPinned === undefined ? [] : [pinEntry(isPinned, changePin)]),
    ...binding,
    { icon: Archive, label: t('sidebar.archive'), onSelect: () => actions.archive(task) },
    {
      icon: Trash2,
      label: t('sidebar.delete'),
      shortcut: 'delete',
      onSelect: () => actions.moveToTrash(task),
    },
  ];
}

function groupMenu(
  { key, task }: Extract<SidebarRow, { type: 'group' }>,
  { actions, backgroundActions }: MenuParts,
): MenuEntry[] | undefined {
  if (isBackgroundTask(task)) {
    if (task.item.computer) return undefined;
    const label = t('backgroundTasks.deleteGroup');
    return [{ icon: Trash2, label, onSelect: () => backgroundActions.deleteGroup(task) }];
  }
  const taskId = fromSidebarCronGroupTaskId(key)?.cronTaskId;
  if (!taskId) return undefined;
  return [
    {
      icon: History,
      label: t('cron.showRuns'),
      onSelect: () => mainNavigation.navigate({ type: 'cron', tab: 'runLogs', taskId }),
    },
    { icon: Archive, label: t('cron.archiveRuns'), onSelect: () => actions.archiveRunsOf(taskId) },
  ];
}

function projectMenu(row: ProjectRow, parts: MenuParts): MenuEntry[] {
  const { actions, edit } = parts;
  const { project, isPinned } = row;
  const { id: projectId, name } = project;
  return [
    {
      icon: SquarePen,
      label: t('projects.newTask', { name }),
      onSelect: () => mainNavigation.navigate({ type: 'new-chat', localProjectId: projectId }),
    },
    { icon: Pencil, label: t('projects.edit'), shortcut: 'F2', onSelect: () => edit(row) },
    pinEntry(isPinned, () =>
      actions.move({ type: 'project', projectId, section: isPinned ? 'projects' : 'pinned' }),
    ),
    ...stepEntries(row, parts),
    'separator',
    {
      icon: Archive,
      label: t('projects.archiveTasks'),
      onSelect: () => actions.archiveTasksOf(project),
    },
    {
      icon: Trash2,
      label: t('projects.delete'),
      shortcut: 'delete',
      onSelect: () => actions.deleteProject(project),
    },
  ];
}

/** Returns menu entries that move a row, as an accessible alternative to dragging. */
function stepEntries(
  row: MovableRow,
  { rows, content, actions }: Pick<MenuParts, 'rows' | 'content' | 'actions'>,
): MenuEntry[] {
  const up = findStep(rows, row, -1, content.layout);
  const down = findStep(rows, row, 1, content.layout);
  if (!up && !down) return [];
  return [
    {
      icon: ArrowUp,
      label: t('sidebar.moveUp'),
      shortcut: 'alt+arrowup',
      isDisabled: !up,
      onSelect: () => up && actions.drop(up),
    },
    {
      icon: ArrowDown,
      label: t('sidebar.moveDown'),
      shortcut: 'alt+arrowdown',
      isDisabled: !down,
      onSelect: () => down && actions.drop(down),
    },
  ];
}

function sectionMenu(section: SidebarSection, { content, actions }: MenuParts): MenuEntry[] {
  if (section === 'channels') {
    return [
      {
        icon: Settings,
        label: t('channels.sidebar.setUp'),
        onSelect: () => mainNavigation.navigate({ type: 'settings', page: 'im-channels' }),
      },
    ];
  }
  if (section === 'apps') {
    return [
      {
        icon: Blocks,
        label: t('apps.title'),
        onSelect: () => mainNavigation.navigate({ type: 'office-apps' }),
      },
    ];
  }
  const modes =
    section === 'pinned'
      ? (['recency', 'manual'] as const)
      : (['recency', 'created', 'name', 'manual'] as const);
  const order: MenuEntry[] = [
    { heading: t('sidebar.order') },
    ...modes.map((mode) => ({
      label: t(`sidebar.order.${mode}`),
      isChecked: content.layout.sort[section] === mode,
      onSelect: () => actions.setSort({ [section]: mode }),
    })),
  ];
  if (section !== 'recent') return order;
  return [
    ...order,
    'separator',
    {
      icon: Archive,
      label: t('putAway.archive'),
      onSelect: () => mainNavigation.navigate({ type: 'archive' }),
    },
    {
      icon: Trash2,
      label: t('putAway.trash'),
      onSelect: () => mainNavigation.navigate({ type: 'trash' }),
    },
  ];
}

function toContainer(projectId: string | null): TaskMove['container'] {
  return projectId === null ? { type: 'recent' } : { type: 'project', projectId };
}
