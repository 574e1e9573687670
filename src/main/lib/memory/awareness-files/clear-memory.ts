import { memoryTargetSchema } from '#shared/memory/memory-records.ts';
import { cloudMemory } from '../cloud-memory.ts';
import { getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { agentWriteStarting, awarenessActivityCommitted } from '../memory-events.ts';
import { awarenessMutationJobLock } from '../mutation-lock.ts';
import { clearNudgeLogs } from '../nudges/nudge-log.ts';
import { removeBackups } from '../store/reflection-backup.ts';
import { clearSavedStates } from '../reminders/bootstrap-hash-tracker.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { listDailyNotes, updateDailyNote } from '../tools/daily-notes.ts';
import { editEntries } from './entry-list.ts';

/** Deletes all that was remembered, with its journal and index. The persona and the instructions stay. */
export async function clearMemory(): Promise<void> {
  // A running reflection would bring entries back while it undoes its changes.
  agentWriteStarting.emit();
  await awarenessMutationJobLock.runExclusive(DEFAULT_AGENT_NAME, async () => {
    await cloudMemory.projections.get(DEFAULT_AGENT_NAME)?.writer?.clear();
    for (const target of memoryTargetSchema.options) await editEntries(target, () => []);
    for (const date of await listDailyNotes()) await updateDailyNote(date, () => '');
    await getCloudMemoryAccess().forgetCopies?.(DEFAULT_AGENT_NAME);
    await removeBackups(DEFAULT_AGENT_NAME);
    await clearSavedStates(DEFAULT_AGENT_NAME);
    clearNudgeLogs();
  });
  const search = MemorySearchService.getInstance();
  search.markDirty();
  await search.eraseDeletedText();
  awarenessActivityCommitted.emit({ type: 'memory_deleted' });
}
