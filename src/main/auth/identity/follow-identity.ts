import { backoffDelay } from '#shared/async/backoff.ts';
import { type AsyncDispose, type Dispose, DisposableStore } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { runWithChatIdentityScope } from './scope.ts';

const retryBackoff = { firstMs: 1000, maxMs: 5 * 60_000 };

/** The part of the account manager that tells which identity is signed in. */
export interface IdentityStatusSource {
  getLocalIdentityStatus: () => {
    /** Set only while an identity is active. */
    scope?: LocalIdentityScope;
    pausedScope?: LocalIdentityScope;
  };
  onLocalIdentityStatusChanged: (listener: () => void) => Dispose;
}

interface FollowOptions {
  accounts: IdentityStatusSource;
  /**
   * Starts the work of an identity under its scope. What it adds to `ending` runs as soon as the identity leaves, even
   * if the start has not finished. If it throws, `ending` runs as well, and it is called again later.
   */
  activate: (scope: LocalIdentityScope, ending: DisposableStore) => Promise<void> | void;
  /** Called when the identity's sign-in has recovered. */
  onResumed?: () => void;
  log: Pick<CategoryLogger, 'warn'>;
}

/**
 * Calls the listener with the new identity when another one becomes active, and with undefined when the current one
 * leaves. An identity that is only paused has not left.
 */
export function onIdentityChanged(
  accounts: IdentityStatusSource,
  listener: (scope: LocalIdentityScope | undefined) => void,
  onPauseChanged?: (isPaused: boolean) => void,
): Dispose {
  let current = accounts.getLocalIdentityStatus().scope;
  let isPaused = false;
  return accounts.onLocalIdentityStatusChanged(() => {
    const { scope, pausedScope } = accounts.getLocalIdentityStatus();
    const known = scope ?? pausedScope;
    const wasPaused = isPaused;
    if (known && current && isSameIdentityScope(known, current)) {
      isPaused = !scope;
      if (isPaused !== wasPaused) onPauseChanged?.(isPaused);
      return;
    }
    isPaused = false;
    if (!scope && !current) return;
    current = scope;
    listener(scope);
  });
}

/**
 * Runs work for whichever identity is active, until disposed. The work of one identity has ended before that of the next
 * starts. It goes on while the identity is paused.
 */
export function followIdentity({
  accounts,
  activate,
  onResumed,
  log,
}: FollowOptions): AsyncDispose {
  let running: DisposableStore | undefined;
  let retry: { timer: NodeJS.Timeout; start: () => void } | undefined;
  let isPaused = false;
  /** Set while the work of an earlier identity ends. */
  let ended: Promise<void> | undefined;

  const end = (): void => {
    clearTimeout(retry?.timer);
    retry = undefined;
    if (!running) return;
    const disposal = running.dispose().catch((error: unknown) => {
      log.warn('Failed to end the work of an identity', { error: errorMessage(error) });
    });
    running = undefined;
    const all = Promise.all([ended, disposal]).then(() => {
      if (ended === all) ended = undefined;
    });
    ended = all;
  };
  const start = async (scope: LocalIdentityScope, retries = 0): Promise<void> => {
    const ending = new DisposableStore();
    running = ending;
    try {
      if (ended) await ended;
      if (running === ending) {
        await runWithChatIdentityScope(scope, () => activate(scope, ending));
      }
    } catch (error) {
      // Work that was cut off because its identity has left may fail.
      if (running !== ending) return;
      log.warn('Failed to start the work of the identity', { error: errorMessage(error) });
      end();
      const again = (): void => {
        clearTimeout(retry?.timer);
        retry = undefined;
        void start(scope, retries + 1);
      };
      const timer = setTimeout(
        () => {
          if (!isPaused) again();
        },
        backoffDelay(retries, retryBackoff),
      );
      retry = { timer: timer.unref(), start: again };
    }
  };
  const stopListening = onIdentityChanged(
    accounts,
    (scope) => {
      isPaused = false;
      end();
      if (scope) void start(scope);
    },
    (isNowPaused) => {
      isPaused = isNowPaused;
      if (isPaused) return;
      retry?.start();
      onResumed?.();
    },
  );
  const { scope } = accounts.getLocalIdentityStatus();
  if (scope) void start(scope);
  return async () => {
    stopListening();
    end();
    await ended;
  };
}
