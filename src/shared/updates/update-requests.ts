import type { AppUpdateState, UpdateOffer, UpdatePolicyState } from './update-state.ts';
import type { ReleaseNotes } from './update-query.ts';

/** The requests of pages about updates, by channel: their arguments and replies. */
export interface UpdateRequests {
  /** Returns nothing if the check was skipped or found no update. `force` also asks about deferred ones. */
  'app-update:check': (force?: boolean) => UpdateOffer | null;
  /** Checks as the application's menu does. */
  'app-update:menu-style-check': () => UpdateOffer | null;
  'app-update:download': () => void;
  /** Restarts into the update that is ready. The user may cancel. */
  'app-update:install': () => void;
  'app-update:defer': () => void;
  'app-update:reveal-installer': () => void;
  'app-update:get-policy-state': () => UpdatePolicyState;
  'app-update:get-service-state': () => AppUpdateState;
  /** Returns null if the release has no notes. The default is the offered version, else the current one. */
  'app-update:debug-fetch-release-notes': (version?: string) => ReleaseNotes | null;
  'app-update:debug-simulate-update': (update?: Partial<UpdateOffer>) => void;
  /** Exists in unpackaged builds only. */
  'app-update:debug-simulate-install-restart': () => void;
}

export interface UpdateEvents {
  'app-update:state-changed': AppUpdateState;
}
