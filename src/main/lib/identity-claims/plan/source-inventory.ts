import type Database from 'better-sqlite3';
import { DEFAULT_SESSION_NAMESPACE } from '#shared/profile/mode-entry.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  readProjectedRows,
  readText,
  readTime,
} from '#main/lib/data-import/foreign-data/read-rows.ts';
import type { AppExecution } from './source-graph.ts';

interface SourceEntry {
  id: string;
  name: string | null;
  sessionNamespace: string;
  /** The directory that the entry works in. */
  projectId: string | null;
  /** The group of the sidebar. */
  localProjectId: string | null;
  updatedAt: number | null;
  isDeleted: boolean;
}

export interface SourceChat extends SourceEntry {
  isIm: boolean;
  isCron: boolean;
  isArchived: boolean;
  /** The chat whose agent works in this one. */
  parentChatId: string | null;
}

export interface SourceTask extends SourceEntry {
  sourceChatId: string | null;
  sourceSubChatId: string | null;
}

/** The chats and scheduled tasks of the old database, without their messages. */
export interface SourceInventory {
  chats: readonly SourceChat[];
  subChats: readonly { id: string; chatId: string }[];
  tasks: readonly SourceTask[];
  runs: readonly { taskId: string; chatId: string | null; subChatId: string | null }[];
  /** The names of the groups in the sidebar. */
  projectNames: ReadonlyMap<string, string>;
  appExecutions?: readonly AppExecution[];
}

const entryColumns = [
  'id',
  'name',
  'session_namespace',
  'project_id',
  'local_project_id',
  'updated_at',
  'deleted_at',
];

/** Reads the inventory of any earlier version. Entries that `wasClaimed` names have come already and are left out. */
export function readSourceInventory(
  database: Database.Database,
  wasClaimed: (component: 'chats' | 'cron', sourceKey: string) => boolean = () => false,
): SourceInventory {
  const read = (table: string, columns: readonly string[]) =>
    readProjectedRows(database, table, columns).filter(({ id }) => readText(id) !== null);
  const chats = read('chats', [...entryColumns, 'chat_type', 'ext', 'archived_at'])
    .map((row) => toChat(row))
    .filter(({ id }) => !wasClaimed('chats', `chats/${id}`));
  const tasks = read('scheduled_tasks', [...entryColumns, 'source_chat_id', 'source_sub_chat_id'])
    .map((row) => toTask(row))
    .filter(({ id }) => !wasClaimed('cron', `scheduled_tasks/${id}`));
  const chatIds = new Set(chats.map(({ id }) => id));
  const taskIds = new Set(tasks.map(({ id }) => id));
  const projects = read('local_projects', ['id', 'name']);
  return {
    chats,
    tasks,
    subChats: read('sub_chats', ['id', 'chat_id'])
      .map((row) => ({ id: String(row.id), chatId: String(row.chat_id) }))
      .filter(({ chatId }) => chatIds.has(chatId)),
    // A run whose task was deleted for good has no owner to follow.
    runs: read('task_run_logs', ['id', 'task_id', 'chat_id', 'sub_chat_id'])
      .map((row) => ({
        taskId: String(row.task_id),
        chatId: readText(row.chat_id),
        subChatId: readText(row.sub_chat_id),
      }))
      .filter(({ taskId }) => taskIds.has(taskId)),
    projectNames: new Map(projects.map((row) => [String(row.id), readText(row.name) ?? ''])),
  };
}

type Row = Readonly<Record<string, unknown>>;

function toEntry(row: Row): SourceEntry {
  return {
    id: String(row.id),
    name: readText(row.name),
    sessionNamespace: readText(row.session_namespace) ?? DEFAULT_SESSION_NAMESPACE,
    projectId: readText(row.project_id),
    localProjectId: readText(row.local_project_id),
    updatedAt: readTime(row.updated_at),
    isDeleted: Boolean(row.deleted_at),
  };
}

function toChat(row: Row): SourceChat {
  const fields = typeof row.ext === 'string' ? parseJson(row.ext) : undefined;
  const ext = isRecord(fields) ? fields : {};
  return {
    ...toEntry(row),
    isIm: row.chat_type === 'im',
    isCron: Boolean(ext.isCronChat),
    isArchived: Boolean(row.archived_at),
    parentChatId: readText(ext.startedByChatId),
  };
}

function toTask(row: Row): SourceTask {
  return {
    ...toEntry(row),
    sourceChatId: readText(row.source_chat_id),
    sourceSubChatId: readText(row.source_sub_chat_id),
  };
}
