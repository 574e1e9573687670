import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import type { SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { prepared } from '../db/database.ts';

// What runs in a task, and what the user has not seen, is for `showTaskStates` to add.

type Row = [string, string | null, string | null, number, number, 0 | 1 | null];

const columns = `chats.id, name, local_project_id, created_at, last_round_started_at,
  iif(json_valid(ext), ext ->> '$.taskStatus' IN ('failed', 'interrupted'), 0)`;
const isActive = `identity_key = $owner AND session_namespace = $sessionNamespace
  AND chat_type = 'task' AND archived_at IS NULL AND deleted_at IS NULL`;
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

/** Those that are neither archived nor in the trash, in no order. */
export function readActiveTasks(ids: readonly string[]): SidebarTask[] {
  return readTasks(selectNamed, { ids: JSON.stringify(ids) });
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
    { localProjectId, ids: JSON.stringify(placed), since: since / 1000 },
  );
}

function readTasks(query: string, values: Record<string, string | number | null>): SidebarTask[] {
  const { sessionNamespace } = AppProfile;
  const owner = requireChatIdentityScope().identityKey;
  // As lists, rows are read twice as fast: there may be many thousands.
  const rows = prepared(query)
    .raw()
    .all({ ...values, owner, sessionNamespace }) as Row[];
  return rows.map(([id, name, localProjectId, createdAt, activityAt, hasFailed]) => ({
    id,
    name,
    localProjectId,
    createdAt: new Date(createdAt * 1000),
    activityAt: new Date(activityAt * 1000),
    state: hasFailed ? 'failed' : 'idle',
    isUnread: false,
  }));
}
