import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { CallbackRequest } from '#main/auth/sign-in/loopback-callback.ts';
import { renderResultPage } from '#main/auth/sign-in/result-page.ts';
import { workerTools } from '#shared/app-connectors/worker-protocol.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import { escapeHtml } from '#shared/escape-html.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { WorkerProvider } from './worker-provider.ts';

interface Deps {
  provider: Pick<WorkerProvider, 'callInternalTool' | 'syncAuthAfterToolCall'>;
  label: string;
  /** Opens the address to which the service sends the user back. */
  openCallback: () => Promise<SignInCallback>;
  /** What the sign-in page asks the user to grant. */
  getScopes: () => readonly string[];
  openSignInPage: (url: string, signal: AbortSignal) => Promise<void>;
  language: () => string;
  log: CategoryLogger;
}

/** Where the answer of a sign-in page arrives. */
export interface SignInCallback {
  redirectUri: string;
  /** Waits for the first answer with this state. */
  receive(state: string, signal: AbortSignal): Promise<CallbackRequest>;
  close(): void;
}

const flowTimeoutMs = 10 * 60_000;

/** Signs the user in to a worker's service in the browser. A new attempt replaces the one before. */
export class WorkerSignIn {
  readonly #deps: Deps;
  #flow: AbortController | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Whether the browser shows a sign-in page that has not led to an answer yet. */
  get isWaiting(): boolean {
    return this.#flow !== undefined;
  }

  /**
   * Settles when the user is signed in and the sign-in is stored. Returns the account's name. `onPageOpened` is called
   * once the browser shows the sign-in page.
   */
  async connect(
    scope: LocalIdentityScope,
    onPageOpened?: (url: string) => void,
  ): Promise<string | undefined> {
    const { provider, openCallback, getScopes, openSignInPage, label, log } = this.#deps;
    this.cancelPkceAuth();
    const flow = new AbortController();
    this.#flow = flow;
    const signal = AbortSignal.any([flow.signal, AbortSignal.timeout(flowTimeoutMs)]);
    let callback: SignInCallback | undefined;
    try {
      callback = await openCallback();
      signal.throwIfAborted();
      log.info('Starting PKCE Authorization Code Flow through worker', { label });
      const { authUrl, state, error } = await provider.callInternalTool(
        workerTools.START_PKCE,
        { redirectUri: callback.redirectUri, scopes: getScopes() },
        { signal },
      );
      if (typeof authUrl !== 'string' || typeof state !== 'string') {
        const reason = typeof error === 'string' && error;
        throw new Error(reason || `${label} worker did not return an auth URL`);
      }
      const answer = callback.receive(state, signal);
      await openSignInPage(authUrl, signal);
      onPageOpened?.(authUrl);
      const request = await answer;
      try {
        const account = await runWithChatIdentityScope(scope, () =>
          this.#complete(scope, request.url),
        );
        request.respond(renderResultPage(this.#deps.language()));
        return account;
      } catch (failure) {
        request.respond(buildFailureHtml(errorMessage(failure)));
        throw failure;
      }
    } catch (cause) {
      if (signal.aborted) throw new CodedError('ACCOUNT_CONNECTOR_SIGN_IN_CANCELLED', { cause });
      log.warn(`${label} sign-in failed`, { error: errorMessage(cause) });
      if (cause instanceof CodedError) throw cause;
      throw new CodedError('ACCOUNT_CONNECTOR_SIGN_IN_FAILED', {
        message: errorMessage(cause),
        details: { kind: 'appConnectors', reason: errorMessage(cause) },
        cause,
      });
    } finally {
      callback?.close();
      if (this.#flow === flow) this.#flow = undefined;
    }
  }

  /** Ends the sign-in that is waiting for the user, if there is one. */
  cancelPkceAuth(): void {
    const { provider, label, log } = this.#deps;
    if (!this.#flow) return;
    log.info(`Cancelling active ${label} PKCE auth flow`);
    this.#flow.abort();
    this.#flow = undefined;
    provider.callInternalTool(workerTools.CANCEL_PKCE).catch((error: unknown) => {
      const data = { error: errorMessage(error) };
      log.warn(`Failed to cancel ${label} PKCE flow in worker`, data);
    });
  }

  async #complete(scope: LocalIdentityScope, { searchParams }: URL): Promise<string | undefined> {
    const { provider, label } = this.#deps;
    if (!isIdentityHostScopeCurrent(scope)) throw new Error('Invalid authentication flow');
    const { success, account, error } = await provider.callInternalTool(workerTools.COMPLETE_PKCE, {
      code: searchParams.get('code') ?? undefined,
      state: searchParams.get('state') ?? undefined,
      error: searchParams.get('error') ?? undefined,
      errorDescription: searchParams.get('error_description') ?? undefined,
    });
    if (success !== true) {
      throw new Error((typeof error === 'string' && error) || `${label} did not sign you in`);
    }
    await provider.syncAuthAfterToolCall('pkce-complete');
    return typeof account === 'string' ? account : undefined;
  }
}

/** Returns the page that the browser shows after a failed sign-in. */
export function buildFailureHtml(message: string): string {
  return `<!doctype html>
<html lang="en">
  <meta charset="utf-8" />
  <title>Authorization failed</title>
  <style>body { font: 16px system-ui, sans-serif; text-align: center; margin-top: 20vh } h1 { color: #b3261e }</style>
  <h1>Authorization failed</h1>
  <p>${escapeHtml(message)}</p>
  <p>You can close this tab and try again.</p>
</html>`;
}
