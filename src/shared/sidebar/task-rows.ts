import type { SidebarTask } from './sidebar-records.ts';
import type { SectionItem } from './task-order.ts';

/** Returns the rows of a section: one for each group and one for each ungrouped task. */
export function toTaskRows(tasks: readonly SidebarTask[]): SectionItem[] {
  const rows = new Map<string, SectionItem>();
  for (const { createdAt, activityAt, ...task } of tasks) {
    const { id, name } = task.group ?? task;
    const known = rows.get(id) ?? { createdAt, activityAt };
    rows.set(id, {
      id,
      name,
      // A group takes the creation time of its first task and the activity of its latest.
      createdAt: known.createdAt < createdAt ? known.createdAt : createdAt,
      activityAt: known.activityAt > activityAt ? known.activityAt : activityAt,
    });
  }
  return [...rows.values()];
}
