import { randomUUID } from 'node:crypto';
import type { SiteStorage } from '#platform/shell/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';
import type {
  AuthenticatedFrameRoute,
  AuthenticatedFrameRoutes,
  RecoveryNotification,
} from './frame-routes.ts';
import type { SsoSessionResult, WorkbenchSsoService } from './workbench-sso.ts';

interface RecoveryResult {
  state: 'recovered' | 'failed';
  errorCode?: string;
  retryAfterMs?: number;
}

interface Recovery {
  key: string;
  recoveryId: string;
  startedAt: number;
  primaryRoute: AuthenticatedFrameRoute;
  sourceOrigin: string;
  /** By route, and for the views of applications also by the origin that asked. */
  deliveries: Map<string, Promise<RecoveryResult>>;
  operation: Promise<RecoveryResult>;
}

interface Deps {
  routes: AuthenticatedFrameRoutes;
  sso: Pick<
    WorkbenchSsoService,
    | 'ensureAuthenticatedSession'
    | 'establishAuthenticatedSessions'
    | 'canReuseAuthenticatedSessions'
  >;
  /** Tells the view of a route how its recovery stands. */
  notify: (route: AuthenticatedFrameRoute, notification: RecoveryNotification) => void;
  getIdentityFingerprint: () => string;
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  now?: () => number;
  log: CategoryLogger;
}

/** After a failure, the sites are left alone for this long. */
const cooldownMs = 10_000;

/** Keeps the frames in views signed in: before they load, and again after a site has refused them. */
export class AuthenticatedFrameRecoveryService {
  readonly #deps: Deps;
  readonly #recoveries = new Map<string, Recovery>();
  /** When each policy may be tried again, and why it failed. */
  readonly #cooldowns = new Map<string, { until: number; errorCode: string }>();
  /** When the sessions of each policy were established. */
  readonly #established = new Map<string, number>();
  #generation = new AbortController();
  #identityFingerprint: string | undefined;
  #authGeneration = 1;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get authGeneration(): number {
    return this.#authGeneration;
  }

  /** Signs the frames of a new view in, unless an earlier session still serves. */
  async prepare(route: AuthenticatedFrameRoute): Promise<RecoveryResult> {
    const { sessions, reuseMs = 0 } = route.policy;
    const key = runtimeKey(route);
    const establishedAt = this.#established.get(key);
    const isRecent = establishedAt !== undefined && this.#now() - establishedAt < reuseMs;
    const running = this.#recoveries.get(key);
    if (running) return running.operation;
    const { sso } = this.#deps;
    const canReuse =
      isRecent && (await sso.canReuseAuthenticatedSessions(sessions, route.storage, randomUUID()));
    if (canReuse) return { state: 'recovered' };
    return this.#start(route, [...route.policy.origins][0] ?? '', 'open').operation;
  }

  /** Starts the recovery of a route's sessions, or joins the one that runs. Resolves once the view knows the outcome. */
  recover(
    route: AuthenticatedFrameRoute,
    { sourceOrigin }: { sourceOrigin: string },
  ): Promise<RecoveryResult> {
    const key = runtimeKey(route);
    this.#established.delete(key);
    const running = this.#recoveries.get(key);
    if (running) {
      this.#deps.log.info('Workbench auth recovery joined', {
        recoveryId: running.recoveryId,
        diagnosticId: running.recoveryId,
        policyId: route.policy.policyId,
        routeId: route.routeId,
      });
    }
    const recovery = running ?? this.#start(route, sourceOrigin, 'recovery');
    return this.#subscribeToRecovery(recovery, route, sourceOrigin);
  }

  /** Ends all sessions of the former identity. Does nothing if the identity is still the same. */
  synchronizeIdentity(reason: string): void {
    const fingerprint = this.#deps.getIdentityFingerprint();
    if (this.#identityFingerprint === undefined) this.#identityFingerprint = fingerprint;
    else if (this.#identityFingerprint !== fingerprint) this.invalidateAuthContext(reason);
  }

  /** Tells every view that its sign-in is void, and forgets all of them. */
  invalidateAuthContext(reason: string): void {
    const { routes, log } = this.#deps;
    for (const route of routes.all()) {
      if (route.authGeneration !== this.#authGeneration) continue;
      const id = randomUUID();
      const origins = [...route.policy.origins].slice(0, route.declaredSource ? undefined : 1);
      for (const sourceOrigin of origins) {
        this.#notifySafely(route, {
          recoveryId: id,
          diagnosticId: id,
          policyId: route.policy.policyId,
          sourceOrigin,
          state: 'failed',
          errorCode: 'AUTH_CONTEXT_CHANGED',
        });
      }
    }
    this.#generation.abort(new Error(`Auth context changed: ${reason}`));
    this.#generation = new AbortController();
    this.#authGeneration += 1;
    this.#identityFingerprint = this.#deps.getIdentityFingerprint();
    this.#cooldowns.clear();
    this.#recoveries.clear();
    this.#established.clear();
    routes.clear();
    const authGeneration = this.#authGeneration;
    log.info('Workbench auth recovery context invalidated', { reason, authGeneration });
  }

  #start(
    route: AuthenticatedFrameRoute,
    sourceOrigin: string,
    reason: 'open' | 'recovery',
  ): Recovery {
    const key = runtimeKey(route);
    let begin = (): void => {};
    const registered = new Promise<void>((resolve) => (begin = resolve));
    const recovery: Recovery = {
      key,
      recoveryId: randomUUID(),
      startedAt: this.#now(),
      primaryRoute: route,
      sourceOrigin,
      deliveries: new Map(),
      operation: registered
        .then(() => this.#run(recovery, reason))
        .finally(() => {
          if (this.#recoveries.get(key) === recovery) this.#recoveries.delete(key);
        }),
    };
    this.#recoveries.set(key, recovery);
    begin();
    return recovery;
  }

  async #run(recovery: Recovery, reason: string): Promise<RecoveryResult> {
    const { key, recoveryId, primaryRoute } = recovery;
    const { policy, storage, authGeneration } = primaryRoute;
    const cooldown = this.#cooldowns.get(key);
    const waitMs = (cooldown?.until ?? 0) - this.#now();
    if (cooldown && waitMs > 0) {
      return this.#recordRecoveryFailure(recovery, cooldown.errorCode, waitMs);
    }
    const { signal } = this.#generation;
    const options = { authGeneration, signal, diagnosticId: recoveryId };
    const result = await (primaryRoute.declaredSource
      ? this.#ensureEach(policy.sessions, storage, options)
      : this.#deps.sso.establishAuthenticatedSessions({
          ...options,
          sessions: policy.sessions,
          targetSession: storage,
          policyKey: policy.policyId,
          reason,
          resultOrigin: recovery.sourceOrigin,
        }));
    if (signal.aborted) return this.#recordRecoveryFailure(recovery, 'AUTH_CONTEXT_CHANGED');
    if (result.success) {
      this.#cooldowns.delete(key);
      this.#established.set(key, this.#now());
      return { state: 'recovered' };
    }
    const { errorCode } = result;
    this.#cooldowns.set(key, { until: this.#now() + cooldownMs, errorCode });
    return this.#recordRecoveryFailure(recovery, errorCode, cooldownMs);
  }

  /** An application declares only origins, so that nothing but its cookie shows that a site has begun a session. */
  async #ensureEach(
    urls: readonly string[],
    storage: SiteStorage,
    options: Parameters<WorkbenchSsoService['ensureAuthenticatedSession']>[2],
  ): Promise<SsoSessionResult> {
    let result: SsoSessionResult = { success: false, errorCode: 'INVALID_URL' };
    for (const url of urls) {
      result = await this.#deps.sso.ensureAuthenticatedSession(url, storage, options);
      if (!result.success) break;
    }
    return result;
  }

  #recordRecoveryFailure(
    { recoveryId, startedAt, primaryRoute }: Recovery,
    errorCode: string,
    retryAfterMs?: number,
  ): RecoveryResult {
    const { routeId, policy } = primaryRoute;
    const durationMs = Math.round(this.#now() - startedAt);
    if (errorCode !== 'URL_NOT_ALLOWED') {
      this.#deps.track({
        event_type: WORKBENCH_EVENTS.SSO_RECOVERY,
        policy_id: policy.policyId,
        success: false,
        error_code: errorCode,
        duration_ms: durationMs,
      });
    }
    this.#deps.log.warn('Workbench auth recovery failed', {
      recoveryId,
      diagnosticId: recoveryId,
      routeId,
      policyId: policy.policyId,
      errorCode,
      retryAfterMs: retryAfterMs ?? null,
      durationMs,
    });
    return { state: 'failed', errorCode, ...(retryAfterMs !== undefined && { retryAfterMs }) };
  }

  #subscribeToRecovery(
    recovery: Recovery,
    route: AuthenticatedFrameRoute,
    sourceOrigin: string,
  ): Promise<RecoveryResult> {
    const key = route.declaredSource ? `${route.key}\0${sourceOrigin}` : route.key;
    const known = recovery.deliveries.get(key);
    if (known) return known;
    const { recoveryId } = recovery;
    const common = {
      recoveryId,
      diagnosticId: recoveryId,
      policyId: route.policy.policyId,
      sourceOrigin,
    };
    const deliver = async (): Promise<RecoveryResult> => {
      this.#notifySafely(route, { ...common, state: 'recovering' });
      const result = await recovery.operation;
      if (this.#deps.routes.isRegistered(route))
        this.#notifySafely(route, { ...common, ...result });
      return result;
    };
    const delivery = deliver();
    recovery.deliveries.set(key, delivery);
    return delivery;
  }

  #notifySafely(route: AuthenticatedFrameRoute, notification: RecoveryNotification): void {
    const { routes, notify, log } = this.#deps;
    const { declaredSource, authGeneration, routeId } = route;
    const isCurrent =
      declaredSource?.isCurrent() !== false &&
      (!declaredSource || (authGeneration === this.#authGeneration && routes.isRegistered(route)));
    if (!isCurrent) return;
    try {
      notify(route, notification);
    } catch (error) {
      const { recoveryId, diagnosticId, policyId, state } = notification;
      log.warn('Workbench auth recovery notification failed', {
        recoveryId,
        diagnosticId,
        routeId,
        policyId,
        state,
        error: errorMessage(error),
      });
    }
  }

  readonly #now = (): number => this.#deps.now?.() ?? Date.now();
}

/** Names a policy in the storage and under the identity of a route. Only one storage exists. */
function runtimeKey({ policy, authGeneration }: AuthenticatedFrameRoute): string {
  return JSON.stringify([policy.policyId, authGeneration]);
}
