import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { isDatabaseOpen } from '#main/lib/data/db/database.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  /** Returns the signed-in identity, or undefined when identities share their tasks. */
  captureScope: () => LocalIdentityScope | undefined;
  captureSharedOwner: () => string;
  /** Marks tasks whose turns ended before this version kept marks. Returns whether any mark has changed. */
  migrate: (signal: AbortSignal) => Promise<boolean>;
  onIdentityChanged: (listener: () => void) => Dispose;
  onProfileChanged: (listener: () => void) => Dispose;
  log: CategoryLogger;
}

/** Brings the unread marks of older tasks up to date, now and whenever the identity or the profile changes. */
export function startHistoricalUnreadMigration(
  onMigrated: (scope: LocalIdentityScope | undefined) => void,
  { captureScope, captureSharedOwner, migrate, log, ...changes }: Deps,
): { retry: () => void; dispose: () => void } {
  let running: AbortController | undefined;
  let isDisposed = false;

  const nameOwner = (scope: LocalIdentityScope | undefined): string =>
    scope?.identityKey ?? captureSharedOwner();

  const run = async (): Promise<void> => {
    running?.abort();
    if (isDisposed || !isDatabaseOpen()) return;
    const current = new AbortController();
    running = current;
    const { signal } = current;
    let scope: LocalIdentityScope | undefined;
    let owner: string;
    try {
      scope = captureScope();
      owner = nameOwner(scope);
    } catch {
      // Nobody has signed in yet; the next identity change starts another run.
      return;
    }
    try {
      const work = (): Promise<boolean> => migrate(signal);
      const hasMigrated = await (scope ? runWithChatIdentityScope(scope, work) : work());
      const isCurrent = !signal.aborted && nameOwner(captureScope()) === owner;
      if (hasMigrated && isCurrent) onMigrated(scope);
    } catch (error) {
      if (signal.aborted) return;
      log.warn('Historical unread migration deferred', { error: errorMessage(error) });
    }
  };
  const retry = (): void => void run();
  const subscriptions = [changes.onIdentityChanged(retry), changes.onProfileChanged(retry)];
  retry();
  return {
    retry,
    dispose() {
      isDisposed = true;
      running?.abort();
      disposeAll(subscriptions);
    },
  };
}
