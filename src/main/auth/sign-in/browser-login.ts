import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthGrant } from '#main/auth/credential/credential.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { openLoopbackCallback } from './loopback-callback.ts';
import type { OAuthClient } from './oauth-client.ts';
import { renderResultPage } from './result-page.ts';

/** Makes it the current sign-in, unless a later attempt has begun or the signal fires. */
export type ApplyLogin = (grant: AuthGrant, signal?: AbortSignal) => Promise<void>;

export interface BrowserLoginDeps {
  oauth: Pick<OAuthClient, 'callbackPath' | 'prepare' | 'redeem'>;
  openExternal: (url: string) => Promise<void>;
  runAttempt: (attempt: (apply: ApplyLogin) => Promise<void>) => Promise<void>;
  language: () => string;
  track: (event: { event_type: string; [property: string]: unknown }) => void;
  log: CategoryLogger;
}

/** Somebody may leave the sign-in page open and come back to it, but not for ever. */
const loginTimeout = 15 * 60_000;

/** Signs in through a page in the user's browser, which leads back to a port of ours on this computer. */
export class BrowserLogin {
  readonly #deps: BrowserLoginDeps;
  #controller = new AbortController();
  #completion: Promise<void> | undefined;
  #pendingUrl: string | undefined;

  constructor(deps: BrowserLoginDeps) {
    this.#deps = deps;
  }

  /** The address that waits for somebody to sign in. */
  get pendingUrl(): string | undefined {
    return this.#pendingUrl;
  }

  /** Opens the sign-in page and answers its address. An earlier one leads nowhere from now on. */
  start(): Promise<string> {
    this.cancel('superseded');
    this.#controller = new AbortController();
    const { signal } = this.#controller;
    return new Promise((resolve, reject) => {
      this.#completion = this.#logIn(signal, resolve);
      this.#completion.catch(reject);
    });
  }

  /** Settles like the latest attempt. */
  async wait(): Promise<void> {
    await this.#completion;
  }

  cancel(reason: 'cancelled' | 'superseded' | 'timeout' = 'cancelled'): void {
    const message = 'login attempt cancelled or superseded';
    this.#controller.abort(new AuthError('LOGIN_CANCELLED', message, { cause: reason }));
    this.#pendingUrl = undefined;
  }

  async #logIn(signal: AbortSignal, onOpened: (authUrl: string) => void) {
    const { runAttempt, track, log } = this.#deps;
    const timer = setTimeout(() => this.cancel('timeout'), loginTimeout);
    let phase = 'init';
    const onVisible = (authUrl: string): void => {
      phase = 'poll';
      onOpened(authUrl);
    };
    track({ event_type: AUTH_EVENTS.LOGIN_START });
    try {
      await runAttempt((apply) => this.#visitBrowser(signal, onVisible, apply));
      track({ event_type: AUTH_EVENTS.LOGIN_COMPLETE });
    } catch (error) {
      log.warn('Sign-in not completed', { code: errorCode(error), reason: errorMessage(error) });
      track({ ...describeLoginFailure(error), phase });
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  async #visitBrowser(
    signal: AbortSignal,
    onOpened: (authUrl: string) => void,
    apply: ApplyLogin,
  ): Promise<void> {
    const { oauth, language } = this.#deps;
    const callback = await openLoopbackCallback(oauth.callbackPath);
    try {
      const request = await oauth.prepare(callback.redirectUri, signal);
      const returning = callback.receive(request.state, signal);
      this.#pendingUrl = request.authUrl;
      this.#open(request.authUrl);
      onOpened(request.authUrl);
      const visit = await returning;
      try {
        await apply(await oauth.redeem(request, visit.url, signal), signal);
        visit.answer(renderResultPage(language()));
      } catch (error) {
        visit.answer(renderResultPage(language(), { error }));
        throw error;
      }
    } finally {
      callback.close();
      if (signal === this.#controller.signal) this.#pendingUrl = undefined;
    }
  }

  /** A page that does not open is no failure yet: the user can have it opened again. */
  #open(authUrl: string): void {
    const { openExternal, log } = this.#deps;
    openExternal(authUrl).catch((error: unknown) => {
      log.warn('The sign-in page could not be opened', { reason: errorMessage(error) });
    });
  }
}

/** For the counting of failures: codes only, no texts and no addresses. */
function describeLoginFailure(error: unknown) {
  const failure: Partial<AuthError> = error instanceof AuthError ? error : {};
  const isCancelled = failure.code === 'LOGIN_CANCELLED';
  return {
    event_type: isCancelled ? AUTH_EVENTS.LOGIN_CANCELLED : AUTH_EVENTS.LOGIN_FAILED,
    reason: typeof failure.cause === 'string' ? failure.cause : undefined,
    error_code: errorCode(error),
    operation: failure.operation,
    http_status: failure.status,
    server_error_code: failure.serverErrorCode,
    network_error_type: failure.networkErrorType,
    request_id: failure.requestId,
  };
}
