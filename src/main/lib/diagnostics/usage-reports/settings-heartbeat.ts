import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { customDomainSetting } from '#main/lib/data/settings/application-settings.ts';
import { getSetting } from '#main/lib/data/settings/settings.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { isAwarenessEffectivelyEnabled } from '#main/lib/memory/awareness-settings.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SETTINGS_EVENTS } from '#shared/tracking-events/tools.ts';

const firstHeartbeatDelayMs = 60_000;
const heartbeatIntervalMs = 24 * 60 * 60_000;

/** Reports a minute after start-up, and then daily, which options are in use. Returns the function to stop. */
export function startSettingsHeartbeat(report = reportSettings): Dispose {
  let timer: NodeJS.Timeout;
  const schedule = (delayMs: number): void => {
    timer = setTimeout(() => {
      schedule(heartbeatIntervalMs);
      report();
    }, delayMs).unref();
  };
  schedule(firstHeartbeatDelayMs);
  return () => clearTimeout(timer);
}

function reportSettings(): void {
  const { scope } = getAuthManagerV2().getLocalIdentityStatus();
  trackingService.track({
    event_type: SETTINGS_EVENTS.HEARTBEAT,
    app_mode: AppProfile.appModeId,
    language: getLanguage(),
    has_custom_domain: Boolean(getSetting(customDomainSetting)),
    ...(scope && {
      memory_effectively_enabled: runWithChatIdentityScope(scope, isAwarenessEffectivelyEnabled),
    }),
  });
}
