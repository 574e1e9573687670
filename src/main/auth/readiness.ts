import { linkedAbort } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { LocalIdentityError } from './identity/errors.ts';

/** Whether requests can be made in the name of an identity. */
export interface BusinessIdentityReadiness {
  /** Names the identity; null when nobody is signed in. */
  boundaryKey: string | null;
  /** `recovering`: it is being found out. */
  state: 'ready' | 'recovering' | 'unavailable';
}

/**
 * Answers as soon as the identity no longer recovers, or what is known when the time is up. Fails as soon as
 * another identity has taken its place.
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
