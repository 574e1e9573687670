import { isDeepStrictEqual } from 'node:util';
import { buildPlanExpirationInfo } from '#shared/account/plan-expiration.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { UserPlan } from './account-records/plan.ts';
import type { AccountTokensDeps } from './account-tokens.ts';
import type { TokenSource } from './api/api-session.ts';
import type { AuthUser } from './credential/credential.ts';
import { VerifiedAccount } from './verified-account.ts';

/** Knows the plan of the signed-in account, and whether its organisation still owes it a seat. */
export abstract class AccountPlan extends VerifiedAccount {
  readonly #deps: AccountTokensDeps;
  readonly #reads = new SingleFlight<number, void>();
  readonly #changed = new Emitter<UserPlan | null>((error) =>
    this.#deps.log.error('planEntitlementChanged listener threw', error),
  );
  #known: { generation: number; plan: UserPlan | null } | undefined;

  readonly onPlanEntitlementChanged = this.#changed.on;

  constructor(deps: AccountTokensDeps) {
    super(deps);
    this.#deps = deps;
  }

  /** Returns null until the plan of this session has been read. */
  getUserPlan(): UserPlan | null {
    return this.#known?.generation === this.sessionGeneration ? this.#known.plan : null;
  }

  /** Reads the plan unless it is known. Returns null if that fails. */
  async ensureUserPlan(): Promise<UserPlan | null> {
    if (!this.getUserPlan()) await this.#reads.run(this.sessionGeneration, () => this.#readPlan());
    return this.getUserPlan();
  }

  /** Records a plan that was read in the given session. A plan of an earlier session is dropped. */
  recordUserPlan(plan: UserPlan | null, generation: number): void {
    if (generation !== this.sessionGeneration || isDeepStrictEqual(plan, this.getUserPlan()))
      return;
    this.#known = { generation, plan };
    this.#changed.emit(plan);
  }

  hasActivePlan(): boolean {
    const plan = this.getUserPlan();
    return plan !== null && !buildPlanExpirationInfo(plan.expiresAt)?.isExpired;
  }

  hasActivePersonalSubscription(): boolean {
    const { isPersonalVersion = false, isSubscription = false } = this.getUserPlan() ?? {};
    return isPersonalVersion && isSubscription && this.hasActivePlan();
  }

  /** Returns the member whom their organisation has not admitted yet, if that is who is signed in. */
  getPendingOrgUser(): AuthUser | null {
    return (this.isBusinessCredentialBlocked() && this.usableCredential?.user) || null;
  }

  /** Hands out tokens to a pending member too. Use it only to ask for a seat and to hear what the server decides. */
  get admissionTokens(): TokenSource {
    return this.tokens;
  }

  async #readPlan(): Promise<void> {
    const { usableCredential: credential, sessionGeneration } = this;
    if (!credential || this.isCredentialAccessBlocked()) return;
    try {
      const plan = await this.#deps.accounts.readPlan(credential.endpoints, this);
      this.recordUserPlan(plan, sessionGeneration);
    } catch (error) {
      this.#deps.log.warn('Failed to read the plan', { reason: errorMessage(error) });
    }
  }
}
