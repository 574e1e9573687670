import { untilAborted } from '#shared/async/abort.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import {
  type Account,
  accessOf,
  assertAccessMatchesIdentity,
  type BizAccessStatus,
} from './account-service.ts';
import { AccountTokens, type AccountTokensDeps } from './account-tokens.ts';
import type { TokenSource } from './api/api-session.ts';
import { AuthError } from './auth-error.ts';
import { type AuthUser, isSameIdentity } from './credential/credential.ts';
import type { LocalIdentityStatus } from './local-identity/local-identity-service.ts';
import { isRenewalDue } from './local-identity/renewal.ts';
import type { BusinessIdentityReadiness } from './readiness.ts';
import type { AccountIdentity, AuthRuntimeContextSnapshot } from './signed-in-account.ts';

interface AccountRequestOptions {
  /** Appears in the log. */
  reason?: string;
  signal?: AbortSignal;
}

interface CalibrationOptions extends AccountRequestOptions {
  /** The identity that the token is expected to belong to. */
  identity?: AccountIdentity;
  identityVersion?: number;
}

/** `stale` means that nobody is signed in, or that the token changed during the calibration. */
type CalibrationResult = 'success' | 'stale' | 'unauthorized';

export type LogoutReason = 'user' | 'unauthorized' | 'refresh_failed';

/** Verifies with the account service whom the token belongs to and whether they may use the product. */
export abstract class VerifiedAccount extends AccountTokens {
  readonly #deps: AccountTokensDeps;
  readonly #calibrations = new SingleFlight<string, CalibrationResult>();
  protected disposed = false;

  constructor(deps: AccountTokensDeps) {
    super(deps);
    this.#deps = deps;
  }

  abstract logout(reason: LogoutReason): Promise<void>;

  getBusinessIdentityReadiness(): BusinessIdentityReadiness {
    const boundaryKey = this.boundaryKey;
    if (!boundaryKey || this.disposed || this.isCredentialAccessBlocked()) {
      return { boundaryKey, state: 'unavailable' };
    }
    if (this.isIdentityCalibrated()) return { boundaryKey, state: 'ready' };
    const isRecovering =
      this.tokens.isRefreshing ||
      this.#calibrations.isRunning(this.#calibrationKey) ||
      this.getWebIdentityRecoveryStatus() === 'restoring';
    return { boundaryKey, state: isRecovering ? 'recovering' : 'unavailable' };
  }

  /** Verifies the identity and its access, if that is due or forced. A failure is only logged. */
  async verifyLocalIdentityAccess(revision: number, force: boolean): Promise<LocalIdentityStatus> {
    const isDue = force || isRenewalDue(this.localIdentity.getStatus());
    try {
      if (isDue && revision === this.localAuthRevision && this.isAuthenticated()) {
        if (this.tokens.getAccessTokenInfo()) await this.#calibrate({ reason: 'local-identity' });
        else await this.recoverAccessForBootstrap();
      }
    } catch (error) {
      const code = error instanceof AuthError ? error.code : 'UNKNOWN';
      this.#deps.log.warn('Local identity access verification failed', { code });
    }
    // The previous verification may have expired in the meantime.
    this.localIdentity.update();
    return this.localIdentity.getStatus();
  }

  /** Refreshes an expired token and verifies the identity. Returns whether both succeeded. */
  async recoverAccessForBootstrap(): Promise<boolean> {
    const { log } = this.#deps;
    const generation = this.sessionGeneration;
    const result = await this.refreshWithResult({ emitExpiredOnCredentialFailure: false });
    if (generation !== this.sessionGeneration) return false;
    if (result.credentialRejected || result.credentialMissing) {
      const reason = result.credentialRejected ? 'rejected' : 'missing';
      log.warn('bootstrap refresh credential unavailable, logging out', { reason });
      await this.logout('refresh_failed');
    }
    if (!result.ok) return false;
    const expectedVersion = this.getIdentityVersion();
    const calibration = await this.#calibrate({ reason: 'bootstrap_after_refresh' });
    // A token of another identity raises the version, and recovers nothing of the expected one.
    if (calibration !== 'success' || expectedVersion !== this.getIdentityVersion()) return false;
    log.debug('bootstrap access recovered and calibrated');
    return true;
  }

  /** Asks whether the user's organisation admits them now. Returns false if there was no answer. */
  async refreshAccess(): Promise<boolean> {
    const reason = 'seat-changed';
    try {
      // A verification that is under way may have been answered before the organisation decided.
      const isAsking = this.#calibrations.isRunning(this.#calibrationKey);
      if (isAsking) await this.#calibrate({ reason }).catch(() => {});
      return (await this.#calibrate({ reason })) === 'success';
    } catch (error) {
      const failure = { code: errorCode(error), error: errorMessage(error) };
      this.#deps.log.warn("Failed to read the organisation's decision", failure);
      return false;
    }
  }

  /** Reads the user again from the account service. Returns null if that fails. */
  async refreshAccountStatus(options: AccountRequestOptions = {}): Promise<AuthUser | null> {
    try {
      const result = await this.calibrateIdentity(options);
      return result === 'success' ? (this.getUser() ?? null) : null;
    } catch (error) {
      const { reason = 'manual' } = options;
      const failure = { reason, code: errorCode(error), error: errorMessage(error) };
      this.#deps.log.warn('account status refresh failed (non-fatal)', failure);
      return null;
    }
  }

  /** Asks the account service whom the token belongs to. Throws if that is not the expected identity. */
  async calibrateIdentity(options: CalibrationOptions = {}): Promise<CalibrationResult> {
    if (this.isBusinessCredentialBlocked()) return 'unauthorized';
    const result = await this.#calibrate(options);
    const user = this.getUser();
    if (result !== 'success' || !user) return result;
    const { identity, identityVersion = this.getIdentityVersion() } = options;
    const isExpected = !identity || isSameIdentity(user, { ...identity, id: identity.userId });
    if (isExpected && identityVersion === this.getIdentityVersion()) return result;
    throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'identity changed');
  }

  /** Waits up to `timeoutMs` for the account service to confirm the identity of `expected`. */
  async waitForExpectedRuntimeIdentityCalibration(
    expected: AuthRuntimeContextSnapshot,
    timeoutMs: number,
  ): Promise<'ready' | 'pending' | 'changed'> {
    if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) return 'pending';
    const options = { reason: 'runtime_identity_wait', signal: AbortSignal.timeout(timeoutMs) };
    let shouldTry = true;
    while (this.matchesAuthRuntimeIdentity(expected)) {
      if (this.isIdentityCalibrated()) return 'ready';
      if (!shouldTry) return 'pending';
      const token = this.credential?.token;
      const result = await this.calibrateIdentity(options).catch(() => undefined);
      shouldTry = result === 'stale' && token !== this.credential?.token;
    }
    return 'changed';
  }

  /**
   * Records an organisation's access status, unless the token, revision or identity has changed since it was
   * requested. A status of another organisation or team revokes the identity and throws.
   */
  recordLocalBizAccess(
    token: string,
    revision: number,
    identity: AuthUser,
    bizAccess: BizAccessStatus,
  ): boolean {
    const user = this.getUser();
    const isCurrent = this.createAccountRequestGuard(token, revision);
    if (!user || !isCurrent() || !isSameIdentity(user, identity)) return false;
    this.updateCredential({ access: accessOf({ user, bizAccess }) });
    assertAccessMatchesIdentity({ user, bizAccess });
    return true;
  }

  /** Changes the user's display name. The identity key does not depend on it. */
  async renameUser(name: string): Promise<void> {
    const { usableCredential: credential, sessionGeneration } = this;
    if (!credential) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    const stored = await this.#deps.accounts.rename(credential.endpoints, this, name);
    const user = this.getUser();
    if (user && sessionGeneration === this.sessionGeneration) {
      this.#updateUser({ ...user, name: stored });
    }
  }

  get #calibrationKey(): string {
    return `${this.sessionGeneration}:${this.localAuthRevision}`;
  }

  async #calibrate({ reason = 'manual', signal }: AccountRequestOptions) {
    const calibrating = this.#calibrations.run(this.#calibrationKey, () => this.#verify(reason));
    const notify = (): void => this.readinessChanged.emit();
    notify();
    return untilAborted(calibrating.finally(notify), signal);
  }

  async #verify(reason: string): Promise<CalibrationResult> {
    const { accounts, log } = this.#deps;
    const { usableCredential: credential, localAuthRevision: revision } = this;
    if (!credential) return 'stale';
    const request = this.#trackTokens();
    const isCurrent = (): boolean => this.createAccountRequestGuard(request.token, revision)();
    try {
      const account = await accounts.readAccount(credential.endpoints, request);
      if (!isCurrent()) return 'stale';
      this.#applyAccount(account, request.token, revision);
      return 'success';
    } catch (error) {
      if (!hasErrorCode(error, 'UNAUTHORIZED')) throw error;
      if (!isCurrent()) {
        log.info('account status refresh 401 ignored (token rotated during request)');
        return this.credentialRejected ? 'unauthorized' : 'stale';
      }
      log.warn('account status refresh detected unauthorized, logging out', { reason });
      await this.logout('unauthorized');
      return 'unauthorized';
    }
  }

  /** Returns a token source for the current session that remembers the last token it handed out. */
  #trackTokens(): TokenSource & { token: string } {
    const generation = this.sessionGeneration;
    const track = async (getToken: () => Promise<string | null>): Promise<string | null> => {
      const token = generation === this.sessionGeneration ? await getToken() : null;
      if (token !== null) source.token = token;
      return token;
    };
    const source: TokenSource & { token: string } = {
      token: '',
      ensureFreshAccessToken: (options) => track(() => this.tokens.ensureFreshAccessToken(options)),
      recoverAccessTokenFromUnauthorized: (context) =>
        track(() => this.tokens.recoverAccessTokenFromUnauthorized(context)),
    };
    return source;
  }

  #applyAccount(account: Account, token: string, revision: number): void {
    const { credential } = this;
    const { user, bizAccess } = account;
    if (!credential) return;
    if (!isSameIdentity(credential.user, user)) {
      const identityVersion = credential.identityVersion + 1;
      const switched = { user, identityVersion, access: accessOf(account), verifiedAt: Date.now() };
      this.commit({ ...credential, ...switched }, 'identity-switch');
    }
    if (bizAccess) this.recordLocalBizAccess(token, revision, user, bizAccess);
    this.#updateUser(user, { verifiedAt: Date.now() });
    this.emitAuthContextCommitted('identity-calibrated');
  }

  #updateUser(user: AuthUser, verification: { verifiedAt?: number } = {}): void {
    const { name, orgName } = this.getUser() ?? {};
    this.updateCredential({ user, ...verification });
    if (name !== user.name || orgName !== user.orgName) this.announce('profile-update');
  }
}
