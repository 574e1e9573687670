import type Database from 'better-sqlite3';
import type { ImportSourceProject } from '#shared/data-import/records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import {
  columnOrNull,
  type ForeignRow,
  listColumns,
  readProjectedRows,
  readId,
  readText,
  readTime,
} from '../foreign-data/read-rows.ts';
import { MARLO_UNASSIGNED_PROJECT_ID } from './marlo-format.ts';

export interface MarloProject {
  id: string;
  name: string;
  /** The project's folder, relative to that of the workspaces or absolute. */
  root: string;
  isDefault: boolean;
  isActive: boolean;
  updatedAt: number;
}

/** A conversation that can be imported. */
export interface MarloSession {
  id: string;
  name: string | null;
  project: MarloProject | undefined;
  /** The folder that it worked in, relative to that of the workspaces or absolute. */
  workspacePath: string;
  createdAt: number | null;
  updatedAt: number | null;
}

const privacyFlags = ['incognito', 'is_incognito', 'isIncognito'];
const automationFlags = ['is_automation_task', 'isAutomationTask'];
const automationIds = [
  'cron_job_id',
  'cronJobId',
  'cron_run_job_id',
  'cronRunJobId',
  'automation_origin_job_id',
  'automationOriginJobId',
];
const automationPrefixes = ['cron-task:', 'cron-run:', 'automation-session:'];

/** Lists the sessions that have messages, apart from private ones and those of Marlo's automations. */
export function listMarloSessions(database: Database.Database): MarloSession[] {
  const projects = new Map(listProjects(database).map((project) => [project.id, project]));
  const tasks = new Map<string, ForeignRow>();
  const excluded = new Set<string>();
  for (const task of listTasks(database)) {
    const id = readId(task.sessionId) ?? '';
    tasks.set(id, task);
    // Several tasks can share a session, which is private if one of them is.
    if (marloSessionExclusionReason(id, readText(task.metadata)) !== null) excluded.add(id);
  }
  return listConversationIds(database).flatMap((id) => {
    const task = tasks.get(id);
    if (excluded.has(id) || marloSessionExclusionReason(id, null) !== null) return [];
    const project = projects.get(readText(task?.projectId) ?? '');
    const createdAt = readTime(task?.createdAt);
    return {
      id,
      name: readText(task?.name),
      project: project?.isActive ? project : undefined,
      workspacePath: readText(task?.workspacePath) ?? '',
      createdAt,
      updatedAt: readTime(task?.updatedAt) ?? createdAt,
    };
  });
}

/** Counts the sessions of each project, with an entry for those that have none. */
export function groupMarloSessionsByProject(
  sessions: readonly MarloSession[],
): ImportSourceProject[] {
  const groups = new Map<string, ImportSourceProject>();
  const byUse = sessions.toSorted(
    (a, b) => (b.project?.updatedAt ?? 0) - (a.project?.updatedAt ?? 0),
  );
  for (const { project } of byUse) {
    const projectId = project?.id ?? MARLO_UNASSIGNED_PROJECT_ID;
    const taskCount = (groups.get(projectId)?.taskCount ?? 0) + 1;
    const group = { projectId, name: project?.name ?? '', taskCount };
    groups.set(projectId, project ? group : { ...group, unassigned: true });
  }
  return [...groups.values()];
}

/** Returns why a session is never imported, or null. */
export function marloSessionExclusionReason(
  sessionId: string,
  metadataJson: string | null,
): 'privacy' | 'automation' | null {
  const parsed = parseJson(metadataJson ?? '');
  const metadata = isRecord(parsed) ? parsed : {};
  const has = (keys: readonly string[]) => keys.some((key) => Boolean(metadata[key]));
  if (has(privacyFlags)) return 'privacy';
  const isAutomation =
    has([...automationFlags, ...automationIds]) ||
    automationPrefixes.some((prefix) => sessionId.startsWith(prefix));
  return isAutomation ? 'automation' : null;
}

export function listProjects(database: Database.Database): MarloProject[] {
  const columns = [
    'local_project_id',
    'name',
    'project_root',
    'is_default',
    'status',
    'updated_at',
  ];
  return readProjectedRows(database, 'managed_projects', columns).flatMap((row) => {
    const id = readText(row.local_project_id);
    if (id === null) return [];
    return {
      id,
      name: readText(row.name) ?? '',
      root: readText(row.project_root) ?? '',
      isDefault: Boolean(row.is_default),
      isActive: row.status === 'active',
      updatedAt: readTime(row.updated_at) ?? 0,
    };
  });
}

/** Lists the tasks with the id of their session, which older ones share. Columns that the table lacks are null. */
function listTasks(database: Database.Database): ForeignRow[] {
  const present = listColumns(database, 'tasks');
  if (present.length === 0) return [];
  const column = (name: string) => columnOrNull(present, name);
  const query = `SELECT coalesce(nullif(${column('session_id')}, ''), ${column('id')}) AS sessionId,
    ${column('local_project_id')} AS projectId, ${column('name')} AS name, ${column('metadata_json')} AS metadata,
    ${column('workspace_path')} AS workspacePath, ${column('created_at')} AS createdAt,
    ${column('last_active_at')} AS updatedAt FROM tasks`;
  return database.prepare(query).all() as ForeignRow[];
}

/** Returns the sessions that have messages. Those without any may have visible text in an older table. */
function listConversationIds(database: Database.Database): string[] {
  const hasOlderTable = listColumns(database, 'spark_agui_message').length > 0;
  const older = "UNION SELECT conversation_id FROM spark_agui_message WHERE trim(content) <> ''";
  const query = `SELECT session_id FROM spark_session WHERE session_id IN
    (SELECT session_id FROM import_messages ${hasOlderTable ? older : ''})`;
  return database
    .prepare(query)
    .pluck()
    .all()
    .flatMap((id) => readId(id) ?? []);
}
