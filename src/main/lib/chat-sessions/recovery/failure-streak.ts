import * as z from 'zod';
import {
  defineSubChatField,
  updateSubChatFields,
} from '#main/lib/data/chats/core/define-chat-field.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import {
  CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_CONTENT_INSPECTION_ERROR_CODE,
  IMAGE_INPUT_TOO_LARGE_ERROR_CODE,
  SESSION_HISTORY_RECOVERY_ERROR_CODE,
} from '#shared/messages/agent-error-codes.ts';
import type { ApiError } from '#shared/messages/api-error.ts';

const apiErrorStreak = defineSubChatField({
  name: 'apiErrorStreak',
  schema: z.object({
    count: z.number(),
    /** The code of the latest error. */
    errorCode: z.number(),
  }),
  sync: true,
});

const unknownFailureStreak = defineSubChatField({
  name: 'unknownFailureStreak',
  schema: z.object({ fingerprint: z.string(), count: z.number() }),
  sync: true,
});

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
  updateSubChatFields(subChatId, (fields) => {
    const count = (fields.get(apiErrorStreak)?.count ?? 0) + 1;
    fields.set(apiErrorStreak, { count, errorCode: failure.errorCode });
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
  updateSubChatFields(subChatId, (fields) => {
    const last = fields.get(unknownFailureStreak);
    count = last?.fingerprint === fingerprint ? last.count + 1 : 1;
    fields.set(unknownFailureStreak, { fingerprint, count });
  });
  return count;
}

/** Removes both streaks, after a successful turn or a session reset. */
export function clearApiErrorStreak(subChatId: string): void {
  assertSubChatIdentityAccess(subChatId);
  updateSubChatFields(subChatId, (fields) => {
    fields.set(apiErrorStreak, undefined).set(unknownFailureStreak, undefined);
  });
}

export function clearUnknownFailureStreak(subChatId: string): void {
  assertSubChatIdentityAccess(subChatId);
  unknownFailureStreak.write(subChatId, undefined);
}
