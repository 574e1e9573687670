import { isDeepStrictEqual } from 'node:util';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { type AppEdition, resolveAppEdition } from '#shared/profile/app-edition.ts';
import type { AuthData, AuthUser, WebIdentitySession } from './credential/credential.ts';
import type { AuthEndpointContext } from './credential/endpoint-context.ts';
import {
  createLocalIdentityDescriptor,
  deriveLocalIdentityKey,
  type LocalIdentityAuthorities,
} from './identity/identity-key.ts';
import {
  LocalIdentityService,
  type LocalIdentitySnapshot,
} from './local-identity/local-identity-service.ts';
import { LOCAL_IDENTITY_VALIDITY_MS } from './local-identity/renewal.ts';

/** The signed-in identity of a user: personal ("c") or as a member of an organisation ("biz"). */
export interface AccountIdentity {
  target: 'c' | 'biz';
  userId: string;
  orgId: string | null;
  teamId: string | null;
  orgType: string | null;
}

export interface OpenApiSessionContext {
  authRealm: AuthData['authRealm'];
  /** Undefined when nobody is signed in. */
  apiOrigin?: string;
  protocol?: AuthEndpointContext['protocol'];
}

/** The account that an operation started under. Check it later with `matchesAuthRuntimeIdentity`. */
export interface AuthRuntimeContextSnapshot {
  authRealm: AuthData['authRealm'];
  /** Increases with every sign-in, sign-out and identity switch. */
  authContextGeneration: number;
  identityVersion: number;
  /** Increases when the profile's authentication settings change. */
  profileGeneration: number;
  accountId: string;
  orgId: string | null;
  teamId: string | null;
  /** The origin of the API that accepts the tokens. */
  sessionOrigin: string;
}

export interface CommittedAuthContextSnapshot extends AuthRuntimeContextSnapshot {
  authState: 'logged_in';
  identity: AccountIdentity;
  edition: AppEdition;
  isPremiumEdition: boolean;
}

export interface SignedInAccountDeps {
  authorities: () => LocalIdentityAuthorities;
  profileDeployment: () => AppEdition['deployment'];
  profileGeneration: () => number;
  /** Returns the origin that the application's API requests currently go to. */
  openApiBaseOverride: () => string | undefined;
}

/** Returns whether the state captured at its creation still applies. */
export type IdentityGuard = () => boolean;

/** The read-only view of the signed-in account: accessors, snapshots and guards. */
export abstract class SignedInAccount {
  readonly #deps: SignedInAccountDeps;
  readonly localIdentity = new LocalIdentityService(() => this.#describeLocalIdentity());
  protected credential: AuthData | undefined;
  /** True once the server has rejected the credential. */
  protected credentialRejected = false;
  protected sessionGeneration = 0;
  /** Increases at the start of every sign-in attempt and sign-out. */
  protected localAuthRevision = 0;

  constructor(deps: SignedInAccountDeps) {
    this.#deps = deps;
  }

  /** Returns the user, even after their session has expired. */
  getUser(): AuthUser | undefined {
    return this.credential?.user;
  }

  isAuthenticated(): boolean {
    return this.usableCredential !== undefined;
  }

  /** Returns whether the user's organisation denies them access to the product. */
  isBusinessCredentialBlocked(): boolean {
    return this.credential?.access === 'denied';
  }

  isCredentialAccessBlocked(): boolean {
    return this.credentialRejected || this.isBusinessCredentialBlocked();
  }

  isPremiumLoginSession(): boolean {
    return this.getAuthRealm() === 'premiumIam';
  }

  hasWebIdentitySession(): boolean {
    return this.getWebIdentityRecoveryStatus() !== null;
  }

  getWebIdentityRecoveryStatus(): WebIdentitySession['phase'] | null {
    return this.credential?.webIdentitySession?.phase ?? null;
  }

  /** Returns whether the account service has confirmed the identity within the validity period. */
  isIdentityCalibrated(): boolean {
    if (this.getWebIdentityRecoveryStatus() === 'restoring') return false;
    const verifiedAt = this.usableCredential?.verifiedAt ?? 0;
    return verifiedAt + LOCAL_IDENTITY_VALIDITY_MS > Date.now();
  }

  /** Returns a number that increases with every sign-in, sign-out and identity switch. */
  getAuthSessionGeneration(): number {
    return this.sessionGeneration;
  }

  getIdentityVersion(): number | null {
    return this.credential?.identityVersion ?? null;
  }

  /** Returns the values by which other areas key their caches. */
  getIdentityScopeStatus(): { sessionGeneration: number; identityVersion: number | null } {
    const { sessionGeneration } = this;
    return { sessionGeneration, identityVersion: this.getIdentityVersion() };
  }

  getAuthRealm(): AuthData['authRealm'] | undefined {
    return this.credential?.authRealm;
  }

  getActiveIdentity(): AccountIdentity | null {
    const user = this.usableCredential?.user;
    return user ? identityOf(user) : null;
  }

  /** Returns the user id if the account service confirmed it in this run or an earlier one. */
  getCalibratedOrInheritedAccountId(): string | null {
    return (this.isIdentityCalibrated() && this.getActiveIdentity()?.userId) || null;
  }

  /** Returns the realm, origin and protocol under which open API requests are sent. */
  getOpenApiSessionContext(): OpenApiSessionContext {
    const { authRealm = 'standard', endpoints } = this.usableCredential ?? {};
    return { authRealm, apiOrigin: endpoints?.apiOrigin, protocol: endpoints?.protocol };
  }

  /** Returns the organisation whose connector policy applies, or null before calibration. */
  getConnectorPolicyIdentitySnapshot(): { organizationId: string | null } | null {
    const identity = this.isIdentityCalibrated() ? this.getActiveIdentity() : null;
    return identity && { organizationId: identity.orgId };
  }

  getAuthRuntimeContextSnapshot(): AuthRuntimeContextSnapshot | null {
    if (!this.usableCredential) return null;
    const { authRealm, identityVersion, user, endpoints } = this.usableCredential;
    if (this.#deps.openApiBaseOverride() !== endpoints.apiOrigin) return null;
    return {
      authRealm,
      authContextGeneration: this.sessionGeneration,
      identityVersion,
      profileGeneration: this.#deps.profileGeneration(),
      accountId: user.id,
      orgId: user.orgId,
      teamId: user.teamId,
      sessionOrigin: endpoints.apiOrigin,
    };
  }

  /** Returns the snapshot for launching an agent, or null unless the identity is active. */
  getAuthRuntimeLaunchContextSnapshot(): AuthRuntimeContextSnapshot | null {
    return this.localIdentity.activeScope ? this.getAuthRuntimeContextSnapshot() : null;
  }

  /** Like the launch snapshot, but also available while the web session of a paused identity is restored. */
  getRecoverableAuthRuntimeContextSnapshot(): AuthRuntimeContextSnapshot | null {
    const isRestoring = this.getWebIdentityRecoveryStatus() === 'restoring';
    return isRestoring && this.localIdentity.pausedScope
      ? this.getAuthRuntimeContextSnapshot()
      : this.getAuthRuntimeLaunchContextSnapshot();
  }

  /** Returns null until the identity is calibrated. */
  getCommittedAuthContextSnapshot(): CommittedAuthContextSnapshot | null {
    const context = this.getAuthRuntimeContextSnapshot();
    const identity = this.getActiveIdentity();
    if (!context || !identity || !this.isIdentityCalibrated()) return null;
    const edition = resolveAppEdition({
      authRealm: context.authRealm,
      enterpriseIdentity: identity.target === 'biz',
      profileDeployment: this.#deps.profileDeployment(),
    });
    const isPremiumEdition = edition.tier === 'enterprisePremium';
    return { ...context, authState: 'logged_in', identity, edition, isPremiumEdition };
  }

  /**
   * Returns whether the snapshot describes the current identity. A new sign-in as the same identity still
   * matches.
   */
  matchesAuthRuntimeIdentity(snapshot: AuthRuntimeContextSnapshot): boolean {
    const current = this.getAuthRuntimeContextSnapshot();
    return current !== null && isDeepStrictEqual(identifying(current), identifying(snapshot));
  }

  /** Returns a fingerprint of the current session, or null before calibration and during a transition. */
  authOperationIdentityFingerprint(): string | null {
    const isSettled = this.localIdentity.captureTransitionGuard() !== null;
    const context =
      this.isIdentityCalibrated() && isSettled && this.getAuthRuntimeContextSnapshot();
    return context ? JSON.stringify([context, this.localAuthRevision]) : null;
  }

  /** Returns a guard that holds until the session changes or a sign-in attempt begins. */
  captureAuthOperationIdentity(): IdentityGuard | null {
    const fingerprint = this.authOperationIdentityFingerprint();
    return fingerprint === null
      ? null
      : () => this.authOperationIdentityFingerprint() === fingerprint;
  }

  /** Returns a guard that fails permanently once any transition begins, whatever its outcome. */
  captureStrictAuthOperationIdentity(): IdentityGuard | null {
    const isUntouched = this.localIdentity.captureTransitionGuard();
    const isSame = this.captureAuthOperationIdentity();
    return isUntouched && isSame && (() => isUntouched() && isSame());
  }

  /** Returns a guard that holds while the response to a request made with `token` still applies. */
  createAccountRequestGuard(token: string, revision: number): IdentityGuard {
    const generation = this.sessionGeneration;
    return () =>
      this.usableCredential?.token === token &&
      this.localAuthRevision === revision &&
      this.getAuthRuntimeContextSnapshot()?.authContextGeneration === generation;
  }

  /**
   * Returns a key that changes with every sign-in and identity version, for history that must not outlive them.
   */
  getLocalHistoryContinuityKey(): string | null {
    if (!this.usableCredential || !this.isIdentityCalibrated()) return null;
    const { authRealm, endpoints, user, loginTimestamp, identityVersion } = this.usableCredential;
    if (loginTimestamp === 0) return null;
    const { id, orgId, teamId, isBiz } = user;
    const account = [authRealm, endpoints.apiOrigin, id, orgId, teamId, isBiz];
    return sha256Hex(JSON.stringify([...account, loginTimestamp, identityVersion]));
  }

  /** The credential, unless the server has rejected it. */
  protected get usableCredential(): AuthData | undefined {
    return this.credentialRejected ? undefined : this.credential;
  }

  protected get boundaryKey(): string | null {
    const key = this.credential && this.identityKeyOf(this.credential);
    return key ? `${this.getIdentityVersion()} ${key}` : null;
  }

  protected identityKeyOf(credential: AuthData): string | null {
    const descriptor = createLocalIdentityDescriptor(credential);
    return deriveLocalIdentityKey(descriptor, this.#deps.authorities());
  }

  #describeLocalIdentity(): LocalIdentitySnapshot | undefined {
    if (!this.credential) return undefined;
    const { identityVersion, verifiedAt, access } = this.credential;
    return {
      identityKey: this.identityKeyOf(this.credential),
      identityVersion,
      validUntil: verifiedAt + LOCAL_IDENTITY_VALIDITY_MS,
      calibrated: this.isIdentityCalibrated(),
      credentialsValid: !this.credentialRejected,
      access,
    };
  }
}

function identityOf({ id, isBiz, orgId, teamId, orgType }: AuthUser): AccountIdentity {
  return isBiz
    ? { target: 'biz', userId: id, orgId, teamId, orgType }
    : { target: 'c', userId: id, orgId: null, teamId: null, orgType: null };
}

function identifying(snapshot: AuthRuntimeContextSnapshot) {
  const { authRealm, identityVersion, profileGeneration } = snapshot;
  const { accountId, orgId, teamId, sessionOrigin } = snapshot;
  return { authRealm, identityVersion, profileGeneration, accountId, orgId, teamId, sessionOrigin };
}
