import type { SidebarTask } from './sidebar-records.ts';
import type { SectionItem } from './task-order.ts';

/** The rows in which the tasks of a section stand: one for each group, one for each other task. */
export function toTaskRows(tasks: readonly SidebarTask[]): SectionItem[] {
  const rows = new Map<string, SectionItem>();
  for (const { createdAt, activityAt, ...task } of tasks) {
    const { id, name } = task.group ?? task;
    const known = rows.get(id) ?? { createdAt, activityAt };
    rows.set(id, {
      id,
      name,
      // A group is as old as its first task, and as fresh as its last.
      createdAt: known.createdAt < createdAt ? known.createdAt : createdAt,
      activityAt: known.activityAt > activityAt ? known.activityAt : activityAt,
    });
  }
  return [...rows.values()];
}
