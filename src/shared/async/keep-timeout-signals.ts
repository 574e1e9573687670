import type { Dispose } from './disposable.ts';

/**
 * Makes each later `AbortSignal.timeout` fire in this process. Node 20 lets the next garbage collection drop one to
 * which only `AbortSignal.any` refers, and the request that it should end waits for ever.
 */
export function keepTimeoutSignals(): Dispose {
  const createSignal = AbortSignal.timeout.bind(AbortSignal);
  AbortSignal.timeout = (milliseconds) => {
    const signal = createSignal(milliseconds);
    // Node keeps a signal that has a listener.
    signal.addEventListener('abort', () => {}, { once: true });
    return signal;
  };
  return () => {
    AbortSignal.timeout = createSignal;
  };
}
