import { eq } from 'drizzle-orm';
import { parseExt, updateSubChatExt } from '#main/lib/data/chats/ext.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import {
  CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  SESSION_HISTORY_RECOVERY_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import type { ApiError } from '#shared/messages/api-error.ts';

interface FailureStreak {
  /** Of the failures that it counts. */
  fingerprint: string;
  count: number;
}

/** The model cannot take the history as it is. */
const poisoningCodes = new Set<number>([
  400,
  422,
  80411,
  80412,
  80413,
  80414,
  CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  SESSION_HISTORY_RECOVERY_ERROR_CODE,
]);
/** So many equal failures in a row that nobody can explain are the session's fault. */
const longestStreak = 3;

/** Whether every further turn of the session would fail as this one did. */
export function isSessionPoisoningCandidate({
  errorCode,
  failureReason,
}: Pick<ApiError, 'errorCode' | 'failureReason'>): boolean {
  return failureReason === undefined
    ? poisoningCodes.has(errorCode)
    : failureReason === 'context-length-exceeded';
}

/** Notes how a turn has failed. True when the next one should begin with a new session. */
export function recordTurnFailure(subChatId: string, failure: ApiError): boolean {
  if (isSessionPoisoningCandidate(failure)) return true;
  if (failure.failureKind !== 'unknown') return false;
  const { failureFingerprint: fingerprint } = failure;
  return recordUnknownFailureStreak({ subChatId, fingerprint }) >= longestStreak;
}

/** Answers how many failures of that kind have now come in a row. */
export function recordUnknownFailureStreak(failure: {
  subChatId: string;
  fingerprint: string;
}): number {
  const { subChatId, fingerprint } = failure;
  assertSubChatIdentityAccess(subChatId);
  let count = 0;
  updateSubChatExt(subChatId, (ext) => {
    const last = ext.unknownFailureStreak as FailureStreak | undefined;
    count = last?.fingerprint === fingerprint ? last.count + 1 : 1;
    ext.unknownFailureStreak = { fingerprint, count } satisfies FailureStreak;
  });
  return count;
}

/** After a turn that went well, and when a new session has begun. */
export function clearUnknownFailureStreak(subChatId: string): void {
  assertSubChatIdentityAccess(subChatId);
  const isIt = eq(subChats.id, subChatId);
  const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(isIt).get();
  if (!parseExt(row?.ext).unknownFailureStreak) return;
  updateSubChatExt(subChatId, (ext) => delete ext.unknownFailureStreak);
}
