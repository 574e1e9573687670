import type { ExecutionLease } from '../turns/execution-options.ts';

type LeaseFactory = () => ExecutionLease;

/**
 * Returns a factory of leases that end with `outerLease` or with the inner lease. `guard` throws once the turn may
 * no longer run. With neither of the two, the inner factory itself is returned.
 */
export function composeExecutionLeaseFactory(
  outerLease: Pick<ExecutionLease, 'signal' | 'assertActive'> | undefined,
  innerFactory: LeaseFactory | undefined,
  guard?: () => void,
): LeaseFactory | undefined {
  if (!outerLease && !guard) return innerFactory;
  const assertOuter = (): void => {
    guard?.();
    outerLease?.assertActive();
  };
  return () => {
    assertOuter();
    const inner = innerFactory?.();
    try {
      inner?.assertActive();
      assertOuter();
    } catch (error) {
      void inner?.release();
      throw error;
    }
    let released: void | Promise<void> | undefined;
    let isReleased = false;
    return Object.freeze({
      signal: AbortSignal.any([outerLease, inner].flatMap((lease) => lease?.signal ?? [])),
      assertActive() {
        assertOuter();
        inner?.assertActive();
      },
      release() {
        if (!isReleased) released = inner?.release();
        isReleased = true;
        return released;
      },
    });
  };
}
