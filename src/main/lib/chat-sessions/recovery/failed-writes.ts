import { randomUUID } from 'node:crypto';
import {
  captureLocalIdentityScope,
  installLocalIdentitySource,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';

/** Receives the scope to write under, which is a new one if the user has signed out since. It must be synchronous. */
type Write = (scope: LocalIdentityScope) => void;

interface FailedWrite {
  identityKey: string;
  write: Write;
}

const retryMs = 5000;

/** Repeats writes that have failed, usually because the disk is full, until they succeed. */
export class FailedWrites {
  #writes: FailedWrite[] = [];
  #timer: NodeJS.Timeout | undefined;

  /** Keeps a write that can be repeated as a whole. It waits while its user is signed out. */
  add({ identityKey }: Pick<LocalIdentityScope, 'identityKey'>, write: Write): void {
    this.#writes.push({ identityKey, write });
    this.#timer ??= setTimeout(() => this.retry(), retryMs).unref();
  }

  /** Tries every write again now, in the order in which they failed. */
  retry(): void {
    this.#stopTimer();
    for (const failed of this.#writes.splice(0)) {
      try {
        const scope = captureLocalIdentityScope();
        if (scope.identityKey !== failed.identityKey) throw new Error('Another user is signed in');
        runWithChatIdentityScope(scope, () => failed.write(scope));
      } catch {
        this.add(failed, failed.write);
      }
    }
  }

  /** Tries a last time, also for users who have not signed in again. */
  dispose(): void {
    this.retry();
    this.#stopTimer();
    for (const { identityKey, write } of this.#writes.splice(0)) {
      const scope = { identityKey, identityVersion: 0, activationId: randomUUID() };
      const leave = installLocalIdentitySource({
        activeScope: scope,
        pausedScope: undefined,
        requireScope: () => scope,
        waitForScope: async () => {},
      });
      try {
        runWithChatIdentityScope(scope, () => write(scope));
      } catch {
        // There is still no space, and nowhere else to keep it.
      } finally {
        leave();
      }
    }
  }

  #stopTimer(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }
}
