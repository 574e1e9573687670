import {
  NETWORK_RUNTIME_PHASE_OBSERVER,
  type NetworkRequestInit,
  type PhaseObserver,
} from '../request-options.ts';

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

/** Returns options whose phases go to their existing observer, then to `clientRequest`, then to `observer`. */
export function attachNetworkPhaseObserver(
  options: NetworkRequestInit,
  observer: PhaseObserver | undefined,
  clientRequest: Required<PhaseObserver>,
): NetworkRequestInit {
  const all = [
    guardPhaseObserver(options[NETWORK_RUNTIME_PHASE_OBSERVER]),
    clientRequest,
    guardPhaseObserver(observer),
  ];
  return {
    ...options,
    [NETWORK_RUNTIME_PHASE_OBSERVER]: {
      clientRequestId: clientRequest.clientRequestId,
      recordPhaseStart: (phase, attributes) =>
        all.forEach((one) => one?.recordPhaseStart(phase, attributes)),
      recordPhaseEnd: (phase, end) => all.forEach((one) => one?.recordPhaseEnd(phase, end)),
    },
  };
}
