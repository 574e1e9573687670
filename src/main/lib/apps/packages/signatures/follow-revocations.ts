import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppPackageManager } from '../store/package-manager.ts';
import type { DeviceSigningKeys } from './device-signing-keys.ts';

const checkIntervalMs = 6 * 3_600_000;

interface FollowOptions {
  readonly keys: Pick<DeviceSigningKeys, 'getTrust' | 'onRevoked'>;
  readonly packageStore: Pick<AppPackageManager, 'reconcileRevokedSigningKeys'>;
  /** Called with the applications that have lost their official origin. */
  readonly onWithdrawn: (appIds: readonly string[]) => void;
  readonly log: Pick<CategoryLogger, 'warn'>;
}

/** Withdraws the official origin of installed packages whose keys are revoked, now and as long as it is not disposed. */
export function followRevocations({
  keys,
  packageStore,
  onWithdrawn,
  log,
}: FollowOptions): Dispose {
  const check = async (): Promise<void> => {
    try {
      const { revokedKids, sourceUrl } = await keys.getTrust();
      const appIds = await packageStore.reconcileRevokedSigningKeys(revokedKids, sourceUrl);
      if (appIds.length > 0) onWithdrawn(appIds);
    } catch (error) {
      log.warn('Failed to look for revoked keys', { error: errorMessage(error) });
    }
  };
  const stopListening = keys.onRevoked(() => void check());
  const timer = setInterval(() => void check(), checkIntervalMs).unref();
  // Keys that were revoked earlier are not reported again.
  void check();
  return () => {
    stopListening();
    clearInterval(timer);
  };
}
