import {
  type AutomationGroup,
  type CronGroup,
  fromSidebarAutomationGroupTaskId,
  fromSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import { prepared } from '../db/database.ts';
import { isActive, readOwner } from './active-tasks.ts';

/** The tasks of a row of the sidebar: those of the group that the id names, or else the one task. */
export function listChatIdsOfRow(rowId: string): string[] {
  const cronGroup = fromSidebarCronGroupTaskId(rowId);
  if (cronGroup) return listActiveCronGroupChatIds(cronGroup);
  const automationGroup = fromSidebarAutomationGroupTaskId(rowId);
  return automationGroup ? listActiveAutomationGroupChatIds(automationGroup) : [rowId];
}

export function listActiveCronGroupChatIds({ cronTaskId, localProjectId }: CronGroup): string[] {
  return listIds(
    `SELECT DISTINCT chats.id FROM task_run_logs JOIN chats ON chats.id = chat_id
     WHERE task_id = $cronTaskId AND local_project_id IS $localProjectId AND ${isActive}`,
    { cronTaskId, localProjectId },
  );
}

function listActiveAutomationGroupChatIds({ ruleId, localProjectId }: AutomationGroup): string[] {
  return listIds(
    `SELECT id FROM chats WHERE ${isActive} AND local_project_id IS $localProjectId
       AND iif(json_valid(ext), ext ->> '$.automationExecutionOrigin.ruleId', NULL) = $ruleId`,
    { ruleId, localProjectId },
  );
}

function listIds(query: string, values: Record<string, string | null>): string[] {
  const rows = prepared<{ id: string }>(query).all({ ...values, ...readOwner() });
  return rows.map(({ id }) => id);
}
