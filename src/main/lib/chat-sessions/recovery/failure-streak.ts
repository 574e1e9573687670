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

interface ApiErrorStreak {
  count: number;
  /** The code of the latest error. */
  errorCode: number;
}

interface FailureStreak {
  fingerprint: string;
  count: number;
}

/** These codes mean that the model rejects the history itself. */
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
/** The legacy engine reports a history that it cannot send with these codes. */
const legacyPoisoningCodes = new Set<number | undefined>([400, 413, 422]);
/** This many equal unclassified failures in a row are blamed on the session. */
const maxUnknownFailures = 3;

interface FailureDescription {
  failureContract?: string;
  errorCode?: number;
  failureReason?: string;
}

/** Returns true if every further turn on the same engine session would fail in the same way. */
export function isSessionPoisoningCandidate(failure: number | FailureDescription): boolean {
  if (typeof failure === 'number') return poisoningCodes.has(failure);
  const { failureContract, errorCode, failureReason } = failure;
  if (failureContract === 'zezezizi-legacy-v1') return legacyPoisoningCodes.has(errorCode);
  if (failureReason !== undefined) return failureReason === 'context-length-exceeded';
  return errorCode !== undefined && poisoningCodes.has(errorCode);
}

/** Counts the failure. Returns true if the next turn should start a new engine session. */
export function recordTurnFailure(subChatId: string, failure: ApiError): boolean {
  assertSubChatIdentityAccess(subChatId);
  updateSubChatExt(subChatId, (ext) => {
    const last = ext.apiErrorStreak as ApiErrorStreak | undefined;
    const streak: ApiErrorStreak = { count: (last?.count ?? 0) + 1, errorCode: failure.errorCode };
    ext.apiErrorStreak = streak;
  });
  if (isSessionPoisoningCandidate(failure)) return true;
  if (failure.failureKind !== 'unknown') {
    clearUnknownFailureStreak(subChatId);
    return false;
  }
  const { failureFingerprint: fingerprint } = failure;
  return recordUnknownFailureStreak({ subChatId, fingerprint }) >= maxUnknownFailures;
}

/** Returns how many failures with this fingerprint have now occurred in a row. */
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

/** Removes both streaks, after a successful turn or a session reset. */
export function clearApiErrorStreak(subChatId: string): void {
  clearStreaks(subChatId, ['apiErrorStreak', 'unknownFailureStreak']);
}

export function clearUnknownFailureStreak(subChatId: string): void {
  clearStreaks(subChatId, ['unknownFailureStreak']);
}

function clearStreaks(subChatId: string, fields: readonly string[]): void {
  assertSubChatIdentityAccess(subChatId);
  const hasId = eq(subChats.id, subChatId);
  const row = getDatabase().select({ ext: subChats.ext }).from(subChats).where(hasId).get();
  const stored = parseExt(row?.ext);
  if (!fields.some((field) => field in stored)) return;
  updateSubChatExt(subChatId, (ext) => {
    for (const field of fields) delete ext[field];
  });
}
