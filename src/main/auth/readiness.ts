import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { LocalIdentityError } from './identity/errors.ts';

/** Tells whether requests can be made for the identity. */
export interface BusinessIdentityReadiness {
  /** Identifies the identity and its version; null if nobody is signed in. */
  boundaryKey: string | null;
  /** `recovering` means that a refresh or calibration is in flight. */
  state: 'ready' | 'recovering' | 'unavailable';
}

/**
 * Waits until the identity has stopped recovering, or the time-out passes, and returns its readiness. Throws
 * `IDENTITY_SCOPE_STALE` if another identity replaces it.
 */
export async function waitForBusinessIdentityReadiness(
  read: () => BusinessIdentityReadiness,
  subscribe: (listener: () => void) => Dispose,
  boundaryKey: string | null,
  { signal, timeoutMs }: { signal?: AbortSignal; timeoutMs: number },
): Promise<BusinessIdentityReadiness> {
  const readSame = (): BusinessIdentityReadiness => {
    signal?.throwIfAborted();
    const readiness = read();
    if (readiness.boundaryKey === boundaryKey) return readiness;
    throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
  };
  let readiness = readSame();
  if (readiness.state !== 'recovering' || timeoutMs <= 0) return readiness;

  const waiting = linkedAbort(signal, AbortSignal.timeout(timeoutMs));
  try {
    for await (const _change of eventStream<void>(subscribe, waiting.signal)) {
      readiness = readSame();
      if (readiness.state !== 'recovering') return readiness;
    }
    return readSame();
  } finally {
    waiting.abort();
  }
}
