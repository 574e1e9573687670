import type {
  EmbeddedFrame,
  FrameResponse,
  Page,
  ResponseHeaders,
  SiteStorage,
} from '#platform/shell/api.ts';
import type { GuestRequestHold } from '#platform/shell/guests/api.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import {
  DOVRI_HOST_COMMANDS,
  DOVRI_HOST_EXTENSION_MESSAGE_TYPE,
  DOVRI_HOST_EXTENSION_METHODS,
  DOVRI_HOST_EXTENSION_NAMESPACE,
  DOVRI_HOST_EXTENSION_VERSION,
  type DovriHostExtensionEnvelope,
} from '#shared/embedded-apps/host-extension.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { TrustedUrlPolicyService } from '../workbenches/packages/frame-declarations.ts';
import { AuthenticatedFrameRecoveryService } from './frame-recovery.ts';
import {
  type AuthenticatedFrameRoute,
  AuthenticatedFrameRoutes,
  findAuthenticatedFrameRoute,
  findRouteFrame,
  type RecoveryNotification,
  type SignOnPolicy,
} from './frame-routes.ts';
import { prepareAuthenticatedFrameResponseHeaders } from './response-headers.ts';
import { WorkbenchCookiePartitionPolicy } from './session-cookies.ts';
import { WorkbenchSsoService } from './workbench-sso.ts';

export type BrowserStorage = Pick<SiteStorage, 'cookies' | 'setCookie'> & {
  holdRequests: (hold: GuestRequestHold) => Dispose;
};

interface Deps {
  /** Returns undefined in a browser whose sites cannot be signed in. */
  getStorage: () => SiteStorage | undefined;
  /** Returns the origins that the organisation allows. */
  listAllowedOrigins: () => readonly string[];
  /** Gives a storage the credential by which the product's own sites recognise the user. */
  useCredentials: (storage: BrowserStorage) => Dispose;
  getIdentityFingerprint: () => string;
  track: (event: { event_type: string } & Record<string, unknown>) => void;
  log: CategoryLogger;
}

interface Credentials {
  storage: SiteStorage;
  /** Installs the credential that a site needs. */
  hold?: GuestRequestHold;
  leave: Dispose;
}

export interface AuthenticatedView {
  page: Page;
  routeId: string;
  serverName: string;
  sessionId: string;
  policy: SignOnPolicy;
  declaredSource?: AuthenticatedFrameRoute['declaredSource'];
  /** Aborts when the view closes. */
  signal: AbortSignal;
}

/** A view does not wait longer for the sign-in of its frames. They are loaded again once it has succeeded. */
const openingTimeoutMs = 3000;
/** A site that refuses a fresh session would otherwise be loaded without end. */
const reloadPauseMs = 60_000;

/** Signs the user in to sites in the frames of views. */
export class FrameSignOn {
  readonly #deps: Deps;
  readonly #routes = new AuthenticatedFrameRoutes();
  readonly #policy = new TrustedUrlPolicyService();
  readonly #partitions = new WorkbenchCookiePartitionPolicy();
  readonly #recovery: AuthenticatedFrameRecoveryService;
  readonly #pages = new Map<Page, { stop: Dispose; views: number }>();
  readonly #refusals = new Map<string, number>();
  /** What may still set cookies. */
  readonly #running = new Set<Promise<unknown>>();
  /** Their pages may have stored more than cookies. */
  readonly #signedInOrigins = new Set<string>();
  #credentials: Credentials | undefined;
  /** Settles once no session of an earlier identity is left. */
  #cleared: Promise<void> | undefined;

  constructor(deps: Deps) {
    const { track, log, getIdentityFingerprint } = deps;
    this.#deps = deps;
    const sso = new WorkbenchSsoService({
      policy: this.#policy,
      partitions: this.#partitions,
      signIn: (storage, url) => this.#signIn(storage, url),
      track,
      log,
    });
    this.#recovery = new AuthenticatedFrameRecoveryService({
      routes: this.#routes,
      sso,
      notify: (route, notification) => this.#notify(route, notification),
      getIdentityFingerprint,
      track,
      log,
    });
  }

  /** Signs the frames of a view in until it closes. Call it before the view loads, and load it once this resolves. */
  async open({ signal, page, policy, ...view }: AuthenticatedView): Promise<void> {
    const storage = this.#deps.getStorage();
    this.synchronizeIdentity();
    await this.synchronizePolicy();
    const origins = new Set([...policy.origins].filter((it) => this.#policy.isAllowedOrigin(it)));
    if (!storage || origins.size === 0 || signal.aborted) return;
    const sessions = policy.sessions.filter((url) => origins.has(new URL(url).origin));
    const route: AuthenticatedFrameRoute = {
      ...view,
      key: `${page.id}:${view.routeId}`,
      page,
      policy: { ...policy, origins, sessions },
      storage,
      authGeneration: this.#recovery.authGeneration,
    };
    this.#routes.add(route);
    const stopWatching = this.#watch(page);
    const close = (): void => {
      signal.removeEventListener('abort', close);
      stopWaiting();
      this.#routes.release(route);
      stopWatching();
    };
    // A page that reloads does not say which views it has had.
    const stopWaiting = page.onUnloaded(close);
    signal.addEventListener('abort', close);
    await (this.#cleared ?? this.#clearSites(storage));
    for (const origin of origins) this.#signedInOrigins.add(origin);
    // Another identity may have become active.
    if (!this.#routes.isRegistered(route)) return;
    await waitAtMost(openingTimeoutMs, this.#follow(this.#recovery.prepare(route)));
  }

  /** Ends the sessions if another identity has become active. */
  synchronizeIdentity(): void {
    const { authGeneration } = this.#recovery;
    this.#recovery.synchronizeIdentity('identity-changed');
    if (this.#recovery.authGeneration === authGeneration) return;
    const storage = this.#deps.getStorage();
    if (storage) void this.#clearSites(storage);
    this.#leaveCredentials();
  }

  #follow<Result>(operation: Promise<Result>): Promise<Result> {
    this.#running.add(operation);
    const forget = (): void => void this.#running.delete(operation);
    operation.then(forget, forget);
    return operation;
  }

  /** Signs the user out of the sites that the organisation does not allow any more. */
  async synchronizePolicy(): Promise<void> {
    const allowed = this.#deps.listAllowedOrigins();
    this.#policy.replaceAllowedOrigins(allowed);
    const withdrawn = [...this.#signedInOrigins].filter((origin) => !allowed.includes(origin));
    for (const origin of withdrawn) this.#signedInOrigins.delete(origin);
    await this.#deps.getStorage()?.clear(withdrawn);
  }

  #watch(page: Page): () => void {
    const watched = this.#pages.get(page) ?? {
      stop: page.onFrameResponse((response) => this.#prepareResponse(page, response)),
      views: 0,
    };
    this.#pages.set(page, watched);
    watched.views += 1;
    return () => {
      watched.views -= 1;
      if (watched.views > 0) return;
      this.#pages.delete(page);
      watched.stop();
      if (this.#pages.size === 0) this.#leaveCredentials();
    };
  }

  async #prepareResponse(
    page: Page,
    { frame, url, status, headers }: FrameResponse,
  ): Promise<ResponseHeaders | undefined> {
    const { origin } = new URL(url);
    const route = findAuthenticatedFrameRoute(frame, page, origin, this.#routes);
    if (!route || !this.#policy.isAllowedOrigin(origin)) return undefined;
    if (status === 401) this.#recover(route, frame, origin);
    const { log } = this.#deps;
    const details = { url, headers };
    return prepareAuthenticatedFrameResponseHeaders(details, route, {
      partitions: this.#partitions,
      log,
    });
  }

  /** Begins a new session for a frame that the site has refused, and loads the frame again. */
  #recover(route: AuthenticatedFrameRoute, frame: EmbeddedFrame, sourceOrigin: string): void {
    const key = `${frame.id} ${sourceOrigin}`;
    const isRepeated = Date.now() - (this.#refusals.get(key) ?? 0) < reloadPauseMs;
    if (isRepeated) return;
    this.#refusals.set(key, Date.now());
    const reload = async (): Promise<void> => {
      const { state } = await this.#follow(this.#recovery.recover(route, { sourceOrigin }));
      if (state === 'recovered' && !frame.isGone) await frame.evaluate('location.reload()');
    };
    reload().catch((error: unknown) => {
      this.#deps.log.warn('Failed to load a signed-in frame', { error: errorMessage(error) });
    });
  }

  #notify(route: AuthenticatedFrameRoute, notification: RecoveryNotification): void {
    const view = findRouteFrame(route);
    if (!view) {
      const message = 'Authenticated frame renderer is no longer available';
      throw new CodedError('FRAME_PAGE_GONE', { message });
    }
    const data: DovriHostExtensionEnvelope = {
      namespace: DOVRI_HOST_EXTENSION_NAMESPACE,
      version: DOVRI_HOST_EXTENSION_VERSION,
      kind: 'notification',
      method: DOVRI_HOST_EXTENSION_METHODS.INVOKE_COMMAND,
      params: { name: DOVRI_HOST_COMMANDS.AUTH_SESSION_CHANGED, args: notification },
    };
    const { serverName, sessionId, routeId } = route;
    const type = DOVRI_HOST_EXTENSION_MESSAGE_TYPE;
    const message = JSON.stringify({ serverName, sessionId, routeId, type, data });
    const script = `dispatchEvent(new MessageEvent('message', { data: ${message}, source: parent }))`;
    // The view may just be closing.
    view.evaluate(script).catch(() => undefined);
  }

  /** The sign-on service recognises the user by the credential of the product's own sites. */
  async #signIn(storage: SiteStorage, url: string): Promise<void> {
    if (!this.#credentials) {
      const credentials: Credentials = { storage, leave: () => {} };
      credentials.leave = this.#deps.useCredentials({
        cookies: (address) => storage.cookies(address),
        setCookie: (cookie) => storage.setCookie(cookie),
        holdRequests(hold) {
          credentials.hold = hold;
          return () => (credentials.hold = undefined);
        },
      });
      this.#credentials = credentials;
    }
    await this.#credentials.hold?.prepare(url);
  }

  #leaveCredentials(): void {
    this.#credentials?.leave();
    this.#credentials = undefined;
  }

  /**
   * All identities share the browser of our pages, so that a site could still know the former one. A sign-on service
   * could too, although no policy names it.
   */
  #clearSites(storage: SiteStorage): Promise<void> {
    const clear = async (): Promise<void> => {
      await Promise.allSettled(this.#running);
      const origins = [...this.#signedInOrigins, ...this.#deps.listAllowedOrigins()];
      await Promise.all([storage.clear(origins), storage.clearCookies()]);
      this.#signedInOrigins.clear();
    };
    const cleared = clear();
    this.#cleared = cleared;
    cleared.catch((error: unknown) => {
      this.#deps.log.warn('Failed to remove the sessions of sites', { error: errorMessage(error) });
      // The next view tries again.
      if (this.#cleared === cleared) this.#cleared = undefined;
    });
    return cleared;
  }
}
