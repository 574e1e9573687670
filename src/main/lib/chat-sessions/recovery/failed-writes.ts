import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

interface FailedWrite {
  scope: LocalIdentityScope;
  write: () => void;
}

const retryMs = 5000;

/** Repeats writes that have failed, usually because the disk is full, until they succeed. */
export class FailedWrites {
  #writes: FailedWrite[] = [];
  #timer: NodeJS.Timeout | undefined;

  /** Keeps a write that can be repeated as a whole. It is given up only if its user signs out. */
  add(scope: LocalIdentityScope, write: () => void): void {
    this.#writes.push({ scope, write });
    this.#timer ??= setTimeout(() => this.retry(), retryMs).unref();
  }

  /** Tries every write again now, in the order in which they failed. */
  retry(): void {
    this.#stopTimer();
    for (const { scope, write } of this.#writes.splice(0)) {
      try {
        runWithChatIdentityScope(scope, write);
      } catch (error) {
        const isGone =
          error instanceof LocalIdentityError && error.code !== 'IDENTITY_AUTHORIZATION_PAUSED';
        if (!isGone) this.add(scope, write);
      }
    }
  }

  /** Tries a last time. */
  dispose(): void {
    this.retry();
    this.#stopTimer();
    this.#writes = [];
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
