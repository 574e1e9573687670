import type { AppTaskGroup } from '#shared/apps/views.ts';
import {
  toSidebarPinnedProjectEntryId,
  toSidebarPinnedTaskEntryId,
} from '#shared/sidebar/pinned-entries.ts';
import type {
  SidebarLayout,
  SidebarProject,
  SidebarTask,
} from '#shared/sidebar/sidebar-records.ts';
import { materializeSidebarTaskOrder, type TaskSortMode } from '#shared/sidebar/task-order.ts';
import { toTaskRows } from '#shared/sidebar/task-rows.ts';
import { type Day, groupByDay } from './group-by-day.ts';
import type { ImChat } from '#renderer/platform/im-channels/use-im-chats.ts';
import {
  type BackgroundTask,
  isBackgroundTask,
} from '#renderer/platform/cloud-tasks/background-task.ts';
import {
  isRemoteProject,
  type RemoteProject,
} from '#renderer/platform/cloud-tasks/remote-project.ts';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';

export type SidebarSection = keyof SidebarLayout['sort'] | 'channels' | 'apps';

/** One row of the sidebar. */
export type SidebarRow =
  | { type: 'section'; key: string; section: SidebarSection; isOpen: boolean }
  | { type: 'day'; key: string; day: Day }
  | { type: 'project'; key: string; project: SidebarProject; isPinned: boolean; isOpen: boolean }
  /** A project on another computer of the user. */
  | { type: 'remote-project'; key: string; project: RemoteProject; isOpen: boolean }
  | { type: 'task'; key: string; task: SidebarTask; isPinned: boolean; isNested: boolean }
  | BackgroundRow
  /** Heads the runs of a scheduled task. `task` is the run whose state most needs attention. */
  | {
      type: 'group';
      key: string;
      name: string;
      task: SidebarTask;
      isPinned: boolean;
      isNested: boolean;
      isOpen: boolean;
    }
  /** Heads the conversations of a chat platform. */
  | { type: 'channel'; key: string; channelId: string; isOpen: boolean }
  /** Heads the conversations of an application's agent. */
  | {
      type: 'app';
      key: string;
      appId: string;
      name: string;
      isOpen: boolean;
      isAvailable: boolean;
      /** True if the application has a page of its own. */
      hasPage: boolean;
    }
  | ConversationRow
  /** Counts those who wait for the user's approval to write. */
  | { type: 'requests'; key: string; count: number }
  /** A hint takes the place of an empty task list. */
  | { type: 'hint'; key: string; text: 'sidebar.noTasks' | 'sidebar.noOtherTasks' }
  /** A "rest" row stands for the hidden tasks of a project or a group. */
  | { type: 'rest'; key: string; ownerId: string; count: number };

export type TaskRow = Extract<SidebarRow, { type: 'task' }>;

export type RemoteProjectRow = Extract<SidebarRow, { type: 'remote-project' }>;

/** A task in the background or on another computer. It can be dragged within its list. */
export interface BackgroundRow {
  type: 'background';
  key: string;
  task: BackgroundTask;
  isPinned: boolean;
  isNested: boolean;
}

/** A conversation of a chat platform or of an application's agent, or a task that was started from the former. */
export interface ConversationRow {
  type: 'conversation';
  key: string;
  name: string;
  task: SidebarTask;
  /** The task that the conversation is linked to. */
  boundToId?: string;
  boundToName?: string;
  isStartedTask: boolean;
  /** Unset for conversations that cannot be pinned. */
  isPinned?: boolean;
}

export type ProjectRow = Extract<SidebarRow, { type: 'project' }>;

export interface SidebarView {
  /** The keys of the collapsed sections and projects. */
  closedKeys: readonly string[];
  /** The projects and groups that show all of their tasks. */
  unfoldedIds: readonly string[];
  now: Date;
  /** The conversations of each chat platform. */
  imChats?: ReadonlyMap<string, readonly ImChat[]>;
  requestCount?: number;
  /** The conversations of each application's agent. */
  appTasks?: readonly AppTaskGroup[];
  /** Includes the tasks on other computers. */
  backgroundTasks?: readonly BackgroundTask[];
  remoteProjects?: readonly RemoteProject[];
}

/** A project initially shows this many tasks, so that it does not push the others out of view. */
const shownInProject = 5;
const shownInGroup = 3;
const shownInChannel = 5;
const shownInApp = 5;

export function buildSidebarRows(content: SidebarContent, view: SidebarView): SidebarRow[] {
  const { backgroundTasks = [] } = view;
  const { tasks, groups } = collapseGroups([...content.tasks.values(), ...backgroundTasks]);
  return arrangeRows(tasks, content, view).flatMap((row) => {
    const members = (row.type === 'task' || row.type === 'background') && groups.get(row.key);
    return members ? toGroupRows(row, members, view) : [row];
  });
}

/** Replaces each group by one stand-in task, so that the group is placed and sorted like a task. */
function collapseGroups(all: Iterable<SidebarTask>) {
  const tasks: SidebarTask[] = [];
  const groups = new Map<string, SidebarTask[]>();
  for (const task of all) {
    if (!task.group) tasks.push(task);
    else if (groups.has(task.group.id)) groups.get(task.group.id)!.push(task);
    else groups.set(task.group.id, [task]);
  }
  for (const members of groups.values()) {
    members.sort((a, b) => +b.createdAt - +a.createdAt);
    tasks.push({ ...members[0]!, ...toTaskRows(members)[0] });
  }
  return { tasks, groups };
}

function toGroupRows(
  standIn: TaskRow | BackgroundRow,
  members: readonly SidebarTask[],
  view: SidebarView,
): SidebarRow[] {
  const { key, isPinned, isNested } = standIn;
  const isOpen = !view.closedKeys.includes(key);
  const task = members.find(({ state }) => state === 'waiting') ?? members[0]!;
  const head: SidebarRow = {
    type: 'group',
    key,
    name: standIn.task.name ?? '',
    task,
    isPinned,
    isNested,
    isOpen,
  };
  const rows = isOpen ? members.map((member) => toTaskRow(member, standIn)) : [];
  return [head, ...fold(rows, shownInGroup, key, view)];
}

function fold(rows: SidebarRow[], shown: number, ownerId: string, view: SidebarView): SidebarRow[] {
  // A "show more" row that hides a single task would save no space.
  if (view.unfoldedIds.includes(ownerId) || rows.length <= shown + 1) return rows;
  return [
    ...rows.slice(0, shown),
    { type: 'rest', key: `rest:${ownerId}`, ownerId, count: rows.length },
  ];
}

function arrangeRows(
  tasks: readonly SidebarTask[],
  { projects: ownProjects, layout }: SidebarContent,
  view: SidebarView,
): SidebarRow[] {
  const projects = [...ownProjects, ...(view.remoteProjects ?? [])];
  const { sort, orders } = layout;
  const pinnedTaskIds = new Set(layout.pinnedTaskIds);
  const pinnedProjectIds = new Set(layout.pinnedProjectIds);
  const projectIds = new Set(projects.map(({ id }) => id));
  const pinnedTasks: SidebarTask[] = [];
  const recentTasks: SidebarTask[] = [];
  const tasksByProject = new Map<string, SidebarTask[]>();
  for (const task of tasks) {
    const { id, localProjectId } = task;
    const isPinned = isBackgroundTask(task) ? task.item.isPinned : pinnedTaskIds.has(id);
    if (isPinned) pinnedTasks.push(task);
    else if (!localProjectId || !projectIds.has(localProjectId)) recentTasks.push(task);
    else if (tasksByProject.has(localProjectId)) tasksByProject.get(localProjectId)!.push(task);
    else tasksByProject.set(localProjectId, [task]);
  }

  const isProjectPinned = (project: SidebarProject): boolean =>
    isRemoteProject(project) ? project.isPinned : pinnedProjectIds.has(project.id);
  const toProjectRows = (project: SidebarProject): SidebarRow[] => {
    const isOpen = !view.closedKeys.includes(project.id);
    const head: SidebarRow = isRemoteProject(project)
      ? { type: 'remote-project', key: project.id, project, isOpen }
      : {
          type: 'project',
          key: project.id,
          project,
          isPinned: isProjectPinned(project),
          isOpen,
        };
    const members = tasksByProject.get(project.id);
    if (!isOpen || !members) return [head];
    const order = orders.tasks[project.id] ?? [];
    const rows = materializeSidebarTaskOrder(members, sort.projects, order).map((task) =>
      toTaskRow(task, { isNested: true }),
    );
    return [head, ...fold(rows, shownInProject, project.id, view)];
  };

  const pinnedProjects = projects.filter(isProjectPinned);
  const otherProjects = projects.filter((project) => !isProjectPinned(project));
  const appTasks = view.appTasks?.flatMap((app) => app.tasks) ?? [];
  const pinnedAppTasks = new Set(appTasks.filter(({ id }) => pinnedTaskIds.has(id)));
  const allPinned = [...pinnedTasks, ...pinnedAppTasks];
  const pinned = orderPinned(allPinned, pinnedProjects, layout).flatMap((entry): SidebarRow[] => {
    if (entry.project) return toProjectRows(entry.project);
    const { task } = entry;
    return [
      pinnedAppTasks.has(task) ? toAppTaskRow(task, true) : toTaskRow(task, { isPinned: true }),
    ];
  });
  const others = materializeSidebarTaskOrder(otherProjects, sort.projects, orders.projects);
  const recent = materializeSidebarTaskOrder(recentTasks, sort.recent, orders.recent);
  const toSection = (section: SidebarSection, rows: readonly SidebarRow[]): SidebarRow[] => {
    const key = `section:${section}`;
    const isOpen = !view.closedKeys.includes(key);
    return [{ type: 'section', key, section, isOpen }, ...(isOpen ? rows : [])];
  };
  return [
    ...(pinned.length > 0 ? toSection('pinned', pinned) : []),
    // This section is always shown, because it holds the button that creates a project.
    ...toSection('projects', others.flatMap(toProjectRows)),
    ...toChannelRows(view),
    ...(view.appTasks?.length
      ? toSection('apps', toAppRows(view.appTasks, pinnedTaskIds, view))
      : []),
    ...toSection(
      'recent',
      recent.length > 0 ? toRecentRows(recent, sort.recent, view.now) : [toHint(tasks.length)],
    ),
  ];
}

function orderPinned(
  tasks: readonly SidebarTask[],
  projects: readonly SidebarProject[],
  { sort, orders }: SidebarLayout,
) {
  const entries = [
    ...tasks.map((task) => ({
      ...task,
      id: toSidebarPinnedTaskEntryId(task.id),
      task,
      project: undefined,
    })),
    ...projects.map((project) => ({
      ...project,
      id: toSidebarPinnedProjectEntryId(project.id),
      project,
    })),
  ];
  return materializeSidebarTaskOrder(entries, sort.pinned, orders.pinned);
}

function toRecentRows(tasks: readonly SidebarTask[], mode: TaskSortMode, now: Date): SidebarRow[] {
  const rows = tasks.map((task) => toTaskRow(task));
  if (mode === 'manual' || mode === 'name') return rows;
  const timeOf = ({ task }: TaskRow | BackgroundRow): Date =>
    mode === 'created' ? task.createdAt : task.activityAt;
  return groupByDay(rows, timeOf, now).flatMap(({ day, items }) => {
    // Today's tasks need no heading; they follow the section's title directly.
    if (day.kind === 'today') return items;
    return [{ type: 'day', key: `day:${day.kind}:${day.month ?? ''}`, day }, ...items];
  });
}

function toHint(taskCount: number): SidebarRow {
  const text = taskCount > 0 ? 'sidebar.noOtherTasks' : 'sidebar.noTasks';
  return { type: 'hint', key: 'hint', text };
}

function toTaskRow(
  task: SidebarTask,
  { isPinned = false, isNested = false }: { isPinned?: boolean; isNested?: boolean } = {},
): TaskRow | BackgroundRow {
  if (isBackgroundTask(task)) {
    return { type: 'background', key: task.id, task, isPinned, isNested };
  }
  return { type: 'task', key: task.id, task, isPinned, isNested };
}

function toChannelRows(view: SidebarView): SidebarRow[] {
  const { closedKeys, imChats = new Map<string, readonly ImChat[]>(), requestCount = 0 } = view;
  if (imChats.size === 0 && requestCount === 0) return [];
  const key = 'section:channels';
  const isOpen = !closedKeys.includes(key);
  const rows: SidebarRow[] = [{ type: 'section', key, section: 'channels', isOpen }];
  // Requests stay visible, because somebody is waiting for an answer.
  if (requestCount > 0) rows.push({ type: 'requests', key: 'requests', count: requestCount });
  if (!isOpen) return rows;
  for (const [channelId, chats] of imChats) {
    const channelKey = `channel:${channelId}`;
    const isChannelOpen = !closedKeys.includes(channelKey);
    rows.push({ type: 'channel', key: channelKey, channelId, isOpen: isChannelOpen });
    if (isChannelOpen) {
      rows.push(...fold(chats.flatMap(toChannelConversations), shownInChannel, channelKey, view));
    }
  }
  return rows;
}

function toChannelConversations({
  chatId,
  name,
  boundTo,
  task,
  startedTasks,
}: ImChat): ConversationRow[] {
  return [
    {
      type: 'conversation',
      key: chatId,
      name,
      task,
      ...(boundTo && { boundToId: boundTo.chatId, boundToName: nameOf(boundTo) }),
      isStartedTask: false,
    },
    ...startedTasks.map((started): ConversationRow => ({
      type: 'conversation',
      key: started.id,
      name: nameOf(started),
      task: started,
      isStartedTask: true,
    })),
  ];
}

function toAppRows(
  apps: readonly AppTaskGroup[],
  pinnedTaskIds: ReadonlySet<string>,
  view: SidebarView,
): SidebarRow[] {
  return apps.flatMap(({ appId, name, available, application, tasks }): SidebarRow[] => {
    const key = `app:${appId}`;
    const isOpen = !view.closedKeys.includes(key);
    const rows = tasks
      .filter(({ id }) => !pinnedTaskIds.has(id))
      .map((task) => toAppTaskRow(task, false));
    const head: SidebarRow = {
      type: 'app',
      key,
      appId,
      name,
      isOpen,
      isAvailable: available,
      hasPage: available && application !== null,
    };
    return [head, ...(isOpen ? fold(rows, shownInApp, key, view) : [])];
  });
}

function toAppTaskRow(task: SidebarTask, isPinned: boolean): ConversationRow {
  const name = nameOf(task);
  return { type: 'conversation', key: task.id, name, task, isStartedTask: false, isPinned };
}
