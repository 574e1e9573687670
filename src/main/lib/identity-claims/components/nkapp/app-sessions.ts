import type Database from 'better-sqlite3';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { listColumns } from '#main/lib/data-import/foreign-data/read-rows.ts';
import type { AppExecution } from '../../plan/source-graph.ts';
import type { SourceChat, SourceInventory } from '../../plan/source-inventory.ts';
import { scanAppDatabases } from './app-databases.ts';

/** A run of a scheduled task that an application has carried out in one of its sessions. */
interface AppRun {
  runId: string;
  taskId: string;
  appId: string;
  sessionId: string;
}

interface SessionParent {
  chatId: string;
  parentChatId: string;
}

const runColumns = {
  app_scheduled_task_runs: ['run_id', 'session_id'],
  app_scheduled_tasks: ['task_id', 'app_id'],
  task_run_logs: ['id', 'task_id'],
};
const maxIdLength = 4096;

/** Adds what only applications know: in which chats they carried out scheduled tasks, and which chat led to another. */
export function withAppSessions(
  inventory: SourceInventory,
  database: Database.Database,
  sdkRoot: string,
): SourceInventory {
  const parents = scanAppDatabases(sdkRoot, readSessionParents);
  return {
    ...inventory,
    chats: withSessionParents(inventory.chats, parents),
    appExecutions: findAppExecutions(database, readAppRuns(database), inventory.chats),
  };
}

/** Returns no runs for a database whose version had none. */
export function readAppRuns(database: Database.Database): AppRun[] {
  const isSupported = Object.entries(runColumns).every(([table, columns]) => {
    const known = listColumns(database, table);
    return columns.every((column) => known.includes(column));
  });
  if (!isSupported) return [];
  const runs = database
    .prepare(
      `SELECT run_id AS runId, logs.task_id AS taskId, app_id AS appId, session_id AS sessionId
       FROM app_scheduled_task_runs JOIN task_run_logs AS logs ON logs.id = run_id
       JOIN app_scheduled_tasks AS tasks ON tasks.task_id = logs.task_id
       WHERE session_id IS NOT NULL ORDER BY run_id`,
    )
    .all() as Record<keyof AppRun, unknown>[];
  const isId = (value: unknown): boolean =>
    typeof value === 'string' && value !== '' && value.length <= maxIdLength;
  return runs.filter((run): run is AppRun => Object.values(run).every(isId));
}

/** Binds scheduled tasks to the chats of the sessions in which applications have carried them out. */
export function findAppExecutions(
  database: Database.Database,
  runs: readonly AppRun[],
  chats: readonly Pick<SourceChat, 'id'>[],
): AppExecution[] {
  if (runs.length === 0) return [];
  const toKey = (appId: unknown, sessionId: unknown): string => JSON.stringify([appId, sessionId]);
  const tasks = new Map<string, Set<string>>();
  for (const { appId, sessionId, taskId } of runs) {
    const key = toKey(appId, sessionId);
    tasks.set(key, (tasks.get(key) ?? new Set()).add(taskId));
  }
  const findExt = database.prepare<[string], { ext: string | null }>(
    'SELECT ext FROM chats WHERE id = ?',
  );
  const executions = chats.flatMap(({ id: chatId }) => {
    const { appId, appSessionId } = agentExecutionOwner.read(findExt.get(chatId)) ?? {};
    return Array.from(tasks.get(toKey(appId, appSessionId)) ?? [], (taskId) => ({
      taskId,
      chatId,
    }));
  });
  return executions.toSorted(
    (a, b) => a.taskId.localeCompare(b.taskId) || a.chatId.localeCompare(b.chatId),
  );
}

/** Fills in the parents of chats that have none. Throws if two sessions give a chat different ones. */
export function withSessionParents<Chat extends Pick<SourceChat, 'id' | 'parentChatId'>>(
  chats: readonly Chat[],
  entries: readonly SessionParent[],
): Chat[] {
  const orphans = new Set(
    chats.flatMap(({ id, parentChatId }) => (parentChatId === null ? id : [])),
  );
  const parents = new Map<string, string>();
  for (const { chatId, parentChatId } of entries) {
    if (!orphans.has(chatId) || parentChatId === chatId) continue;
    if ((parents.get(chatId) ?? parentChatId) !== parentChatId) {
      throw new IdentityClaimError('SELECTIVE_NKAPP_SOURCE_CONFLICT');
    }
    parents.set(chatId, parentChatId);
  }
  return chats.map((chat) => {
    const parentChatId = parents.get(chat.id);
    return parentChatId === undefined ? chat : { ...chat, parentChatId };
  });
}

function readSessionParents(database: Database.Database): SessionParent[] {
  const isSupported =
    listColumns(database, 'agent_sessions').includes('parent_chat_id') &&
    listColumns(database, 'agent_session_native_bindings').includes('chat_id');
  if (!isSupported) return [];
  return database
    .prepare(
      `SELECT chat_id AS chatId, parent_chat_id AS parentChatId FROM agent_sessions
       JOIN agent_session_native_bindings ON session_id = id WHERE parent_chat_id IS NOT NULL`,
    )
    .all() as SessionParent[];
}
