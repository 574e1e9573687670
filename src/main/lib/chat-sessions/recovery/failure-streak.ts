import { eq } from 'drizzle-orm';
import { parseExt, updateSubChatExt } from '#main/lib/data/chats/ext.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import type { ApiError } from '#shared/messages/api-error.ts';

interface FailureStreak {
  /** Of the failures that it counts. */
  fingerprint: string;
  count: number;
}

/** So many equal failures in a row that nobody can explain are the session's fault. */
const longestStreak = 3;

/**
 * Notes how a turn has failed. True when the engine's session is to blame: every further turn in it would
 * fail as well, so the next one should begin with a new session.
 */
export function recordTurnFailure(
  subChatId: string,
  { failureKind = 'unknown', failureFingerprint: fingerprint }: ApiError,
): boolean {
  if (failureKind === 'context-window-exceeded') return true;
  if (failureKind !== 'unknown') return false;
  assertSubChatIdentityAccess(subChatId);
  let count = 0;
  updateSubChatExt(subChatId, (ext) => {
    const last = ext.unknownFailureStreak as FailureStreak | undefined;
    count = last?.fingerprint === fingerprint ? last.count + 1 : 1;
    ext.unknownFailureStreak = { fingerprint, count } satisfies FailureStreak;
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
