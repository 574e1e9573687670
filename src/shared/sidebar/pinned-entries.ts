const taskPrefix = 'task:';
const projectPrefix = 'project:';

export function toSidebarPinnedTaskEntryId(taskId: string): string {
  return taskPrefix + taskId;
}

export function toSidebarPinnedProjectEntryId(projectId: string): string {
  return projectPrefix + projectId;
}
