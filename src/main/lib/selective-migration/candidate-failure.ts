import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { isClaimCancellation } from './claim-cancellation.ts';

const maxVisitedErrors = 16;

/** The first row that matches an error's code or message gives its reason. */
const failureReasons: [pattern: RegExp, reason: string][] = [
  [/^(?:ENOSPC|EDQUOT|SQLITE_FULL|IMPORT_DISK_FULL|WORKSPACE_INSUFFICIENT_SPACE)$/, 'DISK_FULL'],
  [/^(?:EACCES|EPERM|EROFS|SQLITE_READONLY\w*)$/, 'PERMISSION_DENIED'],
  [
    /^(?:EBUSY|SQLITE_(?:BUSY|LOCKED)\w*|SOURCE_DATABASE_LOCKED|IMPORT_ALREADY_RUNNING)$/,
    'SOURCE_BUSY',
  ],
  [
    /^(?:SQLITE_CORRUPT\w*|SQLITE_NOTADB|SOURCE_DATABASE_DAMAGED|SELECTIVE_SOURCE_DATABASE_INVALID)$/,
    'DATABASE_DAMAGED',
  ],
  [/^ETIMEDOUT$/, 'TIMEOUT'],
  [/^(?:EIO|SQLITE_IOERR\w*)$/, 'IO_ERROR'],
  [/^BATCH_(?:ITEM_TOO_LARGE|CAPACITY_EXCEEDED)$/, 'CAPACITY_EXCEEDED'],
  [/^CLAIM_(?=\w*$)\w*UNSAFE/, 'SOURCE_UNSAFE'],
  [/^(?:BATCH|CLAIM|SELECTIVE)_\w+_(?:CHANGED|CONFLICT)$/, 'DATA_CONFLICT'],
];

/** Lists, by error message, the error codes that name a more precise cause. */
const preciseCauses = new Map([
  [
    'CLAIM_SOURCE_UNSAFE',
    ['CLAIM_SOURCE_ROOT_UNSAFE', 'CLAIM_SOURCE_LINK_BROKEN', 'CLAIM_SOURCE_LINK_CYCLE'],
  ],
  [
    'CLAIM_CHANNEL_SOURCE_SCHEMA_UNSUPPORTED',
    ['CLAIM_CHANNEL_TABLE_MISSING', 'CLAIM_CHANNEL_COLUMN_MISSING'],
  ],
]);

/** Refines a general reason by the error's message. */
const diagnosticReasons = new Map([
  ['BATCH_SOURCE_CHANGED', 'SOURCE_FILE_CHANGED'],
  ['CLAIM_BACKUP_CONFLICT', 'BACKUP_CONFLICT'],
  ['CLAIM_BACKUP_REQUIRED', 'BACKUP_MISSING'],
  ['CLAIM_BOOTSTRAP_LEDGER_CONFLICT', 'LEDGER_CONFLICT'],
  ['CLAIM_SOURCE_ROOT_CHANGED', 'SOURCE_ROOT_CHANGED'],
  ['SELECTIVE_EXCLUSIVE_LOCK_REQUIRED', 'EXCLUSIVE_LOCK_LOST'],
  ['SELECTIVE_PLAN_CONFLICT', 'PLAN_CONFLICT'],
  ['SELECTIVE_TARGET_MISSING', 'TARGET_MISSING'],
]);

/** Returns the reason of the first recognized error, searching aggregate members and causes breadth-first. */
export function selectiveCandidateFailure(error: unknown): string {
  // Iterating a set also visits the entries that are added on the way, each of them once.
  const queue = new Set([error]);
  for (const current of queue) {
    const reason = classify(current);
    if (reason) return reason;
    for (const nested of nestedErrors(current)) {
      if (queue.size < maxVisitedErrors) queue.add(nested);
    }
  }
  return 'UNEXPECTED_ERROR';
}

/** Returns the reason for telemetry, which is more precise than the failure reason where the error allows. */
export function selectiveCandidateDiagnosticFailure(error: unknown): string {
  const message = errorMessage(error);
  const code = errorCode(error) ?? '';
  if (message === 'CLAIM_FILE_STAT_TIMEOUT' && code === 'ETIMEDOUT')
    return 'FILESYSTEM_STAT_TIMEOUT';
  if (preciseCauses.get(message)?.includes(code)) return code.slice('CLAIM_'.length);
  const reason = selectiveCandidateFailure(error);
  if (reason !== 'DATA_CONFLICT' && reason !== 'UNEXPECTED_ERROR') return reason;
  return diagnosticReasons.get(message) ?? reason;
}

function classify(error: unknown): string | undefined {
  if (!(error instanceof Error)) return undefined;
  if (isClaimCancellation(error)) return 'CANCELLED';
  const words = [errorCode(error) ?? '', error.message];
  return failureReasons.find(([pattern]) => words.some((word) => pattern.test(word)))?.[1];
}

function nestedErrors(error: unknown): unknown[] {
  const members: unknown[] = error instanceof AggregateError ? error.errors : [];
  return isRecord(error) && error.cause !== undefined ? [...members, error.cause] : members;
}
