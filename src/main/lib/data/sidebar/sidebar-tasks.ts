import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { prepared } from '../db/database.ts';

/** A task as the database knows it. */
export interface ActiveTask {
  id: string;
  name: string | null;
  localProjectId: string | null;
  createdAt: Date;
  activityAt: Date;
  /** Its last answer broke off. */
  hasFailed: boolean;
}

type Row = [string, string | null, string | null, number, number, 0 | 1 | null];

const selectTasks = `
  SELECT id, name, local_project_id, created_at, last_round_started_at,
    iif(json_valid(ext), ext ->> '$.taskStatus' IN ('failed', 'interrupted'), 0)
  FROM chats
  WHERE identity_key = $owner AND session_namespace = $sessionNamespace AND chat_type = 'task'
    AND archived_at IS NULL AND deleted_at IS NULL`;

/** The tasks of the person in the active app mode, the last used first, from the one after the cursor on. */
export function listActiveTasks(limit: number, after?: ActiveTask): ActiveTask[] {
  const cursor = after ? 'AND (last_round_started_at, id) < ($time, $id)' : '';
  return readTasks(
    `${selectTasks} ${cursor} ORDER BY last_round_started_at DESC, id DESC LIMIT $limit`,
    { limit, ...(after && { time: after.activityAt.getTime() / 1000, id: after.id }) },
  );
}

/** Those that are neither archived nor in the trash, in no order. */
export function readActiveTasks(ids: readonly string[]): ActiveTask[] {
  return readTasks(`${selectTasks} AND id IN (SELECT value FROM json_each($ids))`, {
    ids: JSON.stringify(ids),
  });
}

/** Of the tasks in a project, or of those in none: the placed ones, and all that were used since. */
export function readTopOfSection(
  localProjectId: string | null,
  placed: readonly string[],
  since: number,
): ActiveTask[] {
  const inSection = `${selectTasks} AND local_project_id IS $localProjectId`;
  return readTasks(
    `${inSection} AND id IN (SELECT value FROM json_each($placed))
     UNION ${inSection} AND last_round_started_at >= $since`,
    { localProjectId, placed: JSON.stringify(placed), since: since / 1000 },
  );
}

function readTasks(query: string, values: Record<string, string | number | null>): ActiveTask[] {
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
    hasFailed: hasFailed === 1,
  }));
}
