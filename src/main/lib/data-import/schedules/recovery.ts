import { eq } from 'drizzle-orm';
import type { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import type { IdentityCronRepository } from '#main/lib/scheduled-tasks/task-repository.ts';
import type { ImportedScheduledRun } from '../workflow/types.ts';

/** A run that an earlier import has written. */
interface RecoveryEvidence {
  targetRunId: string;
  runAt: number;
  chatTargetId: string | null;
  subChatTargetId: string | null;
}

/**
 * Returns the runs that earlier imports have written, by the key of their schedule. They lead to a schedule whose own record
 * was lost, for example with a damaged database.
 */
export function collectScheduledTaskRecoveryEvidence(
  records: DataImportRecordRepository,
  sourceInstance: string,
  runs: readonly ImportedScheduledRun[],
): Map<string, RecoveryEvidence[]> {
  const entries = runs.flatMap(({ sourceKey, chatSourceKey, subChatSourceKey }) => [
    { entityType: 'scheduled_run', sourceId: sourceKey },
    ...(chatSourceKey === null ? [] : [{ entityType: 'chat', sourceId: chatSourceKey }]),
    ...(subChatSourceKey === null ? [] : [{ entityType: 'sub_chat', sourceId: subChatSourceKey }]),
  ]);
  const targets = new Map(
    records
      .findBySourceIdentities(sourceInstance, 'tasks', entries)
      .filter(({ state }) => state === 'committed')
      .map(({ entityType, sourceId, targetId }) => [`${entityType}\0${sourceId}`, targetId]),
  );
  const findTarget = (entityType: string, key: string | null) =>
    key === null ? null : targets.get(`${entityType}\0${key}`);
  const evidence = new Map<string, RecoveryEvidence[]>();
  for (const { sourceKey, taskSourceKey, chatSourceKey, subChatSourceKey, runAt } of runs) {
    const targetRunId = findTarget('scheduled_run', sourceKey);
    const chatTargetId = findTarget('chat', chatSourceKey);
    const subChatTargetId = findTarget('sub_chat', subChatSourceKey);
    if (!targetRunId || chatTargetId === undefined || subChatTargetId === undefined) continue;
    const entry = { targetRunId, runAt, chatTargetId, subChatTargetId };
    evidence.set(taskSourceKey, [...(evidence.get(taskSourceKey) ?? []), entry]);
  }
  return evidence;
}

/** Returns the one schedule to which all runs belong, or undefined if that is uncertain. */
export function findDefinitionForRecovery(
  tasks: IdentityCronRepository,
  evidence: readonly RecoveryEvidence[],
): string | undefined {
  const found = new Set<string>();
  for (const { targetRunId, runAt, chatTargetId, subChatTargetId } of evidence) {
    const run = getDatabase()
      .select()
      .from(taskRunLogs)
      .where(eq(taskRunLogs.id, targetRunId))
      .get();
    if (!run) continue;
    const isSame =
      run.runAt === runAt && run.chatId === chatTargetId && run.subChatId === subChatTargetId;
    if (!isSame || !tasks.find(run.taskId)) return undefined;
    found.add(run.taskId);
  }
  return found.size === 1 ? [...found][0] : undefined;
}
