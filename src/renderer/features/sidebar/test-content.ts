import type {
  SidebarLayout,
  SidebarProject,
  SidebarTask,
} from '#shared/sidebar/sidebar-records.ts';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';

const noon = new Date(2026, 4, 20, 12).getTime();

/** Creates a task that was last used `hoursAgo` before noon on 20 May 2026. */
export function testTask(id: string, hoursAgo = 0, values: Partial<SidebarTask> = {}): SidebarTask {
  const activityAt = new Date(noon - hoursAgo * 3_600_000);
  const state = 'idle';
  const task = { id, name: id, localProjectId: null, createdAt: activityAt, activityAt };
  return { ...task, state, isUnread: false, ...values };
}

export function testProject(id: string): SidebarProject {
  const time = new Date(noon);
  const look = { icon: 'folder', iconColor: 'gray' };
  return {
    id,
    name: id,
    ...look,
    rootPaths: [],
    createdAt: time,
    updatedAt: time,
    activityAt: time,
  };
}

export function testContent(
  tasks: readonly SidebarTask[],
  projects: readonly SidebarProject[] = [],
  layout: Partial<SidebarLayout> = {},
): SidebarContent {
  return {
    tasks: new Map(tasks.map((task) => [task.id, task])),
    projects,
    layout: {
      revision: 1,
      projectOrderRevision: 0,
      sort: { pinned: 'recency', projects: 'recency', recent: 'recency' },
      pinnedTaskIds: [],
      pinnedProjectIds: [],
      orders: { pinned: [], projects: [], recent: [], tasks: {} },
      ...layout,
    },
  };
}
