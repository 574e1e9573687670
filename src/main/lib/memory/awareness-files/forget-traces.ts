import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { deleteNudgeLogsOf } from '../nudges/nudge-log.ts';
import { removeFromBackups } from '../store/reflection-backup.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';

const log = createCategoryLogger('Memory');

/** Removes texts that the user has deleted from the journal, the backups and the search index as well. */
export async function forgetTraces(texts: readonly string[]): Promise<void> {
  if (texts.length === 0) return;
  try {
    deleteNudgeLogsOf(texts);
    await removeFromBackups(DEFAULT_AGENT_NAME, texts);
    await MemorySearchService.getInstance().eraseDeletedText();
  } catch (error) {
    // The memory itself has changed, so the user's edit has succeeded.
    log.error('Failed to remove the traces of deleted memory', { error: errorMessage(error) });
  }
}
