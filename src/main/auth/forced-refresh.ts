import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthManager } from './auth-manager.ts';

interface ForcedRefreshOptions {
  manager: Pick<AuthManager, 'ensureFreshAccessToken' | 'isAuthenticated'>;
  environment: NodeJS.ProcessEnv;
  log: CategoryLogger;
}

const FORCE_REFRESH_INTERVAL_MS = 60_000;

/** With NUVIKWORK_FORCE_AUTH_REFRESH=1 each minute brings a new token, to see whether everything bears that. */
export function startForcedRefreshTimer(options: ForcedRefreshOptions): Dispose {
  const { manager, environment, log } = options;
  if (environment.NUVIKWORK_FORCE_AUTH_REFRESH !== '1') return () => {};
  const refresh = async (): Promise<void> => {
    if (!manager.isAuthenticated()) return;
    const token = await manager.ensureFreshAccessToken({ forceRefresh: true }).catch((error) => {
      log.warn('Forced auth refresh failed', { error: errorMessage(error) });
      return null;
    });
    log.info('Forced auth refresh completed', { ok: token !== null });
  };
  const timer = setInterval(() => void refresh(), FORCE_REFRESH_INTERVAL_MS).unref();
  log.warn('Forced auth refresh timer enabled', { intervalMs: FORCE_REFRESH_INTERVAL_MS });
  return () => clearInterval(timer);
}
