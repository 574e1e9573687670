import type Database from 'better-sqlite3';
import { createRecordId } from '../db/columns.ts';
import { prepared } from '../db/database.ts';
import { isScopedSource, scopeSource } from './import-records.ts';

interface SharedRecord {
  sourceInstance: string;
  sourceId: string;
  targetId: string;
  createdAt: number;
  importedAt: number | null;
}

const chatsOfOwner = 'SELECT id FROM chats WHERE identity_key = $owner';
const tasksOfOwner = 'SELECT id FROM scheduled_tasks WHERE identity_key = $owner';
const ownedTargets = {
  chat: chatsOfOwner,
  sub_chat: `SELECT id FROM sub_chats WHERE chat_id IN (${chatsOfOwner})`,
  scheduled_task: tasksOfOwner,
  scheduled_run: `SELECT id FROM task_run_logs WHERE task_id IN (${tasksOfOwner})`,
};

/**
 * Copies the import records of shared data whose chats and schedules belong to the identity by now, so that importing from
 * the same program again does not double them. `source` is the database of the shared data. Call it in the transaction that
 * hands the rows over.
 */
export function claimImportRecords(source: Database.Database, owner: string): void {
  const hasRecords = source
    .prepare("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = 'data_import_records'")
    .get();
  if (!hasRecords) return;
  const find = source.prepare<[string], SharedRecord>(
    `SELECT source_instance AS sourceInstance, source_id AS sourceId, target_id AS targetId,
       created_at AS createdAt, imported_at AS importedAt
     FROM data_import_records WHERE capability = 'tasks' AND state = 'committed' AND entity_type = ?`,
  );
  const insert = prepared(
    `INSERT OR IGNORE INTO data_import_records
       (id, source_instance, capability, entity_type, source_id, target_id, state, created_at, imported_at)
     VALUES ($id, $sourceInstance, 'tasks', $entityType, $sourceId, $targetId, 'committed', $createdAt, $importedAt)`,
  );
  for (const [entityType, query] of Object.entries(ownedTargets)) {
    const owned = new Set(
      prepared<{ id: string }>(query)
        .all({ owner })
        .map(({ id }) => id),
    );
    for (const record of find.all(entityType)) {
      if (isScopedSource(record.sourceInstance) || !owned.has(record.targetId)) continue;
      const sourceInstance = scopeSource(record.sourceInstance, owner);
      insert.run({ ...record, id: createRecordId(), entityType, sourceInstance });
    }
  }
}
