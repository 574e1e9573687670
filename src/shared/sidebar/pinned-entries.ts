// Tasks and projects stand together in the pinned section, so its order names them by entry ids.

const taskPrefix = 'task:';
const projectPrefix = 'project:';

export function toSidebarPinnedTaskEntryId(taskId: string): string {
  return taskPrefix + taskId;
}

export function toSidebarPinnedProjectEntryId(projectId: string): string {
  return projectPrefix + projectId;
}

/** Undefined for the entry of a project. */
export function fromSidebarPinnedTaskEntryId(entryId: string): string | undefined {
  return entryId.startsWith(taskPrefix) ? entryId.slice(taskPrefix.length) : undefined;
}
