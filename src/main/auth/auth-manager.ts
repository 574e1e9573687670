import { randomUUID } from 'node:crypto';
import { backoffDelay } from '#shared/async/backoff.ts';
import { type AsyncDispose, type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { UserPlan } from './account-records/plan.ts';
import { type Account, accessOf, assertAccessMatchesIdentity } from './account-service.ts';
import { fixedToken } from './api/api-session.ts';
import { AuthError } from './auth-error.ts';
import {
  type AuthData,
  type AuthGrant,
  type AuthUser,
  isSameIdentity,
} from './credential/credential.ts';
import { canRestoreBrowserLoginContext } from './credential/login-context.ts';
import { IdentitySwitching, type IdentitySwitchingDeps } from './identity-switching.ts';
import { LocalIdentityError } from './identity/errors.ts';
import { installLocalIdentitySource } from './identity/scope.ts';
import type { TransitionTicket } from './local-identity/identity-transitions.ts';
import type { LocalIdentityStatus } from './local-identity/local-identity-service.ts';
import { startLocalIdentityRenewal } from './local-identity/renewal.ts';
import {
  BrowserLogin,
  type BrowserLoginDeps,
  type CancelReason,
  type WaitForLoginOptions,
} from './sign-in/browser-login.ts';
import { type BrowserLoginOptions, resolveLoginStrategy } from './sign-in/login-strategies.ts';
import type { LoginServices } from './sign-in/login-services.ts';
import { exchangePersonalToken } from './sign-in/personal-token.ts';
import type { LogoutReason } from './verified-account.ts';

interface AuthManagerDeps extends IdentitySwitchingDeps, Omit<BrowserLoginDeps, 'runAttempt'> {
  /** Removes what the account left in web sessions and other programs. It never rejects. */
  cleanUpAfterLogout?: (ended: AuthData, reason: string) => Promise<void>;
  /** The first pause before a stored sign-in is read again whose key is in a locked keyring. */
  keyringCheckMs?: number;
}

/** An account that the user has signed in with only to prove that it is theirs. */
export interface VerifiedAccount {
  identityKey: string;
  user: AuthUser;
  /** Null if the account has none, or the service does not say. */
  plan: UserPlan | null;
}

const refreshAtQuitTimeoutMs = 1500;
const maxKeyringCheckMs = 15_000;

/** The one holder of the signed-in account. This class adds its lifecycle, signing in and signing out. */
export class AuthManager extends IdentitySwitching {
  readonly #deps: AuthManagerDeps;
  readonly #login: BrowserLogin;
  #restored: Promise<void> | undefined;
  #subscriptions: Dispose[] = [];

  constructor(deps: AuthManagerDeps) {
    super(deps);
    this.#deps = deps;
    this.#login = new BrowserLogin({
      ...deps,
      runAttempt: (attempt, signal) =>
        this.runLoginAttempt((ticket) =>
          attempt((grant) => this.#applyLogin(grant, ticket, signal)),
        ),
    });
  }

  /** Restores the stored sign-in in the background and keeps it verified until disposed. */
  start(): AsyncDispose {
    this.disposed = false;
    this.#subscriptions = [
      installLocalIdentitySource(this.localIdentity),
      startLocalIdentityRenewal(this),
    ];
    void this.restore();
    return () => this.dispose();
  }

  /** Stops all timers and pending sign-ins. Resolves when pending writes have finished. */
  async dispose(): Promise<void> {
    this.disposed = true;
    this.abortIdentitySwitch();
    this.cancelPendingDeviceFlow();
    disposeAll(this.#subscriptions.splice(0));
    this.readinessChanged.emit();
    // The server may already have rotated the refresh token, and losing the new one would end the session.
    await this.tokens.waitForRefresh(AbortSignal.timeout(refreshAtQuitTimeoutMs));
    await this.changes.run('', () => {});
  }

  /** Resolves when the stored credential has been loaded. It needs no network. */
  restore(): Promise<void> {
    this.#restored ??= this.changes.run('', () => this.#restore());
    return this.#restored;
  }

  getLocalIdentityStatus(): LocalIdentityStatus {
    return this.localIdentity.getStatus();
  }

  requireLocalIdentityScope(): LocalIdentityScope {
    return this.localIdentity.requireScope();
  }

  assertLocalIdentityScope(scope: LocalIdentityScope): void {
    this.localIdentity.assertScope(scope);
  }

  /** Verifies the identity with the account service; without `force`, only if that is due. */
  async refreshLocalIdentityStatus({ force = true } = {}): Promise<LocalIdentityStatus> {
    await this.restore();
    return this.verifyLocalIdentityAccess(this.localAuthRevision, force);
  }

  /** The address of the sign-in page that is waiting for the user. */
  get pendingLoginUrl(): string | undefined {
    return this.#login.pendingUrl;
  }

  /** Cancels any pending sign-in, opens the page of a new one and returns its address. */
  startBrowserLogin(options: BrowserLoginOptions = {}): Promise<string> {
    return this.#login.start(options);
  }

  reopenLoginPage(): void {
    this.#login.reopen();
  }

  /** Settles with the outcome of the latest sign-in. All callers share one completion. */
  waitForLogin(options: WaitForLoginOptions = {}): Promise<void> {
    return this.#login.wait(options);
  }

  cancelPendingDeviceFlow(reason: CancelReason = 'cancelled'): void {
    this.#login.cancel(reason);
  }

  /**
   * Has the user sign in with another account, and returns it. The current session stays in place, and the new one ends at
   * once. `onRefused` receives copies of the sign-in service's error responses.
   */
  async verifyOtherAccount({
    signal,
    onRefused,
  }: {
    signal: AbortSignal;
    onRefused: (response: Response) => void;
  }): Promise<VerifiedAccount> {
    const { accounts, openSignInPage, language, log } = this.#deps;
    const fetch: LoginServices['fetch'] = async (...request) => {
      const response = await this.#deps.services.fetch(...request);
      if (!response.ok) onRefused(response.clone());
      return response;
    };
    const services = { ...this.#deps.services, fetch };
    let verified: VerifiedAccount | undefined;
    const verify = async (grant: AuthGrant): Promise<void> => {
      try {
        const tokens = fixedToken(grant.token);
        const account = await accounts.readAccount(grant.endpoints, tokens, signal);
        const plan = await accounts.readPlan(grant.endpoints, tokens).catch(() => null);
        const identityKey = this.identityKeyOf(toCredential(grant, account, 0));
        if (!identityKey) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
        verified = { identityKey, user: account.user, plan };
      } finally {
        this.revoke(grant);
      }
    };
    const flow = await resolveLoginStrategy(services, {})(services, signal, language());
    const page = new AbortController();
    // The browser may still be signed in, with the current account or with that of somebody else.
    const authUrl = new URL(flow.authUrl);
    authUrl.searchParams.set('prompt', 'login');
    try {
      signal.throwIfAborted();
      const completion = flow.complete(verify);
      openSignInPage(authUrl.href, page.signal).catch((error: unknown) => {
        log.warn('Failed to open the sign-in page', { reason: errorMessage(error) });
      });
      await completion;
      signal.throwIfAborted();
      return verified!;
    } finally {
      page.abort();
      flow.dispose();
    }
  }

  /** Signs in with a personal access token. Signing out later leaves that token valid. */
  async loginWithPAT(pat: string, { signal }: { signal?: AbortSignal } = {}): Promise<void> {
    if (!pat.trim()) throw new AuthError('INVALID_PAT', 'loginWithPAT called with empty PAT');
    this.cancelPendingDeviceFlow();
    try {
      await this.runLoginAttempt(async (ticket) => {
        const grant = await exchangePersonalToken(this.#deps.services, pat.trim(), signal);
        await this.#applyLogin(grant, ticket, signal);
      });
    } catch (error) {
      throw signal?.aborted ? new LocalIdentityError('IDENTITY_SCOPE_STALE') : error;
    }
  }

  isSignedInWithPAT(pat: string): boolean {
    const { refreshStrategy, refreshToken } = this.usableCredential ?? {};
    return refreshStrategy === 'pat' && refreshToken === pat.trim();
  }

  /** Moves a browser sign-in to a session of the account website. Returns whether its first token arrived. */
  async startWebIdentitySession(): Promise<boolean> {
    const credential = this.usableCredential;
    if (!credential?.endpoints.protocol || credential.refreshStrategy !== 'oauth') {
      throw new AuthError('REAUTH_REQUIRED', 'caller authorization requires reauthentication', {
        recovery: 'sign-in',
      });
    }
    const webIdentitySession = { sessionId: randomUUID(), phase: 'restoring' } as const;
    this.updateCredential({ schemaVersion: 3, webIdentitySession });
    return this.refresh();
  }

  /** Opens the transition of a sign-in attempt, which makes every earlier attempt stale. */
  beginLoginTransition(): TransitionTicket {
    this.localAuthRevision += 1;
    return this.localIdentity.beginTransition('auth');
  }

  /** Runs a sign-in attempt. The current session stays in place unless the attempt succeeds. */
  async runLoginAttempt<Result>(
    attempt: (ticket: TransitionTicket) => Promise<Result>,
    ticket = this.beginLoginTransition(),
  ): Promise<Result> {
    try {
      // A sign-out may still be deleting the credential file.
      await this.changes.run('', () => {});
      this.#assertCurrent(ticket);
      return await attempt(ticket);
    } finally {
      this.localIdentity.finishTransition(ticket);
    }
  }

  /**
   * Ends the session and clears the stored credential. If it was the server that ended it, the identity is
   * paused instead, so that its work continues when the same user signs in again.
   */
  async logout(reason: LogoutReason = 'user'): Promise<void> {
    this.#deps.log.info('Signing out', { reason });
    if (reason === 'user') {
      await this.#signOut(reason, () => true);
      return;
    }
    if (!this.credential) return;
    if (this.usableCredential) this.revoke(this.usableCredential);
    this.rejectCredential(true);
    await this.changes.run('', () => {});
  }

  /** Signs out at the server's request. Returns false if the session of that generation has already ended. */
  async endSession(generation: number): Promise<boolean> {
    const isCurrent = (): boolean => !!this.credential && generation === this.sessionGeneration;
    return isCurrent() && this.#signOut('forced', isCurrent);
  }

  async #signOut(reason: 'user' | 'forced', isCurrent: () => boolean): Promise<boolean> {
    const { store, cleanUpAfterLogout } = this.#deps;
    this.cancelPendingDeviceFlow();
    const ticket = this.beginLoginTransition();
    const signOut = async (): Promise<boolean> => {
      if (!isCurrent()) return false;
      const ended = this.credential;
      this.commit(undefined, 'logout');
      if (ended) this.revoke(ended);
      await Promise.all([store.clear(), ended && cleanUpAfterLogout?.(ended, `${reason}_logout`)]);
      return true;
    };
    return this.changes.run('', signOut).finally(() => this.localIdentity.finishTransition(ticket));
  }

  async #restore(keyringChecks = 0): Promise<void> {
    const { store, services } = this.#deps;
    const credential = await store.load();
    if (store.isKeyMissing) this.#restoreLater(keyringChecks);
    if (!credential) return;
    const { authRealm, endpoints } = credential;
    if (!canRestoreBrowserLoginContext(authRealm, endpoints, services.deployment())) return;
    this.commit(credential, 'restored');
    void this.refreshLocalIdentityStatus();
  }

  /** The user may unlock the keyring after the start, unless they sign in again before. */
  #restoreLater(keyringChecks: number): void {
    const { keyringCheckMs: firstMs = 2000 } = this.#deps;
    const again = async (): Promise<void> => {
      if (this.disposed || this.credential) return;
      await this.#restore(keyringChecks + 1);
    };
    const delayMs = backoffDelay(keyringChecks, { firstMs, maxMs: maxKeyringCheckMs });
    setTimeout(() => void this.changes.run('', again), delayMs).unref();
  }

  async #applyLogin(grant: AuthGrant, ticket: TransitionTicket, signal?: AbortSignal) {
    const { accounts, store } = this.#deps;
    const account = await accounts.readAccount(grant.endpoints, fixedToken(grant.token), signal);
    assertAccessMatchesIdentity(account);
    await this.changes.run('', async () => {
      signal?.throwIfAborted();
      this.#assertCurrent(ticket);
      const previous = this.credential;
      const hasChanged = previous !== undefined && !isSameIdentity(previous.user, account.user);
      const identityVersion = (previous?.identityVersion ?? 0) + (hasChanged ? 1 : 0);
      const credential = toCredential(grant, account, identityVersion);
      if (!this.identityKeyOf(credential)) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
      await store.save(credential);
      this.commit(credential, 'login');
      this.emitAuthContextCommitted('identity-calibrated');
      if (previous) this.revoke(previous);
    });
  }

  #assertCurrent(ticket: TransitionTicket): void {
    if (!this.localIdentity.isCurrentTransition(ticket)) {
      throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
    }
  }
}

function toCredential(grant: AuthGrant, account: Account, identityVersion: number): AuthData {
  return {
    ...grant,
    schemaVersion: 2,
    user: account.user,
    access: accessOf(account),
    identityVersion,
    loginTimestamp: Date.now(),
    verifiedAt: Date.now(),
  };
}
