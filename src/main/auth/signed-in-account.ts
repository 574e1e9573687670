import { isDeepStrictEqual } from 'node:util';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { type AppEdition, resolveAppEdition } from '#shared/profile/app-edition.ts';
import type { AuthData, AuthEndpointContext, AuthUser } from './credential/credential.ts';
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

/** Which identity of a person is signed in: their own ("c"), or as a member of an organisation ("biz"). */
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

/** For whom something was begun; `matchesAuthRuntimeIdentity` tells whether they are still signed in. */
export interface AuthRuntimeContextSnapshot {
  authRealm: AuthData['authRealm'];
  /** Another one after each sign-in and each change of the identity. */
  authContextGeneration: number;
  identityVersion: number;
  /** Another one when the settings that signing in depends on have changed. */
  profileGeneration: number;
  accountId: string;
  orgId: string | null;
  teamId: string | null;
  /** Where the tokens are used. */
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
}

/** Whether something holds that was true when this was made. */
export type IdentityGuard = () => boolean;

/**
 * What everybody may know about the account that is signed in, and by which they notice that it is another
 * one. `AuthManager` makes the changes.
 */
export abstract class SignedInAccount {
  readonly #deps: SignedInAccountDeps;
  readonly localIdentity = new LocalIdentityService(() => this.#describeLocalIdentity());
  protected credential: AuthData | undefined;
  /** The server has ended the sign-in. */
  protected isExpired = false;
  protected sessionGeneration = 0;

  constructor(deps: SignedInAccountDeps) {
    this.#deps = deps;
  }

  /** Also while their sign-in has expired, so that they can be greeted by name. */
  getUser(): AuthUser | undefined {
    return this.credential?.user;
  }

  isAuthenticated(): boolean {
    return this.usableCredential !== undefined;
  }

  /** The organisation does not let its member work with the product. */
  isBusinessCredentialBlocked(): boolean {
    return this.credential?.access === 'denied';
  }

  /** Whether the account service has said not too long ago who this is. */
  isIdentityCalibrated(): boolean {
    const verifiedAt = this.usableCredential?.verifiedAt ?? 0;
    return verifiedAt + LOCAL_IDENTITY_VALIDITY_MS > Date.now();
  }

  /** Another one after each sign-in, sign-out and change of the identity. */
  getAuthSessionGeneration(): number {
    return this.sessionGeneration;
  }

  getIdentityVersion(): number | null {
    return this.credential?.identityVersion ?? null;
  }

  /** By which caches notice that they belong to somebody else. */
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

  /** The account, if the service has confirmed it now or in an earlier run. */
  getCalibratedOrInheritedAccountId(): string | null {
    return (this.isIdentityCalibrated() && this.getActiveIdentity()?.userId) || null;
  }

  /** How the product's open API is asked right now. */
  getOpenApiSessionContext(): OpenApiSessionContext {
    const { authRealm = 'standard', endpoints } = this.usableCredential ?? {};
    return { authRealm, apiOrigin: endpoints?.apiOrigin, protocol: endpoints?.protocol };
  }

  /** Whose policy for connectors holds. Null until that is known for sure. */
  getConnectorPolicyIdentitySnapshot(): { organizationId: string | null } | null {
    const identity = this.isIdentityCalibrated() ? this.getActiveIdentity() : null;
    return identity && { organizationId: identity.orgId };
  }

  getAuthRuntimeContextSnapshot(): AuthRuntimeContextSnapshot | null {
    if (!this.usableCredential) return null;
    const { authRealm, identityVersion, user, endpoints } = this.usableCredential;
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

  /** For starting an agent, which needs somebody who may work right now. */
  getAuthRuntimeLaunchContextSnapshot(): AuthRuntimeContextSnapshot | null {
    return this.localIdentity.activeScope ? this.getAuthRuntimeContextSnapshot() : null;
  }

  /** Null until the account service has confirmed the identity. */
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

  /** Signing in again as the same person changes nothing here. */
  matchesAuthRuntimeIdentity(snapshot: AuthRuntimeContextSnapshot): boolean {
    const current = this.getAuthRuntimeContextSnapshot();
    return current !== null && isDeepStrictEqual(identifying(current), identifying(snapshot));
  }

  /** Names who works right now. Null while nobody does, or while that is about to change. */
  authOperationIdentityFingerprint(): string | null {
    const isSettled = this.localIdentity.captureTransitionGuard() !== null;
    const context =
      this.isIdentityCalibrated() && isSettled && this.getAuthRuntimeContextSnapshot();
    return context ? JSON.stringify(context) : null;
  }

  /** Holds for as long as the same sign-in works. */
  captureAuthOperationIdentity(): IdentityGuard | null {
    const fingerprint = this.authOperationIdentityFingerprint();
    return fingerprint === null
      ? null
      : () => this.authOperationIdentityFingerprint() === fingerprint;
  }

  /** Ends for good as soon as somebody begins to sign in or to change the identity, whatever comes of it. */
  captureStrictAuthOperationIdentity(): IdentityGuard | null {
    const isUntouched = this.localIdentity.captureTransitionGuard();
    const isSame = this.captureAuthOperationIdentity();
    return isUntouched && isSame && (() => isUntouched() && isSame());
  }

  /** Names one sign-in as one identity, for suggestions that must not outlive it. */
  getLocalHistoryContinuityKey(): string | null {
    if (!this.usableCredential || !this.isIdentityCalibrated()) return null;
    const { authRealm, endpoints, user, loginTimestamp, identityVersion } = this.usableCredential;
    const { id, orgId, teamId, isBiz } = user;
    const account = [authRealm, endpoints.apiOrigin, id, orgId, teamId, isBiz];
    return sha256Hex(JSON.stringify([...account, loginTimestamp, identityVersion]));
  }

  /** What requests may be made with. */
  protected get usableCredential(): AuthData | undefined {
    return this.isExpired ? undefined : this.credential;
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
      credentialsValid: !this.isExpired,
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
