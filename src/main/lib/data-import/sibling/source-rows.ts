import type Database from 'better-sqlite3';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { DataImportDomainError } from '#main/lib/data/imports/import-lock.ts';
import { parseCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  type ForeignRow,
  listColumns,
  readId,
  readProjectedRows,
  readText,
  readTime,
} from '../foreign-data/read-rows.ts';
import { assertScheduledTaskDefinition } from '../schedules/definition.ts';
import type { ImportCandidate } from '../workflow/types.ts';
import { readColumns, requiredColumns } from './sibling-format.ts';
import { readSidebarGroups, type SidebarGroup } from './sidebar-groups.ts';

export interface SiblingRows {
  /** The tasks, without those of messaging channels and of scheduled runs. */
  tasks: readonly ForeignRow[];
  /** The chats of scheduled runs. */
  runChats: readonly ForeignRow[];
  subChats: ReadonlyMap<string, readonly ForeignRow[]>;
  /** Deleted ones too, because their runs refer to them. */
  schedules: readonly ForeignRow[];
  damagedSchedules: readonly ForeignRow[];
  runs: readonly ForeignRow[];
  workspacePaths: ReadonlyMap<string, string>;
  /** The projects of the sidebar. */
  localProjects: ReadonlyMap<string, ForeignRow>;
  /** The groups in which early versions sorted tasks, by chat. */
  groups: ReadonlyMap<string, SidebarGroup>;
}

/** Returns what the database lacks, such as "chats.name". Nothing is missing from a version that can be read. */
export function validateTaskSourceSchema(database: Database.Database): string[] {
  return Object.entries(requiredColumns).flatMap(([table, columns]) => {
    const present = listColumns(database, table);
    if (present.length === 0) return [table];
    return columns.filter((name) => !present.includes(name)).map((name) => `${table}.${name}`);
  });
}

/**
 * Reads everything but the messages. `isIncluded` selects the chats, projects and schedules. Throws
 * `SOURCE_DATABASE_INCOMPATIBLE` if the version is too old.
 */
export function readSiblingRows(
  database: Database.Database,
  isIncluded: (row: ForeignRow) => boolean = () => true,
): SiblingRows {
  const missing = validateTaskSourceSchema(database);
  if (missing.length > 0) {
    throw new DataImportDomainError({ code: 'SOURCE_DATABASE_INCOMPATIBLE', missing });
  }
  const read = (table: keyof typeof readColumns) =>
    readProjectedRows(database, table, readColumns[table]).filter(({ id }) => readId(id) !== null);
  const readIncluded = (table: 'chats' | 'local_projects' | 'scheduled_tasks') =>
    read(table).filter(isIncluded);
  const allChats = readIncluded('chats');
  const chats = allChats.filter(isTaskChat);
  const allSchedules = readIncluded('scheduled_tasks').filter((row) => !isOfApplication(row));
  const schedules = allSchedules.filter(isValidScheduledTask);
  const scheduleIds = new Set(schedules.map(({ id }) => id));
  const runs = read('task_run_logs').filter(
    ({ task_id: taskId, run_at: runAt }) => scheduleIds.has(taskId) && readTime(runAt) !== null,
  );
  const runChatIds = new Set(runs.map(({ chat_id: chatId }) => chatId));
  return {
    tasks: chats.filter((chat) => !isCronChat(chat)),
    runChats: chats.filter((chat) => isCronChat(chat) && runChatIds.has(chat.id)),
    subChats: groupByChat(read('sub_chats')),
    schedules,
    damagedSchedules: allSchedules.filter((row) => !row.deleted_at && !schedules.includes(row)),
    runs,
    workspacePaths: toTexts(read('projects'), 'path'),
    localProjects: new Map(
      readIncluded('local_projects')
        .filter(({ deleted_at: deletedAt, name }) => !deletedAt && readText(name) !== null)
        .map((row) => [String(row.id), row]),
    ),
    groups: readSidebarGroups(database, allChats),
  };
}

export function listSiblingCandidates({ tasks, schedules, runs }: SiblingRows): ImportCandidate[] {
  return [
    ...tasks.map((row) => toCandidate('chat', row, row.updated_at ?? row.created_at)),
    ...schedules
      .filter(({ deleted_at: deletedAt }) => !deletedAt)
      .map((row) => toCandidate('scheduled_task', row, row.updated_at ?? row.created_at)),
    ...runs.map((row) => toCandidate('scheduled_run', row, row.run_at)),
  ];
}

function toCandidate(
  entityType: ImportCandidate['entityType'],
  { id }: ForeignRow,
  time: unknown,
): ImportCandidate {
  return { entityType, sourceId: String(id), taskRangeTimestamp: readTime(time) ?? undefined };
}

/** The chats of messaging channels and of applications' agents mean nothing without their channel or application. */
function isTaskChat({ deleted_at: deletedAt, chat_type: type, ext }: ForeignRow): boolean {
  return (
    !deletedAt && (type ?? 'task') === 'task' && !agentExecutionOwner.read({ ext: readText(ext) })
  );
}

/** What an application has written for its own agent must not instruct the user's. */
function isOfApplication({ payload }: ForeignRow): boolean {
  return parseCronPayload(String(payload))?.application !== undefined;
}

function isCronChat({ ext }: ForeignRow): boolean {
  const fields = typeof ext === 'string' ? parseJson(ext) : undefined;
  return isRecord(fields) && (fields.isCronChat === true || fields.isCronChat === 1);
}

function isValidScheduledTask({
  name,
  project_id: projectId,
  schedule,
  payload,
}: ForeignRow): boolean {
  if (readText(name) === null || readText(projectId) === null) return false;
  try {
    assertScheduledTaskDefinition(String(schedule), String(payload));
    return true;
  } catch {
    return false;
  }
}

function groupByChat(subChats: readonly ForeignRow[]): Map<string, ForeignRow[]> {
  const groups = new Map<string, ForeignRow[]>();
  for (const subChat of subChats) {
    const chatId = String(subChat.chat_id);
    const group = groups.get(chatId);
    if (group) group.push(subChat);
    else groups.set(chatId, [subChat]);
  }
  return groups;
}

function toTexts(rows: readonly ForeignRow[], column: string): Map<string, string> {
  return new Map(
    rows.flatMap((row) => {
      const text = readText(row[column]);
      return text === null ? [] : [[String(row.id), text] as const];
    }),
  );
}
