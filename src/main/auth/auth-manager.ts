import { isDeepStrictEqual } from 'node:util';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { type AppEdition, resolveAppEdition } from '#shared/profile/app-edition.ts';
import { AccessTokens } from './access-tokens.ts';
import type { Account, AccountService } from './account-service.ts';
import type { AuthStore } from './credential/auth-store.ts';
import type { AuthData, AuthGrant, AuthTokens, AuthUser } from './credential/credential.ts';
import { LocalIdentityError } from './identity/errors.ts';
import { deriveLocalIdentityKey, type LocalIdentityAuthorities } from './identity/identity-key.ts';
import { installLocalIdentitySource } from './identity/scope.ts';
import {
  LocalIdentityService,
  type LocalIdentityStatus,
} from './local-identity/local-identity-service.ts';
import {
  identityValidity,
  isRenewalDue,
  startLocalIdentityRenewal,
} from './local-identity/renewal.ts';
import { BrowserLogin, type BrowserLoginParts } from './sign-in/browser-login.ts';
import type { OAuthClient } from './sign-in/oauth-client.ts';

interface AuthManagerParts extends Omit<BrowserLoginParts, 'apply' | 'oauth'> {
  store: AuthStore;
  oauth: OAuthClient;
  accounts: AccountService;
  authorities: () => LocalIdentityAuthorities;
  profileDeployment: () => AppEdition['deployment'];
  /** Sends the requests of the whole application to the origin that the tokens are for. */
  bindSessionOrigin: (apiOrigin: string | undefined) => void;
}

export interface AuthContextChange {
  /** `expired`: the server has ended the sign-in, and the user has to sign in again. */
  reason: 'restored' | 'login' | 'logout' | 'expired' | 'identity-switch' | 'credential-refresh';
  sessionGeneration: number;
  identityVersion: number | null;
}

/** For whom something was begun; `matchesAuthRuntimeIdentity` tells whether they are still signed in. */
export interface CommittedAuthContextSnapshot {
  authRealm: AuthData['authRealm'];
  authContextGeneration: number;
  identityVersion: number;
  accountId: string;
  orgId: string | null;
  teamId: string | null;
  sessionOrigin: string;
  edition: AppEdition;
}

/** Holds the account that is signed in, and all that depends on it. */
export class AuthManager {
  readonly login: BrowserLogin;
  readonly tokens: AccessTokens;
  readonly #parts: AuthManagerParts;
  readonly #localIdentity = new LocalIdentityService();
  readonly #contextChanged = new Emitter<AuthContextChange>();
  readonly #verifications = new SingleFlight<number, void>();
  /** Keeps the order of what is signed in and what is stored. */
  readonly #changes = new KeyedMutex();
  #restored: Promise<void> | undefined;
  #credential: AuthData | undefined;
  #isExpired = false;
  #sessionGeneration = 0;

  readonly onAuthContextChanged = this.#contextChanged.on;
  readonly onLocalIdentityStatusChanged = this.#localIdentity.onStatusChanged;

  constructor(parts: AuthManagerParts) {
    this.#parts = parts;
    this.login = new BrowserLogin({
      ...parts,
      apply: (grant, signal) => this.#applyLogin(grant, signal),
    });
    this.tokens = new AccessTokens({
      credential: () => this.#current,
      refresh: (credential) => parts.oauth.refresh(credential),
      onRefreshed: (tokens) => this.#applyTokens(tokens),
      onEnded: () => this.#expire(),
      log: parts.log,
    });
  }

  /** Restores the stored sign-in in the background and keeps it up to date. */
  start(): Dispose {
    const ends = [
      installLocalIdentitySource(this.#localIdentity),
      startLocalIdentityRenewal(this),
      () => this.login.cancel(),
    ];
    void this.restore();
    return () => ends.forEach((end) => end());
  }

  /** Settles when it is known who is signed in. That needs no network. */
  restore(): Promise<void> {
    this.#restored ??= this.#changes.run('', () => this.#restore());
    return this.#restored;
  }

  /** Also while their sign-in has expired, so that they can be greeted by name. */
  getUser(): AuthUser | undefined {
    return this.#credential?.user;
  }

  isAuthenticated(): boolean {
    return this.#current !== undefined;
  }

  /** Another one after each sign-in, sign-out and change of the identity. */
  getAuthSessionGeneration(): number {
    return this.#sessionGeneration;
  }

  getIdentityVersion(): number | null {
    return this.#credential?.identityVersion ?? null;
  }

  getLocalIdentityStatus(): LocalIdentityStatus {
    return this.#localIdentity.getStatus();
  }

  getCommittedAuthContextSnapshot(): CommittedAuthContextSnapshot | undefined {
    if (!this.#current) return undefined;
    const { authRealm, identityVersion, user, endpoints } = this.#current;
    const profileDeployment = this.#parts.profileDeployment();
    return {
      authRealm,
      authContextGeneration: this.#sessionGeneration,
      identityVersion,
      accountId: user.id,
      orgId: user.orgId,
      teamId: user.teamId,
      sessionOrigin: endpoints.apiOrigin,
      edition: resolveAppEdition({ authRealm, enterpriseIdentity: user.isBiz, profileDeployment }),
    };
  }

  /** Signing in again as the same person changes nothing here. */
  matchesAuthRuntimeIdentity(snapshot: CommittedAuthContextSnapshot): boolean {
    const current = this.getCommittedAuthContextSnapshot();
    const { authContextGeneration } = snapshot;
    return isDeepStrictEqual(current && { ...current, authContextGeneration }, snapshot);
  }

  /** Asks the account service whether the identity still holds; unforced only if that was long ago. */
  async refreshLocalIdentityStatus({ force = true } = {}): Promise<LocalIdentityStatus> {
    await this.restore();
    const isDue = force || isRenewalDue(this.getLocalIdentityStatus());
    if (isDue && this.isAuthenticated()) {
      await this.#verifications.run(this.#sessionGeneration, () => this.#verify());
    }
    return this.getLocalIdentityStatus();
  }

  /** Nobody is signed in as soon as this is called; it settles when nothing of it is stored any more. */
  logout(): Promise<void> {
    this.login.cancel();
    return this.#changes.run('', async () => {
      const ended = this.#credential;
      this.#commit(undefined, 'logout');
      if (ended) this.#revoke(ended);
      await this.#parts.store.clear();
    });
  }

  /** What requests may be made with. */
  get #current(): AuthData | undefined {
    return this.#isExpired ? undefined : this.#credential;
  }

  async #restore(): Promise<void> {
    const credential = await this.#parts.store.load();
    if (!credential || !this.#parts.oauth.isOwnGrant(credential)) return;
    this.#commit(credential, 'restored');
    void this.refreshLocalIdentityStatus();
  }

  async #applyLogin(grant: AuthGrant, signal: AbortSignal): Promise<void> {
    const { accounts, store } = this.#parts;
    const tokens = {
      ensureFreshAccessToken: async () => grant.token,
      recoverAccessTokenFromUnauthorized: async () => null,
    };
    const account = await accounts.readAccount(grant.endpoints.apiOrigin, tokens, signal);
    await this.#changes.run('', async () => {
      signal.throwIfAborted();
      const previous = this.#credential;
      const credential: AuthData = {
        schemaVersion: 2,
        ...grant,
        authRealm: 'standard',
        loginTimestamp: Date.now(),
        ...this.#confirm(account),
      };
      if (!this.#identityKeyOf(credential)) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
      await store.save(credential);
      this.#commit(credential, 'login');
      if (previous) this.#revoke(previous);
    });
  }

  async #verify(): Promise<void> {
    const { accounts, log } = this.#parts;
    const generation = this.#sessionGeneration;
    const apiOrigin = this.#credential?.endpoints.apiOrigin ?? '';
    try {
      const account = await accounts.readAccount(apiOrigin, this.tokens);
      if (generation !== this.#sessionGeneration || !this.#credential) return;
      const { identityVersion } = this.#credential;
      const credential = { ...this.#credential, ...this.#confirm(account) };
      if (credential.identityVersion === identityVersion) {
        this.#credential = credential;
        this.#updateLocalIdentity();
      } else {
        this.#commit(credential, 'identity-switch');
      }
      this.#store();
    } catch (error) {
      const code = errorCode(error) ?? 'UNKNOWN';
      log.warn('Local identity access verification failed', { code, reason: errorMessage(error) });
      this.#updateLocalIdentity();
    }
  }

  #confirm({ user, access }: Account) {
    const { user: previous, identityVersion = 0 } = this.#credential ?? {};
    const isOther = previous !== undefined && !isSameIdentity(previous, user);
    const verifiedAt = Date.now();
    return { user, access, verifiedAt, identityVersion: identityVersion + (isOther ? 1 : 0) };
  }

  #applyTokens(tokens: AuthTokens): void {
    if (!this.#credential) return;
    this.#credential = { ...this.#credential, ...tokens };
    this.#store();
    this.#announce('credential-refresh');
  }

  #expire(): void {
    this.#isExpired = true;
    this.#store();
    this.#updateLocalIdentity();
    this.#announce('expired');
  }

  #commit(credential: AuthData | undefined, reason: AuthContextChange['reason']): void {
    this.#credential = credential;
    this.#isExpired = false;
    this.#sessionGeneration += 1;
    this.tokens.reset();
    this.#parts.bindSessionOrigin(credential?.endpoints.apiOrigin);
    this.#updateLocalIdentity();
    this.#announce(reason);
  }

  #announce(reason: AuthContextChange['reason']): void {
    const identityVersion = this.getIdentityVersion();
    const sessionGeneration = this.#sessionGeneration;
    this.#contextChanged.emit({ reason, sessionGeneration, identityVersion });
  }

  #updateLocalIdentity(): void {
    const credential = this.#credential;
    if (!credential) return this.#localIdentity.end('signed_out');
    if (credential.access === 'denied') return this.#localIdentity.end('access_denied');
    const identityKey = this.#identityKeyOf(credential);
    const validUntil = credential.verifiedAt + identityValidity;
    if (!identityKey || this.#isExpired || validUntil <= Date.now()) {
      return this.#localIdentity.pause();
    }
    const { identityVersion } = credential;
    this.#localIdentity.activate({ identityKey, identityVersion }, validUntil);
  }

  #identityKeyOf({ user, authRealm, endpoints }: AuthData): string | null {
    const descriptor = {
      authority: endpoints.apiOrigin,
      authRealm,
      kind: user.isBiz ? ('organization' as const) : ('personal' as const),
      userId: user.id,
      orgId: user.orgId,
    };
    return deriveLocalIdentityKey(descriptor, this.#parts.authorities());
  }

  /** Brings the file in line with the current sign-in. Work goes on if that fails; the next time may do. */
  #store(): void {
    const { store, log } = this.#parts;
    const write = (): Promise<void> => (this.#current ? store.save(this.#current) : store.clear());
    this.#changes.run('', write).catch((error: unknown) => {
      log.error('The sign-in could not be stored', { reason: errorMessage(error) });
    });
  }

  /** The sign-in has ended here already; the server is told if it can be reached. */
  #revoke({ refreshToken }: AuthData): void {
    this.#parts.oauth.revoke(refreshToken).catch((error: unknown) => {
      this.#parts.log.warn('The server could not be told of the sign-out', {
        reason: errorMessage(error),
      });
    });
  }
}

function isSameIdentity(a: AuthUser, b: AuthUser): boolean {
  return a.id === b.id && a.orgId === b.orgId && a.teamId === b.teamId;
}
