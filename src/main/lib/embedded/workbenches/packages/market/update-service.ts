import {
  onIdentityChanged,
  type IdentityStatusSource,
} from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { WorkbenchUpdate } from '#shared/workbenches/records.ts';
import type { VadavorInstallStatus } from '../install/install-status.ts';
import type { MarketplaceAnswer, MarketplaceFailure } from './marketplace-service.ts';

interface UpdateCandidate extends WorkbenchUpdate {
  updatable: true;
}

type UpdateSnapshot =
  | { isReady: false }
  | { isReady: true; accountKey: string; candidates: readonly UpdateCandidate[] };

interface CheckState {
  checkedAt?: number;
  consecutiveFailures: number;
  nextEligibleAt: number;
}

interface Deps {
  accounts: IdentityStatusSource;
  registry: { init: () => Promise<void>; onChanged: (listener: () => void) => Dispose };
  readCached: () => MarketplaceAnswer;
  queryStatus: (
    requests: readonly { vadavorId: string; targetVersion?: string }[],
  ) => Promise<VadavorInstallStatus[]>;
  now?: () => number;
}

/** The market is asked only while a user looks at it, who may press "Try again" at any time. */
const backoff = { firstMs: 2000, maxMs: 30_000 };
const maxRetryAfterMs = 24 * 60 * 60_000;

/** Knows which installed packages the market offers in a newer version. */
export class WorkbenchUpdateService {
  readonly #deps: Deps;
  readonly #now: () => number;
  readonly #changes = new Emitter();
  readonly #checks = new Map<string, CheckState>();
  #snapshot: UpdateSnapshot = { isReady: false };
  /** Grows with each change of the account, so that a late answer for an earlier one is dropped. */
  #epoch = 0;
  #stop: Dispose | undefined;

  readonly onChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#now = deps.now ?? Date.now;
  }

  get epoch(): number {
    return this.#epoch;
  }

  get candidates(): readonly UpdateCandidate[] {
    const snapshot = this.#snapshot;
    const isOwn = snapshot.isReady && snapshot.accountKey === this.#account?.activationId;
    return isOwn ? snapshot.candidates : [];
  }

  start(): Dispose {
    if (this.#stop) return this.#stop;
    this.#epoch += 1;
    const { accounts, registry } = this.#deps;
    const disposals = [
      onIdentityChanged(accounts, () => {
        this.#epoch += 1;
        this.#checks.clear();
        this.#publish({ isReady: false });
        void this.restore(this.#epoch);
      }),
      registry.onChanged(() => void this.restore(this.#epoch)),
    ];
    void this.restore(this.#epoch);
    return (this.#stop = () => {
      this.#stop = undefined;
      disposeAll(disposals);
    });
  }

  /** Compares the installed packages with the last good answer of the market. Never rejects. */
  async restore(epoch: number): Promise<void> {
    const scope = this.#account;
    if (!scope) return;
    try {
      await runWithChatIdentityScope(scope, async () => {
        await this.#deps.registry.init();
        if (!this.#isCurrent(scope, epoch)) return;
        const offers = this.#deps.readCached().workbenches;
        const candidates = await this.#findCandidates(offers);
        if (!this.#isCurrent(scope, epoch)) return;
        this.#publish({ isReady: true, accountKey: scope.activationId, candidates });
      });
    } catch {
      // The next change or answer of the market tries again.
    }
  }

  /** Takes over a fresh answer of the market, which was asked about the given packages. */
  async applyFreshResult(
    scope: LocalIdentityScope,
    epoch: number,
    checkedIds: readonly string[],
    workbenches: readonly { id: string; version: string }[],
  ): Promise<void> {
    const found = await this.#findCandidates(workbenches);
    if (!this.#isCurrent(scope, epoch)) return;
    const candidates = new Map(this.candidates.map((candidate) => [candidate.id, candidate]));
    for (const id of checkedIds) {
      candidates.delete(id);
      this.#checks.set(id, { checkedAt: this.#now(), consecutiveFailures: 0, nextEligibleAt: 0 });
    }
    for (const candidate of found) candidates.set(candidate.id, candidate);
    this.#publish({
      isReady: true,
      accountKey: scope.activationId,
      candidates: Array.from(candidates.values()).toSorted((a, b) => a.id.localeCompare(b.id)),
    });
  }

  /** Puts off the next check of these packages, each time for longer. */
  recordFailure(
    ids: readonly string[],
    retryAfterMs: MarketplaceFailure['retryAfterMs'] = 0,
  ): void {
    for (const id of new Set(ids)) {
      const { consecutiveFailures = 0, checkedAt } = this.#checks.get(id) ?? {};
      const delayMs = Math.max(
        backoffDelay(consecutiveFailures, backoff),
        Math.min(retryAfterMs, maxRetryAfterMs),
      );
      this.#checks.set(id, {
        ...(checkedAt !== undefined && { checkedAt }),
        consecutiveFailures: consecutiveFailures + 1,
        nextEligibleAt: this.#now() + delayMs,
      });
    }
  }

  /** Returns whether the market may be asked about the package again after failures. */
  isDue(id: string): boolean {
    return (this.#checks.get(id)?.nextEligibleAt ?? 0) <= this.#now();
  }

  get #account(): LocalIdentityScope | undefined {
    return this.#deps.accounts.getLocalIdentityStatus().scope;
  }

  #isCurrent({ activationId }: LocalIdentityScope, epoch: number): boolean {
    return this.#epoch === epoch && this.#account?.activationId === activationId;
  }

  async #findCandidates(
    offers: readonly { id: string; version: string }[],
  ): Promise<UpdateCandidate[]> {
    if (offers.length === 0) return [];
    const requests = offers.map(({ id, version }) => ({ vadavorId: id, targetVersion: version }));
    const statuses = await this.#deps.queryStatus(requests);
    const versions = new Map(offers.map(({ id, version }) => [id, version]));
    return statuses.flatMap(({ vadavorId: id, installedVersion, source, updatable, needsUpdate }) =>
      source === 'discovered' && updatable && needsUpdate && installedVersion !== null
        ? [{ id, installedVersion, availableVersion: versions.get(id)!, updatable }]
        : [],
    );
  }

  #publish(snapshot: UpdateSnapshot): void {
    this.#snapshot = snapshot;
    this.#changes.emit();
  }
}
