import { parseJson } from '#shared/json.ts';
import {
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { automationExecutionOriginSchema } from '../chats/chat-origins.ts';
import { prepared } from '../db/database.ts';
import { isActive, readOwner } from './active-tasks.ts';
import { listChatIdsOfRow } from './task-groups.ts';

// What runs in a task, and what the user has not seen, is for `showTaskStates` to add.

type Row = [
  id: string,
  name: string | null,
  localProjectId: string | null,
  createdAt: number,
  activityAt: number,
  hasFailed: 0 | 1 | null,
  run: string | null,
  origin: string | null,
];

const columns = `chats.id, name, local_project_id, created_at, last_round_started_at,
  iif(json_valid(ext), ext ->> '$.taskStatus' IN ('failed', 'interrupted'), 0),
  (SELECT json_array(tasks.id, tasks.name) FROM task_run_logs JOIN scheduled_tasks AS tasks ON tasks.id = task_id
   WHERE chat_id = chats.id LIMIT 1),
  iif(json_valid(ext), ext -> '$.automationExecutionOrigin', NULL)`;
const selectActive = `SELECT ${columns} FROM chats WHERE ${isActive}`;
/** The join says to begin with the ids, and not with everything that is active. */
const selectNamed = `SELECT ${columns} FROM json_each($ids) AS named
  CROSS JOIN chats ON chats.id = named.value WHERE ${isActive}`;

/** The tasks of the person in the active app mode, the last used first, from the one after the cursor on. */
export function listActiveTasks(limit: number, after?: SidebarTask): SidebarTask[] {
  const cursor = after ? 'AND (last_round_started_at, id) < ($time, $id)' : '';
  return readTasks(
    `${selectActive} ${cursor} ORDER BY last_round_started_at DESC, id DESC LIMIT $limit`,
    { limit, ...(after && { time: after.activityAt.getTime() / 1000, id: after.id }) },
  );
}

/** Those that are neither archived nor in the trash, in no order. An id may be that of a group. */
export function readActiveTasks(ids: readonly string[]): SidebarTask[] {
  return readTasks(selectNamed, { ids: toNames(ids) });
}

/** Of the tasks in a project, or of those in none: the placed ones, and all that were used since. */
export function readTopOfSection(
  localProjectId: string | null,
  placed: readonly string[],
  since: number,
): SidebarTask[] {
  return readTasks(
    `${selectNamed} AND local_project_id IS $localProjectId
     UNION ${selectActive} AND local_project_id IS $localProjectId AND last_round_started_at >= $since`,
    { localProjectId, ids: toNames(placed), since: since / 1000 },
  );
}

function toNames(rowIds: readonly string[]): string {
  return JSON.stringify(rowIds.flatMap(listChatIdsOfRow));
}

function readTasks(query: string, values: Record<string, string | number | null>): SidebarTask[] {
  // As lists, rows are read twice as fast: there may be many thousands.
  const rows = prepared(query)
    .raw()
    .all({ ...values, ...readOwner() }) as Row[];
  return rows.map((row) => {
    const [id, name, localProjectId, createdAt, activityAt, hasFailed, run, origin] = row;
    const group = (run || origin) && readGroup(localProjectId, run, origin);
    return {
      id,
      name,
      localProjectId,
      createdAt: new Date(createdAt * 1000),
      activityAt: new Date(activityAt * 1000),
      state: hasFailed ? 'failed' : 'idle',
      isUnread: false,
      ...(group && { group }),
    };
  });
}

function readGroup(
  localProjectId: string | null,
  run: string | null,
  origin: string | null,
): SidebarTask['group'] {
  if (run) {
    const [cronTaskId, name] = JSON.parse(run) as [string, string];
    return { id: toSidebarCronGroupTaskId(cronTaskId, localProjectId), name };
  }
  const rule = automationExecutionOriginSchema.safeParse(parseJson(origin ?? '')).data;
  return (
    rule && {
      id: toSidebarAutomationGroupTaskId(rule.ruleId, localProjectId),
      name: rule.ruleName,
    }
  );
}
