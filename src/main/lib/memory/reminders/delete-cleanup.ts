import { inArray } from 'drizzle-orm';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorName } from '#shared/errors.ts';
import { getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { deleteDailyNudgeLogs } from '../nudges/nudge-log.ts';
import { MemorySearchService } from '../search/memory-search-service.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { getDailyNoteId, removeChatBlocks } from '../tools/daily-notes.ts';
import { removeSavedStates } from './bootstrap-hash-tracker.ts';
import { forgetInCloudMemory } from './cloud-removals.ts';
import { resetHostAwarenessRuntime } from './host-awareness.ts';

const log = createCategoryLogger('AwarenessCleanup');

/**
 * Forgets what the conversations have noted. Call it while their rows still exist. It throws only if one of them
 * belongs to another identity.
 */
export async function cleanupHostAwarenessForDelete(subChatIds: readonly string[]): Promise<void> {
  if (subChatIds.length === 0) return;
  const scope = requireChatIdentityScope();
  for (const subChatId of subChatIds) assertSubChatIdentityAccess(subChatId, scope);
  for (const subChatId of subChatIds) resetHostAwarenessRuntime(subChatId);
  try {
    const rows = getDatabase()
      .select({ id: subChats.id, chatId: subChats.chatId, sessionId: subChats.sessionId })
      .from(subChats)
      .where(inArray(subChats.id, [...subChatIds]))
      .all();
    const chatIds = [...new Set(rows.map(({ chatId }) => chatId))];
    await removeSavedStates(
      DEFAULT_AGENT_NAME,
      rows.flatMap(({ sessionId }) => sessionId ?? []),
    );
    if (chatIds.length > 0) {
      // Deletions that were cut off go on right after the start, when the cloud memory is still opening.
      await getCloudMemoryAccess().whenReady?.(DEFAULT_AGENT_NAME);
      forgetInCloudMemory(rows.map(({ id, chatId }) => getDailyNoteId(chatId, id)));
      deleteDailyNudgeLogs(subChatIds);
      if (await removeChatBlocks(chatIds)) {
        const search = MemorySearchService.getInstance();
        search.markDirty();
        await search.eraseDeletedText();
      }
    }
    log.info('Awareness cleanup for deleted chat completed', {
      subChats: subChatIds.length,
      chats: chatIds.length,
    });
  } catch (error) {
    log.warn('Failed to cleanup memory blocks for deleted chat (non-blocking)', {
      errorName: errorName(error),
    });
  }
}
