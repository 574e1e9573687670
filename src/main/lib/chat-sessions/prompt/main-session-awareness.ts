import { cleanupHostAwarenessForDelete } from '#main/lib/memory/reminders/delete-cleanup.ts';
import { rebuildHostAwarenessReminder } from '#main/lib/memory/reminders/host-awareness.ts';
import { getAwarenessSinkCoordinator } from '#main/lib/memory/review-sink/review-sink.ts';
import { neutralizeHostTags } from './host-tags.ts';

/** Returns what a compacted session has to be told again, or "". */
export async function rebuildMainSessionAwarenessReminder(subChatId: string): Promise<string> {
  return neutralizeHostTags((await rebuildHostAwarenessReminder(subChatId)) ?? '');
}

/** Forgets what deleted conversations have noted. Call it once their runtimes are closed. */
export async function cleanupMainSessionAwarenessForDelete(
  subChatIds: readonly string[],
): Promise<void> {
  // A review that is still running would otherwise remember the conversation again.
  for (const subChatId of subChatIds) getAwarenessSinkCoordinator().resetSession(subChatId);
  await cleanupHostAwarenessForDelete(subChatIds);
}
