import type { PhaseObserver } from '../request-options.ts';

/** Wraps an observer so that its errors cannot fail the request. */
export function guardPhaseObserver(observer: PhaseObserver | undefined): PhaseObserver | undefined {
  if (!observer) return undefined;
  const attempt = (report: () => void): void => {
    try {
      report();
    } catch {
      // Observers report their own failures.
    }
  };
  return {
    clientRequestId: observer.clientRequestId,
    recordPhaseStart: (phase, attributes) =>
      attempt(() => observer.recordPhaseStart(phase, attributes)),
    recordPhaseEnd: (phase, end) => attempt(() => observer.recordPhaseEnd(phase, end)),
  };
}
