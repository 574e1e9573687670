import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { MountLease } from '../types.ts';

/** Returns a lease that a test ends itself. */
export function testLease(): MountLease & { revoke: () => void } {
  const ended = new AbortController();
  const assertCurrent = (): void => {
    if (ended.signal.aborted) throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  };
  return {
    id: 'lease',
    isCurrent: () => !ended.signal.aborted,
    async invoke(operation) {
      assertCurrent();
      const result = await operation();
      assertCurrent();
      return result;
    },
    run(register) {
      assertCurrent();
      return register();
    },
    onRevoke(callback) {
      ended.signal.addEventListener('abort', callback);
      return () => ended.signal.removeEventListener('abort', callback);
    },
    revoke: () => ended.abort(),
  };
}
