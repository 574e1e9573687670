import type { BatchDurability } from '#main/lib/system/batch-processing/durable-batches.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { ClaimComponentName } from '../claim-records.ts';
import type { ClaimAttempt } from '../ledger/claim-ledger.ts';
import type { ClaimFileOperation, ClaimPermit, ClaimPermitAuthority } from './permit-authority.ts';

interface FileOperationOptions {
  permits: ClaimPermitAuthority;
  permit: ClaimPermit;
  component: ClaimComponentName;
  /** The attempt that the component works for. */
  expected: Pick<ClaimAttempt, 'jobId' | 'identityKey' | 'attemptId'>;
  durability: Pick<BatchDurability, 'assertExclusive'>;
  /** Throws once the component's work is no longer wanted. */
  assertCurrent: () => void;
}

/** Opens a file operation that ends with its component's work too. Returns null if the component has no files. */
export function openClaimFileOperation({
  permits,
  permit,
  component,
  expected,
  durability,
  assertCurrent,
}: FileOperationOptions): ClaimFileOperation | null {
  assertCurrent();
  const operation = permits.beginFileOperation(permit, component, durability);
  if (!operation) return null;
  const { attempt } = operation;
  const check = (): void => {
    assertCurrent();
    if (permits.signal.aborted) throw new IdentityClaimError('CLAIM_INTERRUPTED');
    if (attempt.jobId !== expected.jobId || attempt.identityKey !== expected.identityKey) {
      throw new IdentityClaimError('CLAIM_OWNER_MISMATCH');
    }
    if (attempt.attemptId !== expected.attemptId)
      throw new IdentityClaimError('CLAIM_ATTEMPT_STALE');
  };
  const around = (assert: () => void) => (): void => {
    check();
    try {
      assert();
    } finally {
      check();
    }
  };
  try {
    check();
  } catch (error) {
    operation.close();
    throw error;
  }
  return Object.freeze({
    attempt,
    assertLive: around(() => operation.assertLive()),
    assertBoundary: around(() => operation.assertBoundary()),
    close: () => operation.close(),
  });
}
