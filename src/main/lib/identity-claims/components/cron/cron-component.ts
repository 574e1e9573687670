import { eq } from 'drizzle-orm';
import { rawMetadataWrite } from '#main/lib/data/db/metadata-write.ts';
import { scheduledTasks } from '#main/lib/data/scheduled-tasks/schema.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { parseJson } from '#shared/json.ts';
import { ClaimedTable, type ClaimRow } from '../claimed-table.ts';
import type { ClaimItem, IdentityClaim, OpenClaimComponent } from '../component.ts';
import { claimedFolders } from '../workspaces/claimed-folders.ts';
import { getProjectMapping } from '../workspaces/project-mapping.ts';
import { filterCronSourceChats, validateCronSource } from './cron-source.ts';

/** Takes over the scheduled tasks with the history of their runs. Occurrences of the meantime count as missed. */
export const openCronComponent: OpenClaimComponent = async (claim) => {
  const { source, database, taskIds, isDirect } = claim;
  const toTable = (name: string) => new ClaimedTable(name, source.database, database.$client);
  const taskTable = toTable('scheduled_tasks');
  const runTable = toTable('task_run_logs');
  const ids = JSON.stringify([...taskIds]);
  const read = (table: ClaimedTable, column: string): ClaimRow[] =>
    table.read(`WHERE ${column} IN (SELECT value FROM json_each(?)) ORDER BY id`, ids);
  const rows = validateCronSource(
    { scheduled_tasks: read(taskTable, 'id'), task_run_logs: read(runTable, 'task_id') },
    { scheduled_tasks: taskTable.columns, task_run_logs: runTable.columns },
  );
  const tasks = rows.scheduled_tasks;
  if (tasks.length === 0) return null;
  const runsOf = new Map<unknown, ClaimRow[]>(tasks.map(({ id }) => [id, []]));
  for (const run of rows.task_run_logs) runsOf.get(run.task_id)!.push(run);
  const items = tasks.map((task): ClaimItem => ({
    sourceKey: `scheduled_tasks/${String(task.id)}`,
    digest: jsonDigest([task, runsOf.get(task.id)]),
  }));
  return {
    items,
    copiedBytes: 0,
    async prepare() {},
    verify: async () => [],
    commit() {
      const insertRun = runTable.insertInto(database.$client);
      for (const task of tasks) {
        writeTask(claim, taskTable, convertTask(claim, task));
        if (isDirect) continue;
        for (const run of runsOf.get(task.id)!) {
          insertRun({ ...run, ...ownLinks(claim, run, 'chat_id', 'sub_chat_id') });
        }
      }
      return items;
    },
  };
};

function convertTask(claim: IdentityClaim, task: ClaimRow): ClaimRow {
  const { workspaces, projects } = getProjectMapping(claim);
  const payload = claimedFolders(claim).move(parseJson(String(task.payload)));
  return {
    ...task,
    ...ownLinks(claim, task, 'source_chat_id', 'source_sub_chat_id'),
    identity_key: claim.identityKey,
    payload: payload === undefined ? task.payload : JSON.stringify(payload),
    project_id: workspaces.get(task.project_id) ?? null,
    local_project_id: projects.get(task.local_project_id) ?? null,
    active_run_id: null,
    running_at: null,
  };
}

/** Returns the columns that link a row to a chat and a conversation, without links to those of others. */
function ownLinks(
  { database, identityKey }: IdentityClaim,
  row: ClaimRow,
  chatColumn: string,
  subChatColumn: string,
): ClaimRow {
  const links = filterCronSourceChats(database.$client, identityKey, {
    chatId: row[chatColumn] as string | null,
    subChatId: row[subChatColumn] as string | null,
  });
  return { [chatColumn]: links.chatId, [subChatColumn]: links.subChatId };
}

function writeTask(
  { database, isDirect }: IdentityClaim,
  table: ClaimedTable,
  row: ClaimRow,
): void {
  const { $client } = database;
  const write = isDirect ? table.updateIn($client) : table.insertInto($client);
  rawMetadataWrite(database, 'scheduledTasks', () => {
    write(row);
    const byId = eq(scheduledTasks.id, String(row.id));
    return database.select().from(scheduledTasks).where(byId).all();
  });
}
