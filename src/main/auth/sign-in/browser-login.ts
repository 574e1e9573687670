import { AuthError } from '#main/auth/auth-error.ts';
import type { AuthGrant } from '#main/auth/credential/credential.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import { openLoopbackCallback } from './loopback-callback.ts';
import type { OAuthClient } from './oauth-client.ts';
import { renderResultPage } from './result-page.ts';

export interface BrowserLoginParts {
  oauth: Pick<OAuthClient, 'callbackPath' | 'prepare' | 'redeem'>;
  openExternal: (url: string) => Promise<void>;
  /** Makes it the current sign-in, unless the signal fires before. */
  apply: (grant: AuthGrant, signal: AbortSignal) => Promise<void>;
  language: () => string;
  track: (event: { event_type: string; error_code?: string }) => void;
  log: CategoryLogger;
}

/** Somebody may leave the sign-in page open and come back to it, but not for ever. */
const loginTimeout = 15 * 60_000;

/** Signs in through a page in the user's browser, which leads back to a port of ours on this computer. */
export class BrowserLogin {
  readonly #parts: BrowserLoginParts;
  #controller = new AbortController();
  #completion: Promise<void> | undefined;
  #pendingUrl: string | undefined;

  constructor(parts: BrowserLoginParts) {
    this.#parts = parts;
  }

  /** The address that waits for somebody to sign in. */
  get pendingUrl(): string | undefined {
    return this.#pendingUrl;
  }

  /** Opens the sign-in page and answers its address. An earlier one leads nowhere from now on. */
  start(): Promise<string> {
    this.cancel();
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

  cancel(): void {
    this.#controller.abort(
      new AuthError('LOGIN_CANCELLED', 'login attempt cancelled or superseded'),
    );
    this.#pendingUrl = undefined;
  }

  async #logIn(signal: AbortSignal, onOpened: (authUrl: string) => void) {
    const { track, log } = this.#parts;
    const timer = setTimeout(() => this.cancel(), loginTimeout);
    track({ event_type: AUTH_EVENTS.LOGIN_START });
    try {
      await this.#visitBrowser(signal, onOpened);
      track({ event_type: AUTH_EVENTS.LOGIN_COMPLETE });
    } catch (error) {
      const code = errorCode(error);
      const isCancelled = code === 'LOGIN_CANCELLED';
      log.warn('Sign-in not completed', { code, reason: errorMessage(error) });
      track({
        event_type: isCancelled ? AUTH_EVENTS.LOGIN_CANCELLED : AUTH_EVENTS.LOGIN_FAILED,
        error_code: code,
      });
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }

  async #visitBrowser(signal: AbortSignal, onOpened: (authUrl: string) => void): Promise<void> {
    const { oauth, apply, language } = this.#parts;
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
    const { openExternal, log } = this.#parts;
    openExternal(authUrl).catch((error: unknown) => {
      log.warn('The sign-in page could not be opened', { reason: errorMessage(error) });
    });
  }
}
