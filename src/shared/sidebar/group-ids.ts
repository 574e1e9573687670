import { parseJson } from '../json.ts';

// The runs of a scheduled task, and those of an automation rule, stand in one row in each project. The layout
// names that row by an id of its own. Ids come from people too, so they may hold anything, and each row has
// exactly one id.

export const SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX = 'automation-group:';
export const SIDEBAR_CRON_GROUP_TASK_PREFIX = 'cron-group:';

export interface AutomationGroup {
  ruleId: string;
  localProjectId: string | null;
}

export interface CronGroup {
  cronTaskId: string;
  localProjectId: string | null;
}

export function toSidebarAutomationGroupTaskId(
  ruleId: string,
  localProjectId: string | null,
): string {
  return SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX + JSON.stringify([ruleId, localProjectId]);
}

/** Null for any other id. */
export function fromSidebarAutomationGroupTaskId(id: string): AutomationGroup | null {
  if (!id.startsWith(SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX)) return null;
  const parsed = parseJson(id.slice(SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX.length));
  const [ruleId, localProjectId]: unknown[] = Array.isArray(parsed) ? parsed : [];
  if (typeof ruleId !== 'string' || ruleId === '') return null;
  if (localProjectId !== null && typeof localProjectId !== 'string') return null;
  const isExact = toSidebarAutomationGroupTaskId(ruleId, localProjectId) === id;
  return isExact ? { ruleId, localProjectId } : null;
}

/** Each part stands behind its length; -1 says that there is no project. */
export function toSidebarCronGroupTaskId(
  cronTaskId: string,
  localProjectId: string | null,
): string {
  const task = `${cronTaskId.length}:${cronTaskId}`;
  const project = localProjectId === null ? '-1:' : `${localProjectId.length}:${localProjectId}`;
  return `${SIDEBAR_CRON_GROUP_TASK_PREFIX}${task}:${project}`;
}

/** Null for any other id. */
export function fromSidebarCronGroupTaskId(id: string): CronGroup | null {
  if (!id.startsWith(SIDEBAR_CRON_GROUP_TASK_PREFIX)) return null;
  const parts = id.slice(SIDEBAR_CRON_GROUP_TASK_PREFIX.length);
  const taskStart = parts.indexOf(':') + 1;
  const taskEnd = taskStart + Number.parseInt(parts, 10);
  const cronTaskId = parts.slice(taskStart, taskEnd);
  const project = parts.slice(taskEnd + 1);
  const localProjectId = project === '-1:' ? null : project.slice(project.indexOf(':') + 1);
  const isExact = cronTaskId !== '' && toSidebarCronGroupTaskId(cronTaskId, localProjectId) === id;
  return isExact ? { cronTaskId, localProjectId } : null;
}
