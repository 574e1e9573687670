import * as z from 'zod';
import { errorMessage } from '#shared/errors.ts';
import { EMBEDDED_APP_EVENTS } from '#shared/tracking-events/embedded-apps.ts';
import type { OnlineTarget } from '../guests/online-targets.ts';
import { computeRefreshDelay, MIN_REFRESH_DELAY_MS } from './cookies-and-delays.ts';
import type { RefreshHost, RunningStrategy } from './session-refresh.ts';

const ratio = z.number().min(0).lt(1);

export const reloadParamsSchema = z
  .strictObject({
    /** The applications to keep signed in, by their route or by the path of their address. */
    routes: z.array(z.string().min(1)).max(20).default([]),
    paths: z.array(z.string().startsWith('/')).max(20).default([]),
    cookieNames: z.array(z.string().min(1)).min(1).max(20),
    maxIntervalHours: z
      .number()
      .positive()
      .max(24 * 30),
    refreshLeadRatio: ratio.default(0.2),
    jitterRatio: ratio.default(0.1),
  })
  .refine(({ routes, paths }) => routes.length + paths.length > 0);

type ReloadParams = z.infer<typeof reloadParamsSchema>;

/**
 * Keeps sites signed in by loading them in the background before their cookies expire. A site at which the user has never
 * signed in is left alone.
 */
export function startReloadStrategy(host: RefreshHost, params: ReloadParams): RunningStrategy {
  const pending = new Map<string, unknown>();
  const lastAttempts = new Map<string, number>();
  let hasStopped = false;

  const schedule = async (target: OnlineTarget): Promise<void> => {
    const { url } = target;
    const cookies = await host.readCookieSnapshot(url, params.cookieNames);
    if (hasStopped) return;
    host.clearTimeout(pending.get(url));
    pending.delete(url);
    if (!cookies.present) return;
    const now = host.now();
    const { delayMs } = computeRefreshDelay({
      now,
      cookieExpiryMs: cookies.expiryMs,
      lastSuccessAt: host.readLastSuccessAt(url),
      params,
    });
    // A site that does not renew its cookies, or does not answer, must not be loaded again at once.
    const earliest = (lastAttempts.get(url) ?? -Infinity) + MIN_REFRESH_DELAY_MS;
    const run = (): void => void refresh(target, cookies.digest);
    pending.set(url, host.setTimeout(run, Math.max(delayMs, earliest - now)));
  };

  const refresh = async (target: OnlineTarget, digest: string): Promise<void> => {
    const startedAt = host.now();
    lastAttempts.set(target.url, startedAt);
    if (host.isEmbeddedAppsVisible()) {
      const hasSucceeded = await load(target, digest);
      host.track(EMBEDDED_APP_EVENTS.SESSION_REFRESH, {
        route: target.route,
        result: hasSucceeded ? 'success' : 'failure',
        duration_ms: host.now() - startedAt,
      });
    }
    if (!hasStopped) await schedule(target);
  };

  /** Returns whether the user is still signed in afterwards. */
  const load = async (target: OnlineTarget, digest: string): Promise<boolean> => {
    const { route, url } = target;
    const generation = host.readAuthGeneration();
    try {
      await host.loadInHiddenWindow(target);
    } catch (error) {
      const fields = { route, error: errorMessage(error) };
      host.logger.warn('Failed to refresh the session of an embedded app', fields);
      return false;
    }
    const renewed = await host.readCookieSnapshot(url, params.cookieNames);
    if (hasStopped || !renewed.present || generation !== host.readAuthGeneration()) return false;
    host.writeLastSuccessAt(url, host.now());
    if (renewed.digest !== digest) {
      host.notifyRefreshed({ embeddedAppId: route, refreshGeneration: host.now() });
    }
    return true;
  };

  const scheduleAll = (): void => {
    for (const target of listTargets(host, params)) void schedule(target);
  };
  const stopFollowing = host.onIdentityChanged(scheduleAll);
  scheduleAll();
  return {
    // A timer that should have fired while the computer slept is late by now.
    onSystemResumed: scheduleAll,
    onAppActivated: scheduleAll,
    stop() {
      hasStopped = true;
      stopFollowing();
      for (const timer of pending.values()) host.clearTimeout(timer);
    },
  };
}

function listTargets(host: RefreshHost, params: ReloadParams): OnlineTarget[] {
  return [
    ...params.routes.map((route) => host.resolveTarget(route)),
    ...params.paths.map((path) => host.resolveTargetByPath(path)),
  ].filter((target) => target !== null);
}
