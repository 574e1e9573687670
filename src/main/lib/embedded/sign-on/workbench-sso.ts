import { randomUUID } from 'node:crypto';
import type { SiteStorage } from '#platform/shell/api.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { WORKBENCH_EVENTS } from '#shared/tracking-events/workbench.ts';
import type { TrustedUrlPolicyService } from '../workbenches/packages/frame-declarations.ts';
import { CookieLog } from './cookie-log.ts';
import {
  clearWorkbenchCookieConflicts,
  hasRepairableConflict,
  listPartitionedScopes,
  meetsRequirements,
  type RecoveryRequirement,
  repairPairedResponseCookies,
  verifyWorkbenchCookieRecovery,
  type WorkbenchCookiePartitionPolicy,
} from './session-cookies.ts';

const WORKBENCH_SSO_REQUEST_TIMEOUT_MS = 20_000;

export type SsoSessionResult =
  | { success: true; origin: string; sessionEstablished: true }
  | { success: false; errorCode: string };

export interface EstablishRequest {
  /** The addresses at which the sessions begin, in their order. */
  sessions: readonly string[];
  targetSession: SiteStorage;
  /** Changes with the signed-in identity. */
  authGeneration: number;
  policyKey: string;
  signal: AbortSignal;
  diagnosticId: string;
  reason: string;
  resultOrigin: string;
}

interface Target {
  targetUrl: string;
  origin: string;
}

interface TargetRequest {
  requestId: string;
  diagnosticId: string;
  signal: AbortSignal;
  reason: string;
  /** Fails unless the site has set a cookie. */
  requireCookie: boolean;
}

interface StoreState {
  id: string;
  /** Counts the requirements for each host. A session of an earlier revision cannot be reused. */
  hostRevisions: Map<string, number>;
  successfulRevisions: Map<string, number>;
  /** By target URL, then by the name of the cookie. */
  requirements: Map<string, Map<string, RecoveryRequirement>>;
}

interface Deps {
  policy: TrustedUrlPolicyService;
  partitions: WorkbenchCookiePartitionPolicy;
  /** Lets the sign-on service recognise the user. */
  signIn: (storage: SiteStorage, url: string) => Promise<void>;
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  log: CategoryLogger;
}

/** Signs the user in to the sites that workbenches show in frames. */
export class WorkbenchSsoService {
  readonly #deps: Deps;
  readonly #cookies: CookieLog;
  readonly #stores = new WeakMap<object, StoreState>();
  readonly #inFlight = new Map<string, { requestId: string; result: Promise<SsoSessionResult> }>();
  /** Runs the requests for one host of one storage in their order. */
  readonly #hosts = new KeyedMutex();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#cookies = new CookieLog(deps.log);
  }

  /** Signs in to the site of one address, and requires that it sets a cookie. */
  async ensureAuthenticatedSession(
    url: string,
    targetSession: SiteStorage,
    options: { authGeneration: number; signal: AbortSignal; diagnosticId: string },
  ): Promise<SsoSessionResult> {
    const [target] = this.#validate([url]);
    if (!target || 'errorCode' in target) return toFailure(target?.errorCode);
    const { authGeneration, signal, diagnosticId } = options;
    const key = `legacy:${authGeneration}:${this.#stateOf(targetSession).id}:${target.origin}`;
    return this.#singleflight(key, diagnosticId, (requestId) =>
      this.#establishTarget(target, targetSession, {
        requestId,
        diagnosticId,
        signal,
        reason: 'legacy',
        requireCookie: true,
      }),
    );
  }

  /** Signs in to all sites of a policy. The first failure ends it. */
  async establishAuthenticatedSessions(request: EstablishRequest): Promise<SsoSessionResult> {
    const { targetSession, authGeneration, policyKey, signal, diagnosticId, reason } = request;
    const key = `policy:${authGeneration}:${this.#stateOf(targetSession).id}:${policyKey}`;
    return this.#singleflight(key, diagnosticId, async (requestId) => {
      const targets = this.#validate(request.sessions);
      const invalid = targets.find((target) => 'errorCode' in target);
      if (invalid) return toFailure(invalid.errorCode);
      for (const target of targets as Target[]) {
        if (signal.aborted) return toFailure('AUTH_CONTEXT_CHANGED');
        const options = { requestId, diagnosticId, signal, reason, requireCookie: false };
        const result = await this.#establishTarget(target, targetSession, options);
        if (!result.success) return result;
      }
      return { success: true, origin: request.resultOrigin, sessionEstablished: true };
    });
  }

  /** Returns whether the cookies that are there still sign the user in to all these sites. Never throws. */
  async canReuseAuthenticatedSessions(
    sessions: readonly string[],
    targetSession: SiteStorage,
    diagnosticId: string,
  ): Promise<boolean> {
    const targets = this.#validate(sessions);
    if (targets.some((target) => 'errorCode' in target)) return false;
    const state = this.#stateOf(targetSession);
    const checked = (targets as Target[]).map(({ targetUrl }) => {
      const host = new URL(targetUrl).hostname;
      return { targetUrl, host, revision: state.hostRevisions.get(host) ?? 0 };
    });
    const isBusy = (): boolean =>
      checked.some(({ host }) => this.#hosts.isBusy(hostKey(state, host)));
    if (isBusy()) return false;
    try {
      const cookies = await targetSession.cookies();
      if (isBusy()) return false;
      return checked.every(({ targetUrl, host, revision }) => {
        const isCurrent = (state.hostRevisions.get(host) ?? 0) === revision;
        const successful = state.successfulRevisions.get(targetUrl) ?? revision;
        const requirements = state.requirements.get(targetUrl)?.values() ?? [];
        return (
          isCurrent &&
          successful === revision &&
          !hasRepairableConflict(cookies, host) &&
          meetsRequirements(cookies, targetUrl, requirements)
        );
      });
    } catch (error) {
      this.#deps.log.warn('Workbench SSO cookie reuse check failed', {
        diagnosticId,
        origins: (targets as Target[]).map(({ origin }) => origin),
        error: error instanceof Error ? error.name : 'unknown',
      });
      return false;
    }
  }

  /** Demands a cookie of the next session for this address, and ends the reuse of the present one. */
  recordRecoveryRequirement(
    targetSession: SiteStorage,
    targetUrl: string,
    requirement: RecoveryRequirement,
  ): void {
    const { requirements, hostRevisions } = this.#stateOf(targetSession);
    const ofTarget = requirements.get(targetUrl) ?? new Map<string, RecoveryRequirement>();
    requirements.set(targetUrl, ofTarget.set(requirement.name, requirement));
    const host = new URL(targetUrl).hostname;
    hostRevisions.set(host, (hostRevisions.get(host) ?? 0) + 1);
  }

  #validate(urls: readonly string[]): (Target | { errorCode: string })[] {
    return urls.map((url) => {
      const result = this.#deps.policy.validate(url);
      if ('errorCode' in result) return result;
      return { targetUrl: result.value.cleanUrl, origin: result.value.origin };
    });
  }

  #singleflight(
    key: string,
    diagnosticId: string,
    start: (requestId: string) => Promise<SsoSessionResult>,
  ): Promise<SsoSessionResult> {
    const running = this.#inFlight.get(key);
    if (running) {
      const { requestId, result } = running;
      this.#deps.log.info('Workbench SSO request joined', { requestId, diagnosticId, key });
      return result;
    }
    const requestId = randomUUID();
    const result = start(requestId).finally(() => {
      if (this.#inFlight.get(key)?.requestId === requestId) this.#inFlight.delete(key);
    });
    this.#inFlight.set(key, { requestId, result });
    return result;
  }

  #establishTarget(
    target: Target,
    storage: SiteStorage,
    request: TargetRequest,
  ): Promise<SsoSessionResult> {
    const { hostname } = new URL(target.targetUrl);
    return this.#hosts.run(hostKey(this.#stateOf(storage), hostname), () =>
      this.#bootstrap(target, storage, request),
    );
  }

  /** Opens the address in the storage, so that the sign-on service can set its cookies there. */
  async #bootstrap(
    { targetUrl, origin }: Target,
    storage: SiteStorage,
    request: TargetRequest,
  ): Promise<SsoSessionResult> {
    const { requestId, diagnosticId, requireCookie } = request;
    const { log, signIn } = this.#deps;
    const startedAt = performance.now();
    const state = this.#stateOf(storage);
    const { hostname } = new URL(targetUrl);
    const { signal, dispose } = createRequestSignal(request.signal);
    const fail = (code: string, responseStatus: number | null = null): SsoSessionResult =>
      this.#fail(code, { startedAt, origin, responseStatus, request });
    const describe = (message: string) => (conflict: object) =>
      log.info(message, { requestId, diagnosticId, ...conflict });
    try {
      await this.#cookies.read(storage, targetUrl, { requestId, diagnosticId });
      await clearWorkbenchCookieConflicts(
        storage,
        targetUrl,
        signal,
        (conflict) => {
          describe('Workbench SSO cookie conflict cleared')(conflict);
          // The site has to set it again.
          this.recordRecoveryRequirement(storage, targetUrl, { name: conflict.name });
        },
        describe('Workbench SSO cookie conflict skipped'),
      );
      const revision = state.hostRevisions.get(hostname) ?? 0;
      await signIn(storage, targetUrl);
      const { status, responses } = await storage.visit(targetUrl, signal);
      for (const { url, setCookie } of responses) await this.#keep(storage, url, setCookie, signal);
      if (status >= 400) return fail('SSO_REQUEST_FAILED', status);
      // The service asks for a login on a page of its own.
      if (URL.parse(responses.at(-1)?.url ?? '')?.origin !== origin) {
        return fail('SSO_SIGN_IN_REQUIRED', status);
      }
      const ids = { requestId, diagnosticId };
      const cookies = await this.#cookies.read(storage, targetUrl, ids);
      if (requireCookie && cookies.length === 0) {
        return fail('SSO_COOKIE_RECOVERY_INCOMPLETE', status);
      }
      const requirements = requireCookie ? state.requirements.get(targetUrl)?.values() : undefined;
      await verifyWorkbenchCookieRecovery(storage, targetUrl, requirements ?? [], signal);
      state.successfulRevisions.set(targetUrl, revision);
      return { success: true, origin, sessionEstablished: true };
    } catch (error) {
      if (request.signal.aborted) return fail('AUTH_CONTEXT_CHANGED');
      return fail(
        signal.aborted ? 'SSO_REQUEST_TIMED_OUT' : (errorCode(error) ?? 'SSO_REQUEST_FAILED'),
      );
    } finally {
      dispose();
    }
  }

  /** Makes the session cookies of a response available to frames. */
  async #keep(
    storage: SiteStorage,
    url: string,
    setCookie: string[],
    signal: AbortSignal,
  ): Promise<void> {
    const { policy, partitions } = this.#deps;
    const { origin } = new URL(url);
    if (!policy.isAllowedOrigin(origin)) return;
    const headers = { 'set-cookie': setCookie };
    partitions.remember(storage, origin, listPartitionedScopes(headers, origin));
    await repairPairedResponseCookies(storage, headers, origin, signal);
    await storage.shareWithFrames(url);
  }

  #fail(
    code: string,
    facts: {
      startedAt: number;
      origin: string;
      responseStatus: number | null;
      request: TargetRequest;
    },
  ): SsoSessionResult {
    const { startedAt, origin, responseStatus, request } = facts;
    const { requestId, diagnosticId, reason } = request;
    const durationMs = Math.round(performance.now() - startedAt);
    const outcome = { origin, reason, success: false };
    this.#deps.log.warn('Workbench SSO session failed', {
      requestId,
      diagnosticId,
      ...outcome,
      errorCode: code,
      responseStatus,
      durationMs,
    });
    this.#deps.track({
      event_type: WORKBENCH_EVENTS.SSO_SESSION,
      ...outcome,
      error_code: code,
      response_status: responseStatus,
      duration_ms: durationMs,
    });
    return { success: false, errorCode: code };
  }

  #stateOf(storage: object): StoreState {
    const known = this.#stores.get(storage);
    if (known) return known;
    const state: StoreState = {
      id: randomUUID(),
      hostRevisions: new Map(),
      successfulRevisions: new Map(),
      requirements: new Map(),
    };
    this.#stores.set(storage, state);
    return state;
  }
}

/** Returns a signal that also aborts after the time-out of one request. */
export function createRequestSignal(parent: AbortSignal): {
  signal: AbortSignal;
  dispose: () => void;
} {
  const controller = new AbortController();
  const onAbort = (): void => controller.abort(parent.reason);
  if (parent.aborted) onAbort();
  parent.addEventListener('abort', onAbort, { once: true });
  const timer = setTimeout(
    () => controller.abort(new Error('Workbench SSO request timed out')),
    WORKBENCH_SSO_REQUEST_TIMEOUT_MS,
  );
  return {
    signal: controller.signal,
    dispose() {
      clearTimeout(timer);
      parent.removeEventListener('abort', onAbort);
    },
  };
}

function toFailure(code = 'INVALID_URL'): SsoSessionResult {
  return { success: false, errorCode: code };
}

function hostKey({ id }: StoreState, host: string): string {
  return `${id}:${host}`;
}
