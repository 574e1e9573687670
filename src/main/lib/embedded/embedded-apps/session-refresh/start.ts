import * as z from 'zod';
import { createAccountGuest, getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, updateSetting } from '#main/lib/data/settings/settings.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { windowManager } from '#main/lib/desktop/window-manager.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { getDynamicEmbeddedAppState } from '#main/lib/remote-config/client-config/adapters/embedded-apps.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getEmbeddedApps } from '../start.ts';
import { resolveEmbeddedAppOnlineTargetByPath } from '../guests/online-targets.ts';
import { readCookieSnapshot } from './cookies-and-delays.ts';
import { loadInHiddenGuest } from './hidden-guest.ts';
import { type RefreshHost, SessionRefresh } from './session-refresh.ts';

const log = createCategoryLogger('EmbeddedAppSessionRefresh');

/** By identity and address. */
const lastSuccessSetting = defineSetting({
  key: 'internal:embeddedAppSessionRefresh',
  schema: z.record(z.string(), z.number()),
  default: {},
  scope: 'device',
});

/** Follows the product profile, which says whether embedded applications are kept signed in. */
export function startSessionRefresh(): Dispose {
  const refresh = new SessionRefresh({
    readPolicy: () => AppProfile.effective?.embeddedApps?.policy?.sessionRefresh,
    createHost: createSessionRefreshHost,
    onAppActivated,
    onSystemResumed: (listener) => getShell().power.onResumed(listener),
    log,
  });
  refresh.applyConfiguration();
  const stopFollowing = AppProfile.onRuntimeChange(() => refresh.applyConfiguration());
  return () => {
    stopFollowing();
    refresh.stop();
  };
}

function onAppActivated(listener: () => void): Dispose {
  const follow = (window: ReturnType<typeof windowManager.getAll>[number]): Dispose =>
    window.onFocusChanged((isFocused) => {
      if (isFocused) listener();
    });
  const disposals = windowManager.getAll().map(follow);
  disposals.push(getShell().windows.onOpened((window) => void disposals.push(follow(window))));
  return () => disposeAll(disposals);
}

function createSessionRefreshHost(): RefreshHost {
  const accounts = getAuthManagerV2();
  const configs = () => getDynamicEmbeddedAppState().configs;
  const readScope = () => accounts.getLocalIdentityStatus().scope;
  const keyOf = (url: string): string => `${readScope()?.identityKey} ${url}`;
  return {
    logger: log,
    isEmbeddedAppsVisible: () => Object.keys(configs()).length > 0,
    resolveTarget: (route) => {
      const web = configs()[route]?.web;
      return web?.kind === 'online' ? { route, url: web.url } : null;
    },
    resolveTargetByPath: resolveEmbeddedAppOnlineTargetByPath,
    readAuthGeneration: () => readScope()?.activationId ?? '',
    onIdentityChanged: (listener) => onIdentityChanged(accounts, listener),
    readCookieSnapshot: (url, names) =>
      readCookieSnapshot(url, names, () => getShell().guests.session(MAIN_PARTITION)),
    async loadInHiddenWindow({ url }) {
      const host = windowManager.getMainWindow()?.page;
      if (!host) throw new Error('The page cannot be loaded now');
      await loadInHiddenGuest(url, { host, guests: { create: createAccountGuest }, accounts });
    },
    notifyRefreshed: (event) => getEmbeddedApps().broadcastEmbeddedAppSessionRefreshed(event),
    track: (event_type, properties) => trackingService.track({ event_type, ...properties }),
    readLastSuccessAt: (url) => getSetting(lastSuccessSetting)[keyOf(url)] ?? null,
    writeLastSuccessAt: (url, time) =>
      updateSetting(lastSuccessSetting, (times) => ({ ...times, [keyOf(url)]: time })),
    now: Date.now,
    // Timers of more than 24 days would fire at once.
    setTimeout: (callback, ms) => setTimeout(callback, Math.min(ms, longestTimerMs)).unref(),
    clearTimeout: (timer) => clearTimeout(timer as NodeJS.Timeout | undefined),
  };
}
