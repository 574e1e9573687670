import { eq } from 'drizzle-orm';
import { parseExt, updateSubChatExt } from '#main/lib/data/chats/ext.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ApiError, FailureKind } from '#shared/messages/api-error.ts';

interface FailureStreak {
  /** Of the failures that it counts. */
  errorMessage: string;
  count: number;
}

/** The model cannot take the history as it is. */
const historyFailures: readonly FailureKind[] = ['context-window-exceeded', 'invalid-request'];
/** So many equal failures in a row that nobody can explain are the session's fault. */
const longestStreak = 3;

/**
 * Notes how a turn has failed. True when the engine's session is to blame: every further turn in it would
 * fail as well, so the next one should begin with a new session.
 */
export function recordTurnFailure(
  subChatId: string,
  { failureKind, errorMessage }: Pick<ApiError, 'failureKind' | 'errorMessage'>,
): boolean {
  if (historyFailures.includes(failureKind)) return true;
  if (failureKind !== 'unknown') return false;
  assertSubChatIdentityAccess(subChatId);
  let count = 0;
  updateSubChatExt(subChatId, (ext) => {
    const last = ext.unknownFailureStreak as FailureStreak | undefined;
    count = last?.errorMessage === errorMessage ? last.count + 1 : 1;
    ext.unknownFailureStreak = { errorMessage, count } satisfies FailureStreak;
  });
  return count >= longestStreak;
}

/** After a turn that went well, and when a new session has begun. */
export function clearFailureStreak(subChatId: string): void {
  assertSubChatIdentityAccess(subChatId);
  const isIt = eq(subChats.id, subChatId);
  const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(isIt).get();
  if (!parseExt(row?.ext).unknownFailureStreak) return;
  updateSubChatExt(subChatId, (ext) => delete ext.unknownFailureStreak);
}
