import { parseJson } from '../json.ts';

// The runs of a scheduled task, or of an automation rule, form one sidebar row per project. These functions
// build and parse the id of that row. Its parts may contain any character, and each row has exactly one id.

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

/** Returns null for any other id. */
export function fromSidebarAutomationGroupTaskId(id: string): AutomationGroup | null {
  if (!id.startsWith(SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX)) return null;
  const parsed = parseJson(id.slice(SIDEBAR_AUTOMATION_GROUP_TASK_PREFIX.length));
  const [ruleId, localProjectId]: unknown[] = Array.isArray(parsed) ? parsed : [];
  if (typeof ruleId !== 'string' || ruleId === '') return null;
  if (localProjectId !== null && typeof localProjectId !== 'string') return null;
  const isExact = toSidebarAutomationGroupTaskId(ruleId, localProjectId) === id;
  return isExact ? { ruleId, localProjectId } : null;
}

/** Builds the id from length-prefixed parts. A length of -1 means that there is no project. */
export function toSidebarCronGroupTaskId(
  cronTaskId: string,
  localProjectId: string | null,
): string {
  const task = `${cronTaskId.length}:${cronTaskId}`;
  const project = localProjectId === null ? '-1:' : `${localProjectId.length}:${localProjectId}`;
  return `${SIDEBAR_CRON_GROUP_TASK_PREFIX}${task}:${project}`;
}

/** Returns null for any other id. */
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

/** Returns the id that a row has after moving to another project. Only the ids of groups change. */
export function toOrderIdInProject(orderId: string, localProjectId: string | null): string {
  const cron = fromSidebarCronGroupTaskId(orderId);
  if (cron) return toSidebarCronGroupTaskId(cron.cronTaskId, localProjectId);
  const automation = fromSidebarAutomationGroupTaskId(orderId);
  return automation ? toSidebarAutomationGroupTaskId(automation.ruleId, localProjectId) : orderId;
}
