import { Slots } from '#shared/async/slots.ts';
import { CloudTaskError, type CloudTaskErrorCode } from '../connection/cloud-task-error.ts';

/** A file on its way from another computer of the user, as the cloud reports it. */
export interface ArtifactTransfer {
  id: string;
  state: 'PENDING' | 'READY' | 'FAILED' | 'EXPIRED' | 'CANCELLED';
  error?: { reason?: string };
  /** Set once the file is ready. */
  content?: { size: number; sha256?: string };
}

/** The whole process transfers this many files at once. */
const slots = new Slots({ concurrency: 4 });

/** Waits for a slot and returns its release function. */
export async function acquireSlot(signal: AbortSignal): Promise<() => void> {
  await slots.acquire(signal).catch(() => {
    throw new CloudTaskError('STALE_CONTEXT');
  });
  return () => slots.release();
}

const codesByState = new Map<string, CloudTaskErrorCode>([
  ['EXPIRED', 'ARTIFACT_EXPIRED'],
  ['CANCELLED', 'ARTIFACT_CANCELLED'],
]);

const codesByReason = new Map<string | undefined, CloudTaskErrorCode>([
  ['SESSION_BUSY', 'TASK_BUSY'],
  ['FILE_NOT_FOUND', 'NOT_FOUND'],
  ['INVALID_PATH', 'ARTIFACT_INVALID_PATH'],
  ['FILE_CHANGED', 'ARTIFACT_FILE_CHANGED'],
  ['ARTIFACT_TOO_LARGE', 'ARTIFACT_TOO_LARGE'],
  ['UNSUPPORTED_OPERATION', 'CAPABILITY_UNAVAILABLE'],
  ['INTEGRITY_CHECK_FAILED', 'ARTIFACT_INTEGRITY_FAILED'],
]);

/** Returns why a transfer has failed. */
export function transferError({
  state,
  error,
}: Pick<ArtifactTransfer, 'state' | 'error'>): CloudTaskErrorCode {
  return codesByState.get(state) ?? codesByReason.get(error?.reason) ?? 'ARTIFACT_UPLOAD_FAILED';
}
