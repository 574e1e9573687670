// The Pinned section mixes tasks and projects, so its order uses prefixed entry ids.

const taskPrefix = 'task:';
const projectPrefix = 'project:';

export function toSidebarPinnedTaskEntryId(taskId: string): string {
  return taskPrefix + taskId;
}

export function toSidebarPinnedProjectEntryId(projectId: string): string {
  return projectPrefix + projectId;
}

/** Returns undefined for the entry of a project. */
export function fromSidebarPinnedTaskEntryId(entryId: string): string | undefined {
  return entryId.startsWith(taskPrefix) ? entryId.slice(taskPrefix.length) : undefined;
}

/** Returns undefined for the entry of a task. */
export function fromSidebarPinnedProjectEntryId(entryId: string): string | undefined {
  return entryId.startsWith(projectPrefix) ? entryId.slice(projectPrefix.length) : undefined;
}
