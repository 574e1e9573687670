import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthManager } from './auth-manager.ts';

interface ForcedRefreshOptions {
  manager: Pick<AuthManager, 'refresh' | 'isAuthenticated'>;
  environment: NodeJS.ProcessEnv;
  /** The value of `forceAuthRefreshSetting`. */
  isEnabledInSettings?: boolean;
  onCompleted?: (result: { ok: boolean }) => void;
  log: CategoryLogger;
}

export const forceAuthRefreshSetting = defineSetting({
  key: 'debugForceAuthRefresh',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});

const FORCE_REFRESH_INTERVAL_MS = 60_000;

/**
 * Refreshes the token every minute if NUVIKWORK_FORCE_AUTH_REFRESH is 1 or the debug setting is on, to expose
 * code that holds on to an old token. Returns the function that stops the timer.
 */
export function startForcedRefreshTimer(options: ForcedRefreshOptions): Dispose {
  const { manager, environment, isEnabledInSettings, onCompleted, log } = options;
  const source = environment.NUVIKWORK_FORCE_AUTH_REFRESH === '1' ? 'environment' : 'settings';
  if (source === 'settings' && !isEnabledInSettings) return () => {};
  const refresh = async (): Promise<void> => {
    if (!manager.isAuthenticated()) return;
    const ok = await manager.refresh();
    log.info('Forced auth refresh completed', { ok });
    onCompleted?.({ ok });
  };
  const intervalMs = FORCE_REFRESH_INTERVAL_MS;
  const timer = setInterval(() => void refresh(), intervalMs).unref();
  log.warn('Forced auth refresh timer enabled', { intervalMs, source });
  return () => clearInterval(timer);
}
