import type { AuthManager } from '#main/auth/auth-manager.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';

const SITE_SESSION_PARTITION_PREFIX = 'persist:site-';

/** The identity that sites see. Each has a storage partition, and so its own cookies. */
export interface SiteSessionProfile {
  identityKey: string | null;
  /** The SHA-256 digest of the identity key. */
  profileId: string;
  partition: string;
}

/** The storage of pages that are opened while nobody is signed in. It is not kept. */
export const anonymousProfile: SiteSessionProfile = Object.freeze({
  identityKey: null,
  profileId: 'anonymous',
  partition: 'site-anonymous',
});

export type SiteAuthManager = Pick<
  AuthManager,
  | 'getAuthRuntimeLaunchContextSnapshot'
  | 'getCalibratedOrInheritedAccountId'
  | 'getLocalIdentityStatus'
  | 'getAuthSessionGeneration'
  | 'hasWebIdentitySession'
  | 'getWebIdentityRecoveryStatus'
  | 'isBusinessCredentialBlocked'
  | 'onAuthContextChanged'
>;

interface Deps {
  getAuthManager: () => SiteAuthManager | undefined;
}

interface Binding {
  manager: SiteAuthManager;
  key: number;
}

/** Changes that leave the signed-in identity as it is. */
const harmlessReasons: readonly AuthContextChange['reason'][] = [
  'credential-refresh',
  'profile-update',
];

/** Follows the signed-in identity. Every change starts a new generation, and closes the tabs of older ones. */
export class SiteIdentity {
  readonly #deps: Deps;
  readonly #advanced = new Emitter();
  #current: SiteSessionProfile | undefined;
  #generation = 1;
  #observed: { manager: SiteAuthManager; stop: Dispose } | undefined;
  #binding: Binding | undefined;

  /** Fires after the identity has changed. */
  readonly onAdvanced = this.#advanced.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the generation of the current identity. */
  getInAppBrowserIdentityGeneration(): number {
    this.synchronizeIdentity();
    return this.#generation;
  }

  /** Returns the generation as last seen, without looking for a change. */
  peekInAppBrowserIdentityGeneration(): number {
    return this.#generation;
  }

  /** Returns the profile in whose partition the pages run. */
  get profile(): SiteSessionProfile {
    this.synchronizeIdentity();
    return (this.#current ??= this.resolveIdentity());
  }

  resolveIdentity(): SiteSessionProfile {
    const manager = this.#deps.getAuthManager();
    const snapshot = manager?.getAuthRuntimeLaunchContextSnapshot();
    if (!manager || !snapshot?.accountId) return anonymousProfile;
    if (manager.getCalibratedOrInheritedAccountId() !== snapshot.accountId) return anonymousProfile;
    const { state, scope } = manager.getLocalIdentityStatus();
    if (state !== 'active' || !scope) return anonymousProfile;
    const profileId = sha256Hex(scope.identityKey);
    const partition = SITE_SESSION_PARTITION_PREFIX + profileId;
    return Object.freeze({ identityKey: scope.identityKey, profileId, partition });
  }

  synchronizeIdentity(): void {
    const manager = this.#deps.getAuthManager();
    if (manager !== this.#observed?.manager) this.#observe(manager);
    if (this.#isRecovering(manager)) return;
    const resolved = this.resolveIdentity();
    if (this.#current && this.#current.identityKey !== resolved.identityKey) this.#advance();
    else if (this.#current?.identityKey && manager) this.#remember(manager);
  }

  dispose(): void {
    this.#observed?.stop();
    this.#observed = undefined;
  }

  #observe(manager: SiteAuthManager | undefined): void {
    const hadManager = this.#observed !== undefined;
    this.dispose();
    if (manager) {
      const stop = manager.onAuthContextChanged(({ reason }) => this.#onAuthChanged(reason));
      this.#observed = { manager, stop };
    }
    if (hadManager || this.#current) this.#advance();
  }

  #onAuthChanged(reason: AuthContextChange['reason']): void {
    const manager = this.#observed?.manager;
    const isSameAccount = !!manager?.getCalibratedOrInheritedAccountId();
    if (harmlessReasons.includes(reason) && isSameAccount) return;
    if (!this.#isRecovering(manager)) this.#advance();
  }

  /** A website session that is being restored keeps its cookies, unless the user has to sign in again. */
  #isRecovering(manager: SiteAuthManager | undefined): boolean {
    if (!manager || !this.#current?.identityKey) return false;
    const isBound =
      this.#binding?.manager === manager &&
      this.#binding.key === manager.getAuthSessionGeneration();
    return (
      isBound &&
      manager.hasWebIdentitySession() &&
      manager.getWebIdentityRecoveryStatus() !== 'reauth_required' &&
      !manager.isBusinessCredentialBlocked() &&
      manager.getAuthRuntimeLaunchContextSnapshot() === null
    );
  }

  #advance(): void {
    this.#generation += 1;
    this.#current = this.resolveIdentity();
    this.#binding = undefined;
    const manager = this.#deps.getAuthManager();
    if (this.#current.identityKey && manager) this.#remember(manager);
    this.#advanced.emit();
  }

  #remember(manager: SiteAuthManager): void {
    this.#binding = { manager, key: manager.getAuthSessionGeneration() };
  }
}
