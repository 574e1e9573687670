import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';
import type { SourceSnapshot } from './source-snapshot.ts';

/** What the user has confirmed. The request itself identifies its preparation. */
export interface ConfirmedRequest {
  plan: SelectiveMigrationPlan;
}

interface SourcePreparation {
  environment: SelectiveEnvironmentStore;
  jobId: string;
  sourceSnapshot: SourceSnapshot;
  startedAt: number;
  claimed: boolean;
}

const preparations = new WeakMap<ConfirmedRequest, SourcePreparation>();

/** Keeps the state of the source that the user has confirmed, for the claim that follows. */
export function recordSourcePreparation(
  request: ConfirmedRequest,
  preparation: Omit<SourcePreparation, 'startedAt' | 'claimed'>,
): void {
  preparations.set(request, { ...preparation, startedAt: Date.now(), claimed: false });
}

/** Returns the source of a confirmed request. Each can be used once. */
export function consumeSourcePreparation(
  request: ConfirmedRequest,
  { environment, jobId }: Pick<SourcePreparation, 'environment' | 'jobId'>,
): Pick<SourcePreparation, 'sourceSnapshot' | 'startedAt'> & ConfirmedRequest {
  const preparation = preparations.get(request);
  if (preparation?.environment !== environment || preparation.jobId !== jobId) {
    throw new IdentityClaimError('SELECTIVE_SOURCE_PREPARATION_INVALID');
  }
  if (preparation.claimed) throw new IdentityClaimError('SELECTIVE_SOURCE_PREPARATION_USED');
  preparation.claimed = true;
  const { sourceSnapshot, startedAt } = preparation;
  return { plan: request.plan, sourceSnapshot, startedAt };
}
