import { untilAborted } from '#shared/async/abort.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { AccountSession, type AccountSessionDeps } from './account-session.ts';
import type { Account, AccountService } from './account-service.ts';
import { AuthError } from './auth-error.ts';
import type { AuthData, AuthGrant, AuthUser } from './credential/credential.ts';
import { LocalIdentityError } from './identity/errors.ts';
import { installLocalIdentitySource } from './identity/scope.ts';
import type { TransitionTicket } from './local-identity/identity-transitions.ts';
import type { LocalIdentityStatus } from './local-identity/local-identity-service.ts';
import { isRenewalDue, startLocalIdentityRenewal } from './local-identity/renewal.ts';
import type { BusinessIdentityReadiness } from './readiness.ts';
import type { AuthRuntimeContextSnapshot, IdentityGuard } from './signed-in-account.ts';
import { type ApplyLogin, BrowserLogin, type BrowserLoginDeps } from './sign-in/browser-login.ts';
import type { OAuthClient } from './sign-in/oauth-client.ts';

interface AuthManagerDeps
  extends AccountSessionDeps, Omit<BrowserLoginDeps, 'runAttempt' | 'oauth'> {
  oauth: OAuthClient;
  accounts: AccountService;
}

interface AccountRequestOptions {
  /** For the log. */
  reason?: string;
  signal?: AbortSignal;
}

/** Signs in and out, and keeps what is known of the account up to date. */
export class AuthManager extends AccountSession {
  readonly login: BrowserLogin;
  readonly #deps: AuthManagerDeps;
  readonly #calibrations = new SingleFlight<number, 'success' | 'stale' | 'unauthorized'>();
  #restored: Promise<void> | undefined;

  constructor(deps: AuthManagerDeps) {
    super(deps);
    this.#deps = deps;
    this.login = new BrowserLogin({
      ...deps,
      runAttempt: (attempt) => this.runLoginAttempt(attempt),
    });
  }

  /** Restores the stored sign-in in the background and keeps it up to date. Its end waits for what is being stored. */
  start(): AsyncDispose {
    const ends = [
      installLocalIdentitySource(this.localIdentity),
      startLocalIdentityRenewal(this),
      () => this.login.cancel(),
    ];
    void this.restore();
    return () => {
      ends.forEach((end) => end());
      return this.changes.run('', () => {});
    };
  }

  /** Settles when it is known who is signed in. That needs no network. */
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

  waitForLocalIdentityScope(scope: LocalIdentityScope, signal?: AbortSignal): Promise<void> {
    return this.localIdentity.waitForScope(scope, signal);
  }

  getBusinessIdentityReadiness(): BusinessIdentityReadiness {
    const key = this.credential && this.identityKeyOf(this.credential);
    const boundaryKey = key ? `${this.getIdentityVersion()} ${key}` : null;
    if (!key || !this.isAuthenticated()) return { boundaryKey, state: 'unavailable' };
    if (this.isIdentityCalibrated()) return { boundaryKey, state: 'ready' };
    const isCalibrating = this.#calibrations.isRunning(this.sessionGeneration);
    return { boundaryKey, state: isCalibrating ? 'recovering' : 'unavailable' };
  }

  /** Holds for the same identity also while its credential recovers. */
  captureLocalCliOperationIdentity(): IdentityGuard | null {
    const { boundaryKey } = this.getBusinessIdentityReadiness();
    const isSame = (): boolean => this.getBusinessIdentityReadiness().boundaryKey === boundaryKey;
    return boundaryKey === null ? null : isSame;
  }

  /** Asks the account service whether the identity still holds; unforced only if that was long ago. */
  async refreshLocalIdentityStatus({ force = true } = {}): Promise<LocalIdentityStatus> {
    await this.restore();
    if (force || isRenewalDue(this.getLocalIdentityStatus())) {
      await this.refreshAccountStatus({ reason: 'local-identity' });
    }
    return this.getLocalIdentityStatus();
  }

  /** The user as the account service knows them now. Null when it cannot say; nobody is signed out for that. */
  async refreshAccountStatus(options: AccountRequestOptions = {}): Promise<AuthUser | null> {
    try {
      const result = await this.calibrateIdentity(options);
      return result === 'success' ? (this.getUser() ?? null) : null;
    } catch (error) {
      const { reason = 'manual' } = options;
      const failure = { reason, code: errorCode(error), error: errorMessage(error) };
      this.#deps.log.warn('account status refresh failed (non-fatal)', failure);
      return null;
    } finally {
      // The last confirmation may have run out meanwhile.
      this.localIdentity.update();
    }
  }

  /** Has the account service say whom the token is for. `stale`: nobody is signed in, or somebody else by now. */
  async calibrateIdentity({ signal }: AccountRequestOptions = {}) {
    if (!this.isAuthenticated()) return 'stale';
    const calibrating = this.#calibrations.run(this.sessionGeneration, () => this.#calibrate());
    this.readinessChanged.emit();
    try {
      return await untilAborted(calibrating, signal);
    } finally {
      this.readinessChanged.emit();
    }
  }

  /** Gives the account service some time to confirm the identity for which something was begun. */
  async waitForExpectedRuntimeIdentityCalibration(
    expected: AuthRuntimeContextSnapshot,
    timeoutMs: number,
  ): Promise<'ready' | 'pending' | 'changed'> {
    if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return 'pending';
    if (this.isAuthenticated() && !this.isIdentityCalibrated()) {
      // Others may wait for the same answer, so that goes on when the time is up.
      await this.calibrateIdentity({ signal: AbortSignal.timeout(timeoutMs) }).catch(() => {});
    }
    if (!this.matchesAuthRuntimeIdentity(expected)) return 'changed';
    return this.isIdentityCalibrated() ? 'ready' : 'pending';
  }

  /** Without a browser. The token stays good for others, also after the sign-out here. */
  async loginWithPAT(pat: string, { signal }: { signal?: AbortSignal } = {}): Promise<void> {
    if (!pat.trim()) throw new AuthError('INVALID_PAT', 'loginWithPAT called with empty PAT');
    this.login.cancel();
    await this.runLoginAttempt(async (apply) => {
      await apply(await this.#deps.oauth.redeemPersonalToken(pat.trim(), signal), signal);
    });
  }

  isSignedInWithPAT(pat: string): boolean {
    const { refreshStrategy, refreshToken } = this.usableCredential ?? {};
    return refreshStrategy === 'pat' && refreshToken === pat.trim();
  }

  /** A later attempt takes over. One that fails leaves everything as it was. */
  async runLoginAttempt<Result>(attempt: (apply: ApplyLogin) => Promise<Result>): Promise<Result> {
    const ticket = this.localIdentity.beginTransition('auth');
    try {
      return await attempt((grant, signal) => this.#applyLogin(grant, ticket, signal));
    } finally {
      this.localIdentity.finishTransition(ticket);
    }
  }

  /** Settles when nobody is signed in and nothing of the sign-in is stored any more. */
  async logout(): Promise<void> {
    this.login.cancel();
    await this.runLoginAttempt(() =>
      this.changes.run('', async () => {
        const ended = this.credential;
        this.commit(undefined, 'logout');
        if (ended) this.revoke(ended);
        await this.#deps.store.clear();
      }),
    );
  }

  async #restore(): Promise<void> {
    const credential = await this.#deps.store.load();
    if (!credential || !this.#deps.oauth.canRestoreBrowserLoginContext(credential)) return;
    this.commit(credential, 'restored');
    void this.refreshLocalIdentityStatus();
  }

  async #applyLogin(grant: AuthGrant, ticket: TransitionTicket, signal?: AbortSignal) {
    const { accounts, store } = this.#deps;
    const tokens = {
      ensureFreshAccessToken: async () => grant.token,
      recoverAccessTokenFromUnauthorized: async () => null,
    };
    const account = await accounts.readAccount(grant.endpoints.apiOrigin, tokens, signal);
    await this.changes.run('', async () => {
      signal?.throwIfAborted();
      if (!this.localIdentity.isCurrentTransition(ticket)) {
        throw new LocalIdentityError('IDENTITY_SCOPE_STALE');
      }
      const credential: AuthData = {
        schemaVersion: 2,
        ...grant,
        authRealm: 'standard',
        loginTimestamp: Date.now(),
        ...this.#confirm(account),
      };
      if (!this.identityKeyOf(credential)) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
      await store.save(credential);
      const previous = this.credential;
      this.commit(credential, 'login');
      this.reportCommitted('identity-calibrated');
      if (previous) this.revoke(previous);
    });
  }

  async #calibrate(): Promise<'success' | 'stale' | 'unauthorized'> {
    const generation = this.sessionGeneration;
    const apiOrigin = this.credential?.endpoints.apiOrigin ?? '';
    try {
      const account = await this.#deps.accounts.readAccount(apiOrigin, this);
      if (generation !== this.sessionGeneration || !this.credential) return 'stale';
      const { identityVersion } = this.credential;
      const credential = { ...this.credential, ...this.#confirm(account) };
      if (credential.identityVersion === identityVersion) this.credential = credential;
      else this.commit(credential, 'identity-switch');
      this.localIdentity.update();
      this.store();
      this.reportCommitted('identity-calibrated');
      return 'success';
    } catch (error) {
      if (generation !== this.sessionGeneration) return 'stale';
      if (errorCode(error) === 'UNAUTHORIZED') return 'unauthorized';
      throw error;
    }
  }

  #confirm({ user, access }: Account) {
    const { user: previous, identityVersion = 0 } = this.credential ?? {};
    const isOther = previous !== undefined && !isSameIdentity(previous, user);
    const verifiedAt = Date.now();
    return { user, access, verifiedAt, identityVersion: identityVersion + (isOther ? 1 : 0) };
  }
}

function isSameIdentity(a: AuthUser, b: AuthUser): boolean {
  return a.id === b.id && a.orgId === b.orgId && a.teamId === b.teamId;
}
