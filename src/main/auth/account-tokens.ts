import {
  type AccessTokenInfo,
  AccessTokens,
  type FreshTokenOptions,
  type RefreshOptions,
} from './access-tokens.ts';
import type { AccountService } from './account-service.ts';
import { AccountSession, type AccountSessionDeps } from './account-session.ts';
import type { TokenSource, UnauthorizedContext } from './api/api-session.ts';
import type { AuthData } from './credential/credential.ts';
import { renewTokens } from './sign-in/token-renewal.ts';
import { recoverWebIdentity } from './sign-in/web-identity-recovery.ts';

export interface AccountTokensDeps extends AccountSessionDeps {
  accounts: AccountService;
}

type TokenFailureReason = 'credential_rejected' | 'transient' | 'signed_out' | 'access_denied';
type TokenResult = { token: string } | { token: null; failureReason: TokenFailureReason };

interface RefreshResult {
  ok: boolean;
  credentialRejected: boolean;
  credentialMissing: boolean;
}

/** The token operations of the account. None hands out a token while the organisation denies access. */
export abstract class AccountTokens extends AccountSession implements TokenSource {
  readonly #deps: AccountTokensDeps;
  /** Ignores a denied access, so that the account service can be asked whether it still applies. */
  protected readonly tokens: AccessTokens;

  constructor(deps: AccountTokensDeps) {
    super(deps);
    this.#deps = deps;
    this.tokens = new AccessTokens({
      credential: () => this.usableCredential,
      sessionGeneration: () => this.sessionGeneration,
      refresh: (credential) => this.#renew(credential),
      onRefreshed: (change) => {
        this.updateCredential(change);
        this.announce('credential-refresh');
      },
      onRejected: (shouldEmitExpired) => this.rejectCredential(shouldEmitExpired),
      onActivity: () => this.readinessChanged.emit(),
      log: deps.log,
    });
  }

  /** Returns the current token if it is usable. Never refreshes. */
  getAccessToken(): string | null {
    return this.getAccessTokenInfo()?.token ?? null;
  }

  getAccessTokenInfo(): AccessTokenInfo | null {
    const isUnverified = this.hasWebIdentitySession() && !this.isIdentityCalibrated();
    return isUnverified || this.isCredentialAccessBlocked()
      ? null
      : this.tokens.getAccessTokenInfo();
  }

  /** Returns null if nobody is signed in or access is denied. Throws if a needed refresh fails transiently. */
  ensureFreshAccessToken(options?: FreshTokenOptions): Promise<string | null> {
    return this.#forCurrentSession(() => this.tokens.ensureFreshAccessToken(options));
  }

  /** Like `ensureFreshAccessToken`, but returns the reason of a failure instead of throwing. */
  async ensureFreshAccessTokenResult(options?: FreshTokenOptions): Promise<TokenResult> {
    const token = await this.ensureFreshAccessToken(options).catch(() => null);
    return token === null ? { token, failureReason: this.#failureReason() } : { token };
  }

  async ensureFreshAccessTokenInfo(options?: FreshTokenOptions): Promise<AccessTokenInfo | null> {
    const token = await this.ensureFreshAccessToken(options);
    const info = this.getAccessTokenInfo();
    return info?.token === token ? info : null;
  }

  /** Returns the token with which to repeat a request after a 401, or null if it must not be repeated. */
  async recoverAccessTokenFromUnauthorized(
    context: Partial<UnauthorizedContext> = {},
  ): Promise<string | null> {
    if (context.signal?.aborted) return null;
    const decided = this.checkUnauthorizedSource(context);
    if (decided) return decided.token;
    return this.#forCurrentSession(() => this.tokens.recoverAccessTokenFromUnauthorized(context));
  }

  /** Settles a 401 that belongs to an earlier session or token. Returns undefined if recovery should go on. */
  checkUnauthorizedSource(context: Partial<UnauthorizedContext>): TokenResult | undefined {
    const { rejectedToken, expectedSessionGeneration, expectedIdentityVersion } = context;
    const transient = { token: null, failureReason: 'transient' } as const;
    const expectations = [
      [expectedSessionGeneration, this.sessionGeneration],
      [expectedIdentityVersion, this.getIdentityVersion()],
    ].filter(([expected]) => expected !== undefined);
    if (expectations.some(([expected, actual]) => expected !== actual)) return transient;
    const isOlderToken = rejectedToken !== undefined && rejectedToken !== this.credential?.token;
    if (!isOlderToken || !this.hasWebIdentitySession()) return undefined;
    const token = expectations.length === 2 ? this.getAccessToken() : null;
    return token === null ? transient : { token };
  }

  async refresh(): Promise<boolean> {
    return (await this.refreshWithResult()).ok;
  }

  /** Refreshes the token. Never throws. */
  async refreshWithResult(options: RefreshOptions = {}): Promise<RefreshResult> {
    const credentialMissing = !this.credential?.refreshToken;
    const token = credentialMissing ? null : await this.tokens.refresh(options).catch(() => null);
    return { ok: token !== null, credentialRejected: this.credentialRejected, credentialMissing };
  }

  /** Returns the token for requests to the account website while its session is being restored. */
  webIdentityOperationCredential(): string | null {
    const { phase, restore } = this.credential?.webIdentitySession ?? {};
    if (this.isCredentialAccessBlocked() || phase !== 'restoring' || !restore) return null;
    const unexpired = [restore.candidate, restore].find(
      (entry) => entry && Date.parse(entry.expiresAt) > Date.now(),
    );
    return unexpired?.token ?? null;
  }

  protected override commit(...change: Parameters<AccountSession['commit']>): void {
    this.tokens.reset();
    super.commit(...change);
  }

  async #forCurrentSession(getToken: () => Promise<string | null>): Promise<string | null> {
    if (this.isCredentialAccessBlocked()) return null;
    const generation = this.sessionGeneration;
    const token = await getToken();
    return generation === this.sessionGeneration && !this.isCredentialAccessBlocked()
      ? token
      : null;
  }

  #renew(credential: AuthData) {
    const { services, accounts } = this.#deps;
    if (!credential.webIdentitySession) return renewTokens(services, credential);
    const generation = this.sessionGeneration;
    const onProgress = (change: Partial<AuthData>): void => {
      if (generation === this.sessionGeneration && this.usableCredential) {
        this.updateCredential(change);
      }
    };
    const deps = { services, accounts, onProgress };
    return recoverWebIdentity(credential, credential.webIdentitySession, deps);
  }

  #failureReason(): TokenFailureReason {
    if (!this.credential) return 'signed_out';
    if (this.credentialRejected) return 'credential_rejected';
    return this.isBusinessCredentialBlocked() ? 'access_denied' : 'transient';
  }
}
