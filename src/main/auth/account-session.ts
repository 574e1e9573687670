import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AccessTokens, type AccessTokenInfo, type FreshTokenOptions } from './access-tokens.ts';
import type { TokenSource, UnauthorizedContext } from './api/api-session.ts';
import type { AuthStore } from './credential/auth-store.ts';
import type { AuthData, AuthTokens } from './credential/credential.ts';
import type { OAuthClient } from './sign-in/oauth-client.ts';
import {
  type CommittedAuthContextSnapshot,
  SignedInAccount,
  type SignedInAccountDeps,
} from './signed-in-account.ts';

export interface AuthContextChange {
  /** `expired`: the server has ended the sign-in, and the user has to sign in again. */
  reason: 'restored' | 'login' | 'logout' | 'expired' | 'identity-switch' | 'credential-refresh';
  sessionGeneration: number;
  identityVersion: number | null;
}

export interface AuthContextCommit {
  reason: AuthContextChange['reason'] | 'identity-calibrated';
  snapshot: CommittedAuthContextSnapshot;
  /** False when the account service has only confirmed what was known. */
  identityBoundaryChanged: boolean;
}

export interface AccountSessionDeps extends SignedInAccountDeps {
  store: AuthStore;
  oauth: Pick<OAuthClient, 'refresh' | 'revoke'>;
  /** Sends the requests of the whole application to the origin that the tokens are for. */
  bindSessionOrigin: (apiOrigin: string | undefined) => void;
  log: CategoryLogger;
}

/**
 * The sign-in as it goes on: gives out its tokens, keeps its file in line and tells everybody who listens what
 * becomes of it.
 */
export abstract class AccountSession extends SignedInAccount implements TokenSource {
  readonly #deps: AccountSessionDeps;
  readonly #tokens: AccessTokens;
  readonly #contextChanged = new Emitter<AuthContextChange>();
  readonly #contextCommitted = new Emitter<AuthContextCommit>();
  protected readonly readinessChanged = new Emitter();
  /** Keeps the order of what is signed in and what is stored. */
  protected readonly changes = new KeyedMutex();

  readonly onAuthContextChanged = this.#contextChanged.on;
  readonly onAuthContextCommitted = this.#contextCommitted.on;
  readonly onAuthReadinessChanged = this.readinessChanged.on;
  readonly onLocalIdentityStatusChanged = this.localIdentity.onStatusChanged;
  readonly onAuthContextCleared = (listener: () => void): Dispose => this.#on('logout', listener);
  readonly onAuthLoginCompleted = (listener: () => void): Dispose => this.#on('login', listener);
  readonly onAuthExpired = (listener: () => void): Dispose => this.#on('expired', listener);

  /** Heard each time the account service has said who is signed in, also if it is whom we knew. */
  readonly onIdentityCalibrated = (listener: () => void): Dispose =>
    this.onAuthContextCommitted(({ reason }) => {
      if (reason === 'identity-calibrated') listener();
    });

  constructor(deps: AccountSessionDeps) {
    super(deps);
    this.#deps = deps;
    this.#tokens = new AccessTokens({
      credential: () => this.usableCredential,
      refresh: (credential) => deps.oauth.refresh(credential),
      onRefreshed: (tokens) => this.#applyTokens(tokens),
      onEnded: () => this.#expire(),
      log: deps.log,
    });
  }

  /** The present one if it is good. Never asks the server. */
  getAccessToken(): string | null {
    return this.getAccessTokenInfo()?.token ?? null;
  }

  getAccessTokenInfo(): AccessTokenInfo | null {
    return this.#tokens.getAccessTokenInfo();
  }

  /** Null when nobody is signed in. It throws when a token cannot be had right now. */
  ensureFreshAccessToken(options?: FreshTokenOptions): Promise<string | null> {
    return this.#tokens.ensureFreshAccessToken(options);
  }

  async ensureFreshAccessTokenInfo(options?: FreshTokenOptions): Promise<AccessTokenInfo | null> {
    const generation = this.sessionGeneration;
    const token = await this.ensureFreshAccessToken(options);
    const isSame = token !== null && generation === this.sessionGeneration;
    return isSame ? this.getAccessTokenInfo() : null;
  }

  /** Another token than the refused one, for whom the request was made. Null if there is none to be had. */
  async recoverAccessTokenFromUnauthorized(
    context: Partial<UnauthorizedContext> = {},
  ): Promise<string | null> {
    const { expectedSessionGeneration: expected = this.sessionGeneration } = context;
    if (expected !== this.sessionGeneration) return null;
    const token = await this.#tokens.recoverAccessTokenFromUnauthorized(context);
    return expected === this.sessionGeneration ? token : null;
  }

  #applyTokens(tokens: AuthTokens): void {
    if (!this.credential) return;
    this.credential = { ...this.credential, ...tokens };
    this.store();
    this.#announce('credential-refresh');
  }

  #expire(): void {
    this.isExpired = true;
    this.store();
    this.localIdentity.update();
    this.#announce('expired');
  }

  protected commit(credential: AuthData | undefined, reason: AuthContextChange['reason']): void {
    this.credential = credential;
    this.isExpired = false;
    this.sessionGeneration += 1;
    this.#tokens.reset();
    this.#deps.bindSessionOrigin(credential?.endpoints.apiOrigin);
    this.localIdentity.update();
    this.#announce(reason);
    this.reportCommitted(reason);
  }

  #announce(reason: AuthContextChange['reason']): void {
    this.#contextChanged.emit({ reason, ...this.getIdentityScopeStatus() });
    this.readinessChanged.emit();
  }

  protected reportCommitted(reason: AuthContextCommit['reason']): void {
    const snapshot = this.getCommittedAuthContextSnapshot();
    const identityBoundaryChanged = reason !== 'identity-calibrated';
    if (snapshot) this.#contextCommitted.emit({ reason, snapshot, identityBoundaryChanged });
  }

  #on(wanted: AuthContextChange['reason'], listener: () => void): Dispose {
    return this.onAuthContextChanged(({ reason }) => {
      if (reason === wanted) listener();
    });
  }

  /** Brings the file in line with the current sign-in. Work goes on if that fails; the next time may do. */
  protected store(): void {
    const { store, log } = this.#deps;
    const write = async (): Promise<void> => {
      if (this.usableCredential) await store.save(this.usableCredential);
      else await store.clear();
    };
    this.changes.run('', write).catch((error: unknown) => {
      log.error('The sign-in could not be stored', { reason: errorMessage(error) });
    });
  }

  /** The sign-in has ended here already; the server is told if it can be reached. */
  protected revoke(ended: AuthData): void {
    this.#deps.oauth.revoke(ended).catch((error: unknown) => {
      this.#deps.log.warn('The server could not be told of the sign-out', {
        reason: errorMessage(error),
      });
    });
  }
}
