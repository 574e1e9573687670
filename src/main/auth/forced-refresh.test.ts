import { expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { startForcedRefreshTimer } from './forced-refresh.ts';

it('refreshes every minute while signed in, if the environment or the setting enables it', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let isSignedIn = false;
  const refresh = vi.fn<() => Promise<boolean>>(async () => true);
  const manager = { isAuthenticated: () => isSignedIn, refresh };
  const start = (value?: string, isEnabledInSettings = false) =>
    startForcedRefreshTimer({
      manager,
      environment: { NUVIKWORK_FORCE_AUTH_REFRESH: value },
      isEnabledInSettings,
      log: silentLogger,
    });
  start();
  const stop = start('1');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refresh).not.toHaveBeenCalled();
  isSignedIn = true;
  await vi.advanceTimersByTimeAsync(120_000);
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refresh).toHaveBeenCalledTimes(2);
  onTestFinished(start(undefined, true));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(refresh).toHaveBeenCalledTimes(3);
});
