import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthManager } from './auth-manager.ts';

interface ForcedRefreshOptions {
  manager: Pick<AuthManager, 'refresh' | 'isAuthenticated'>;
  environment: NodeJS.ProcessEnv;
  onCompleted?: (result: { ok: boolean }) => void;
  log: CategoryLogger;
}

const FORCE_REFRESH_INTERVAL_MS = 60_000;

/**
 * Refreshes the token every minute if NUVIKWORK_FORCE_AUTH_REFRESH is 1, to expose code that holds on to an
 * old token. Returns the function that stops the timer.
 */
export function startForcedRefreshTimer(options: ForcedRefreshOptions): Dispose {
  const { manager, environment, onCompleted, log } = options;
  if (environment.NUVIKWORK_FORCE_AUTH_REFRESH !== '1') return () => {};
  const refresh = async (): Promise<void> => {
    if (!manager.isAuthenticated()) return;
    const ok = await manager.refresh();
    log.info('Forced auth refresh completed', { ok });
    onCompleted?.({ ok });
  };
  const intervalMs = FORCE_REFRESH_INTERVAL_MS;
  const timer = setInterval(() => void refresh(), intervalMs).unref();
  log.warn('Forced auth refresh timer enabled', { intervalMs, source: 'environment' });
  return () => clearInterval(timer);
}
