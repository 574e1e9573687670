import { AuthError } from '#main/auth/auth-error.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AUTH_EVENTS } from '#shared/tracking-events/auth.ts';
import type { ApplyLogin } from './login-flow.ts';
import type { LoginServices } from './login-services.ts';
import { type BrowserLoginOptions, resolveLoginStrategy } from './login-strategies.ts';
import { type LoginAttemptRecord, takeLoginTerminalProperties } from './login-telemetry.ts';

export interface BrowserLoginDeps {
  services: LoginServices;
  /** Shows the page. `signal` aborts when it is no longer needed. */
  openSignInPage: (url: string, signal: AbortSignal) => Promise<void>;
  runAttempt: (attempt: (apply: ApplyLogin) => Promise<void>, signal: AbortSignal) => Promise<void>;
  language: () => string;
  track: (event: { event_type: string; [property: string]: unknown }) => void;
  log: CategoryLogger;
}

export interface WaitForLoginOptions {
  /** The page that the caller showed. The wait fails if a later attempt has replaced it. */
  expectedAuthUrl?: string;
  /** Cancels the attempt. */
  signal?: AbortSignal;
}

export type CancelReason = 'cancelled' | 'superseded' | 'timeout';

interface Attempt extends LoginAttemptRecord {
  controller: AbortController;
  openPage: BrowserLoginDeps['openSignInPage'];
  authUrl?: string;
  /** Closes the window that shows `authUrl`. */
  page?: AbortController;
  completion?: Promise<void>;
}

const loginTimeoutMs = 15 * 60_000;

const terminalEvents = {
  completed: AUTH_EVENTS.LOGIN_COMPLETE,
  failed: AUTH_EVENTS.LOGIN_FAILED,
  cancelled: AUTH_EVENTS.LOGIN_CANCELLED,
};

/** Runs one interactive sign-in at a time: opens its page, waits for it and records the outcome. */
export class BrowserLogin {
  readonly #deps: BrowserLoginDeps;
  #latest: Attempt | undefined;

  constructor(deps: BrowserLoginDeps) {
    this.#deps = deps;
  }

  get pendingUrl(): string | undefined {
    return this.#latest?.terminal ? undefined : this.#latest?.authUrl;
  }

  start(options: BrowserLoginOptions): Promise<string> {
    this.cancel('superseded');
    const { realm = 'standard', method = 'browser' } = options;
    const attempt: Attempt = {
      controller: new AbortController(),
      openPage: options.openPage ?? this.#deps.openSignInPage,
      properties: { realm, method, phase: 'init' },
      terminal: false,
    };
    this.#latest = attempt;
    return new Promise((resolve, reject) => {
      attempt.completion = this.#run(attempt, options, resolve);
      attempt.completion.catch(reject);
    });
  }

  async wait({ expectedAuthUrl, signal }: WaitForLoginOptions): Promise<void> {
    const attempt = this.#latest;
    if (!attempt || (expectedAuthUrl !== undefined && expectedAuthUrl !== attempt.authUrl)) {
      throw cancellation();
    }
    const cancel = (): void => this.#cancel(attempt, 'cancelled');
    if (signal?.aborted) cancel();
    signal?.addEventListener('abort', cancel);
    try {
      await attempt.completion;
    } finally {
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Shows the page of the pending sign-in again. */
  reopen(): void {
    if (this.#latest && this.pendingUrl) this.#open(this.#latest, this.pendingUrl);
  }

  cancel(reason: CancelReason): void {
    if (this.#latest) this.#cancel(this.#latest, reason);
  }

  #cancel(attempt: Attempt, reason: CancelReason): void {
    const error = cancellation();
    this.#finish(attempt, 'cancelled', { error, reason });
    attempt.controller.abort(error);
  }

  async #run(attempt: Attempt, options: BrowserLoginOptions, onOpened: (authUrl: string) => void) {
    const { services, runAttempt, language, track, log } = this.#deps;
    const { signal } = attempt.controller;
    const timer = setTimeout(() => this.#cancel(attempt, 'timeout'), loginTimeoutMs);
    track({ event_type: AUTH_EVENTS.LOGIN_START, ...attempt.properties });
    const runFlow = async (apply: ApplyLogin): Promise<void> => {
      const flow = await resolveLoginStrategy(services, options)(services, signal, language());
      try {
        signal.throwIfAborted();
        attempt.authUrl = flow.authUrl;
        attempt.properties.phase = 'poll';
        const completion = flow.complete(apply);
        this.#open(attempt, flow.authUrl);
        onOpened(flow.authUrl);
        await completion;
      } finally {
        attempt.page?.abort();
        flow.dispose();
      }
    };
    try {
      await runAttempt(runFlow, signal);
      this.#finish(attempt, 'completed');
    } catch (error) {
      log.warn('Failed to sign in', { code: errorCode(error), reason: errorMessage(error) });
      const terminal = hasErrorCode(error, 'LOGIN_CANCELLED') ? 'cancelled' : 'failed';
      this.#finish(attempt, terminal, { error });
      throw signal.aborted ? signal.reason : error;
    } finally {
      clearTimeout(timer);
    }
  }

  #finish(
    attempt: Attempt,
    terminal: keyof typeof terminalEvents,
    { error, reason }: { error?: unknown; reason?: CancelReason } = {},
  ): void {
    const properties = takeLoginTerminalProperties(attempt, terminal, error);
    if (properties)
      this.#deps.track({ event_type: terminalEvents[terminal], ...properties, reason });
  }

  /** A page that fails to open does not end the attempt, because the user can open it again. */
  #open(attempt: Attempt, authUrl: string): void {
    const { log } = this.#deps;
    attempt.page?.abort();
    attempt.page = new AbortController();
    attempt.openPage(authUrl, attempt.page.signal).catch((error: unknown) => {
      log.warn('Failed to open the sign-in page', { reason: errorMessage(error) });
    });
  }
}

function cancellation(): AuthError {
  return new AuthError('LOGIN_CANCELLED', 'login attempt cancelled or superseded');
}
