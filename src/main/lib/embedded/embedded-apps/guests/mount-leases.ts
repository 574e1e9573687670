import { randomUUID } from 'node:crypto';
import {
  type IdentityStatusSource,
  onIdentityChanged,
} from '#main/auth/identity/follow-identity.ts';
import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { MountLease } from '../types.ts';

/** Gives out leases for the signed-in identity, and revokes them when it leaves. A mere pause revokes nothing. */
export class MountLeases {
  readonly #revocations = new Set<() => void>();
  readonly dispose: Dispose;

  constructor(accounts: IdentityStatusSource) {
    const stop = onIdentityChanged(accounts, () => this.#revokeAll());
    this.dispose = () => {
      stop();
      this.#revokeAll();
    };
  }

  create(): MountLease {
    const scope = captureLocalIdentityScope();
    const ended = new AbortController();
    const revoke = (): void => {
      this.#revocations.delete(revoke);
      ended.abort();
    };
    this.#revocations.add(revoke);
    return {
      id: randomUUID(),
      isCurrent: () => !ended.signal.aborted && isIdentityHostScopeCurrent(scope),
      async invoke(operation) {
        assertLocalIdentityScope(scope);
        const result = await runWithChatIdentityScope(scope, operation);
        // Nobody but this identity may learn the result.
        assertLocalIdentityScope(scope);
        return result;
      },
      run(register) {
        assertLocalIdentityScope(scope);
        return runWithChatIdentityScope(scope, register);
      },
      onRevoke(callback) {
        if (ended.signal.aborted) callback();
        else ended.signal.addEventListener('abort', callback, { once: true });
        return () => ended.signal.removeEventListener('abort', callback);
      },
    };
  }

  #revokeAll(): void {
    for (const revoke of Array.from(this.#revocations)) revoke();
  }
}
