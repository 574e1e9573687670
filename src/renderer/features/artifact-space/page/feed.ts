import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import type { Dispose } from '#shared/async/disposable.ts';

const restartDelayMs = 1000;

export interface FeedHandlers {
  onStarted: () => void;
  onData: (event: { reason: string }) => void;
  onError: (error: unknown) => void;
}

export function artifactReadAuthState(error: unknown): 'recovering' | undefined {
  return readFailureCode(error) === 'IDENTITY_AUTHORIZATION_PAUSED' ? 'recovering' : undefined;
}

/** Reports changes of the artifacts. With `ridesOutRecovery`, it restarts after the sign-in has been renewed. */
export function subscribeArtifactFeed(
  subscribe: (handlers: FeedHandlers) => { unsubscribe(): void },
  onChange: (reason: string) => void,
  ridesOutRecovery: boolean,
): Dispose {
  let generation = 0;
  let isRecovering = false;
  let subscription: { unsubscribe(): void } | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const stop = (): void => {
    generation += 1;
    clearTimeout(timer);
    subscription?.unsubscribe();
    subscription = undefined;
  };
  const start = (): void => {
    const own = ++generation;
    const onError = (error: unknown): void => {
      if (own !== generation) return;
      stop();
      if (!ridesOutRecovery || artifactReadAuthState(error) !== 'recovering') return;
      isRecovering = true;
      timer = setTimeout(start, restartDelayMs);
    };
    const onStarted = (): void => {
      if (own !== generation || !isRecovering) return;
      isRecovering = false;
      onChange('auth_ready');
    };
    try {
      const started = subscribe({
        onStarted,
        onError,
        onData: ({ reason }) => own === generation && onChange(reason),
      });
      if (own === generation) subscription = started;
      else started.unsubscribe();
    } catch (error) {
      onError(error);
    }
  };
  start();
  return stop;
}
