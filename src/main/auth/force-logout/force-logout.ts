import type { AuthManager } from '#main/auth/auth-manager.ts';
import { FORCE_LOGOUT_PROMPTS } from '#shared/account/force-logout.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';

interface ForceLogoutDeps {
  /** Returns undefined before start-up has created the manager. */
  manager: () => AuthManager | undefined;
  broadcastNotice: (prompt: string) => Promise<void>;
  track: (event: { event_type: string; [property: string]: unknown }) => void;
  log: CategoryLogger;
}

interface ForceLogoutRequest {
  /** One of `FORCE_LOGOUT_PROMPTS`, or a text that is shown as it is. */
  prompt: string;
  reason: string;
  trackingEvent?: string;
}

/** `failed` means that the user is signed out, but the stored credential could not be removed. */
type ForceLogoutResult = 'aborted' | 'completed' | 'failed';

/** Ends the session at the server's request and tells the user why. */
export class ForceLogout {
  readonly #deps: ForceLogoutDeps;
  readonly #runs = new SingleFlight<number, ForceLogoutResult>();

  constructor(deps: ForceLogoutDeps) {
    this.#deps = deps;
  }

  /** Requests for the same session share one sign-out, and only the first one's prompt is shown. */
  async executeForceLogout(request: ForceLogoutRequest): Promise<ForceLogoutResult> {
    const manager = this.#deps.manager();
    if (!manager) {
      this.#deps.log.warn('Force logout aborted: auth manager unavailable');
      return 'aborted';
    }
    const generation = manager.getAuthSessionGeneration();
    return this.#runs.run(generation, () => this.#run(manager, generation, request));
  }

  async handleUserDeletedEvent(): Promise<void> {
    const { manager: getManager, log } = this.#deps;
    const manager = getManager();
    if (!manager) return log.debug('Account deleted guard skipped: auth manager unavailable');
    if (!manager.getUser())
      return log.info('Account deleted event: no active session, skip logout');
    log.warn('Account deleted event: forcing logout');
    await this.executeForceLogout({
      prompt: FORCE_LOGOUT_PROMPTS.accountDeleted,
      reason: 'user_deleted',
      trackingEvent: AUTH_EVENTS.ACCOUNT_DELETED_LOGOUT,
    });
  }

  /** Signs out only if the server refuses the credential, so that an outage never ends a session. */
  async handleUserDisabledEvent(): Promise<void> {
    const { manager: getManager, log } = this.#deps;
    const manager = getManager();
    if (!manager) return log.debug('Account disabled guard skipped: auth manager unavailable');
    const result = await manager
      .ensureFreshAccessTokenResult({ forceRefresh: true })
      .catch((error: unknown) => {
        const failure = { error: errorMessage(error) };
        log.warn('Account disabled guard: forced refresh threw, skip logout', failure);
      });
    if (!result) return;
    if (result.token !== null) {
      return log.info(
        'Account disabled event: session still valid after forced refresh, skip logout',
      );
    }
    const { failureReason } = result;
    if (failureReason !== 'credential_rejected') {
      return log.info('Account disabled event: no logout', { failureReason });
    }
    log.warn('Account disabled event: credential rejected by server, forcing logout');
    await this.executeForceLogout({
      prompt: FORCE_LOGOUT_PROMPTS.accountDisabled,
      reason: 'user_disabled',
      trackingEvent: AUTH_EVENTS.ACCOUNT_DISABLED_LOGOUT,
    });
  }

  async #run(
    manager: AuthManager,
    generation: number,
    { prompt, reason, trackingEvent }: ForceLogoutRequest,
  ): Promise<ForceLogoutResult> {
    const { broadcastNotice, track, log } = this.#deps;
    const userId = manager.getUser()?.id;
    let result: ForceLogoutResult = 'completed';
    try {
      if (!(await manager.endSession(generation))) return 'aborted';
    } catch (error) {
      log.error('Failed to complete the forced sign-out', { reason, error: errorMessage(error) });
      result = 'failed';
    }
    if (trackingEvent) track({ event_type: trackingEvent, user_id: userId, reason });
    await broadcastNotice(prompt);
    return result;
  }
}
