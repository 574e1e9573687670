import { CountedLease } from '#shared/async/counted-lease.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AppliedHttpdnsPolicy } from './account-policy.ts';
import type { HttpdnsAccount } from './httpdns-client.ts';
import type { IpHealthManager } from './ip-health.ts';

interface ResolutionContextOptions {
  account?: HttpdnsAccount;
  policy: AppliedHttpdnsPolicy;
  health: IpHealthManager;
}

export interface HttpdnsOutcome {
  domain: string;
  source: string;
  ip?: string;
  success: boolean;
}

/**
 * Holds the state of one HTTP-DNS account. A request keeps the context that it started with, even if the account
 * changes.
 */
export class ResolutionContext {
  readonly account: HttpdnsAccount | undefined;
  readonly health: IpHealthManager;
  policy: AppliedHttpdnsPolicy;
  readonly #reported = new Map<string, string>();
  readonly #users = new CountedLease(() => this.#closeIfUnused());
  #isRetired = false;

  constructor({ account, policy, health }: ResolutionContextOptions) {
    this.account = account;
    this.policy = policy;
    this.health = health;
  }

  use(): Dispose {
    return this.#users.acquire();
  }

  retire(): void {
    this.#isRetired = true;
    this.#closeIfUnused();
  }

  /** Records an outcome and returns whether it differs from the last one for the same host and source. */
  recordOutcome({ domain, source, ip, success }: HttpdnsOutcome): boolean {
    const key = `${domain}:${source}`;
    const outcome = `${ip} ${success}`;
    if (this.#reported.get(key) === outcome) return false;
    this.#reported.set(key, outcome);
    return true;
  }

  /** Returns the fields that every event about this context carries. */
  get metadata(): Record<string, unknown> {
    const { requestedProfile, effectiveProfile, source, revision } = this.policy;
    return {
      requested_profile: requestedProfile,
      effective_profile: effectiveProfile,
      policy_source: source,
      policy_revision: revision,
    };
  }

  #closeIfUnused(): void {
    if (this.#isRetired && !this.#users.isHeld) this.health.reset();
  }
}
