import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** Owns work that must not continue under another identity, such as running turns and uploads. */
interface TaskHolder {
  count(scope: LocalIdentityScope): number | Promise<number>;
  /** Resolves when the work has stopped. */
  stop(scope: LocalIdentityScope): Promise<unknown>;
}

/** Tells how many tasks an identity switch would interrupt, and stops them. */
export class IdentitySwitchTasks {
  readonly #holders = new Set<TaskHolder>();
  readonly #isCurrent: (scope: LocalIdentityScope) => boolean;

  constructor({ isCurrent }: { isCurrent: (scope: LocalIdentityScope) => boolean }) {
    this.#isCurrent = isCurrent;
  }

  register(holder: TaskHolder): Dispose {
    this.#holders.add(holder);
    return () => void this.#holders.delete(holder);
  }

  async getIdentitySwitchTaskImpact(scope: LocalIdentityScope): Promise<{ runningTasks: number }> {
    const counts = await Promise.all(
      Array.from(this.#holders, async (holder) => holder.count(scope)),
    );
    return { runningTasks: counts.reduce((sum, count) => sum + count, 0) };
  }

  /** Waits for every holder, then throws the first failure, so that no switch leaves a task running. */
  async stopIdentitySwitchTasks(scope: LocalIdentityScope): Promise<void> {
    this.#assertCurrent(scope);
    const stops = Array.from(this.#holders, async (holder) => holder.stop(scope));
    const failure = (await Promise.allSettled(stops)).find((stop) => stop.status === 'rejected');
    if (failure) throw failure.reason;
    this.#assertCurrent(scope);
  }

  #assertCurrent(scope: LocalIdentityScope): void {
    if (!this.#isCurrent(scope)) throw new CodedError('STALE_CONTEXT');
  }
}

export const identitySwitchTasks = new IdentitySwitchTasks({
  isCurrent: isIdentityHostScopeCurrent,
});
