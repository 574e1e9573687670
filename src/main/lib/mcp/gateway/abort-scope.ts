import type { CapabilityContext } from './runtime-capabilities.ts';

type AbortSource = 'turn' | 'request';

interface CombinedAbortSignal {
  signal: AbortSignal;
  /** Returns which signal aborted first, if any. */
  getAbortSource: () => AbortSource | undefined;
  /** Removes the listeners. */
  cleanup: () => void;
}

/** Combines two signals. If both have already aborted, the turn's wins. */
export function combineAbortSignals(
  turnSignal: AbortSignal,
  requestSignal: AbortSignal = turnSignal,
): CombinedAbortSignal {
  const combined = new AbortController();
  const listening = new AbortController();
  let source: AbortSource | undefined;
  for (const [name, signal] of [
    ['turn', turnSignal],
    ['request', requestSignal],
  ] as const) {
    const abort = (): void => {
      source ??= name;
      combined.abort(signal.reason);
    };
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true, signal: listening.signal });
  }
  return {
    signal: combined.signal,
    getAbortSource: () => source,
    cleanup: () => listening.abort(),
  };
}

/** Returns a signal for one call, which ends with its turn, request, capability or execution scope. */
export function acquireHostMcpExecutionAbortScope(
  context: CapabilityContext,
  turnSignal: AbortSignal,
  requestSignal: AbortSignal,
): Omit<CombinedAbortSignal, 'cleanup'> & { release: () => void } {
  const scopeSignal = context.agent.catalogContext?.executionScope?.signal;
  const others = [
    requestSignal,
    context.getRevocationSignal(),
    ...(scopeSignal ? [scopeSignal] : []),
  ];
  const { cleanup: release, ...scope } = combineAbortSignals(turnSignal, AbortSignal.any(others));
  return { ...scope, release };
}
