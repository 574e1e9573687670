import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import type { SelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import type { SelectiveMigrationPlan } from '#main/lib/selective-migration/plan-records.ts';

/** Gives a claim the plan that the user has confirmed, for as long as its attempt prepares. */
export class ConfirmedPlanStore {
  readonly #store: SelectiveEnvironmentStore;
  readonly #durability: SelectiveDurability;

  constructor(store: SelectiveEnvironmentStore, durability: SelectiveDurability) {
    this.#store = store;
    this.#durability = durability;
  }

  /** Returns the plan's digest. */
  write(plan: SelectiveMigrationPlan): string {
    this.#durability.assertExclusive();
    return this.#store.confirmPlan(plan);
  }

  read(): SelectiveMigrationPlan {
    this.#durability.assertExclusive();
    const state = this.#store.read();
    const plan = state?.jobId && state.status === 'preparing' && this.#store.readConfirmedPlan();
    if (!plan) throw new IdentityClaimError('SELECTIVE_ATTEMPT_NOT_READY');
    return plan;
  }
}
