import { desktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import {
  createLoginIntentStore,
  type LoginIntentStore,
} from '#main/lib/desktop/deep-links/login-intent.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { getAuthManagerV2 } from './accounts.ts';

const completionTtlMs = 15 * 60_000;
/** The places whose links may be told apart in the statistics. */
const knownSources = new Set(['web', 'mail', 'document']);

let store: LoginIntentStore | undefined;

/** Returns the sign-in requests of links, which the sign-in page collects. */
export function getLoginIntents(): LoginIntentStore {
  store ??= createLoginIntentStore({
    completionTtlMs,
    isAuthenticated: () => getAuthManagerV2().getLocalIdentityStatus().state === 'active',
    notifyRenderers: () => desktopApiIpc.broadcast('auth:auto-login-requested', undefined),
  });
  return store;
}

/** Handles a link that asks the user to sign in. */
export function requestAutoLogin(source: string, edition?: string): void {
  const outcome = getLoginIntents().requestAutoLogin({ source, edition });
  trackingService.track({
    event_type: AUTH_EVENTS.DEEPLINK_AUTO_LOGIN,
    source: knownSources.has(source) ? source : 'unknown',
    outcome,
  });
}
