import { randomUUID } from 'node:crypto';
import { withDeadline } from '#shared/async/deadline.ts';
import { AccountPlan } from './account-plan.ts';
import type { ListedIdentity } from './account-records/identities.ts';
import {
  createMigrationTargetDirectory,
  type MigrationTargetDirectory,
  migrationTelemetryAccountRefFromPersonalIdentity,
  personalUserIdOf,
} from './account-records/migration-targets.ts';
import type { DirectoryStrategy } from './account-service.ts';
import type { AccountTokensDeps } from './account-tokens.ts';
import { AuthError } from './auth-error.ts';
import type { AuthData } from './credential/credential.ts';
import { LocalIdentityError } from './identity/errors.ts';
import { webIdentityOriginOf } from './sign-in/web-identity-recovery.ts';
import type { IdentityGuard } from './signed-in-account.ts';

export interface IdentityLookupsDeps extends AccountTokensDeps {
  /** Names the realms that keep their account directory elsewhere. */
  sessionStrategies?: () => Readonly<Record<string, DirectoryStrategy>>;
}

const directoryTimeoutMs = 15_000;

/** Answers questions that need the account service, and never for an account that changed meanwhile. */
export abstract class IdentityLookups extends AccountPlan {
  readonly #deps: IdentityLookupsDeps;
  readonly #migrationSessionRef = randomUUID();
  #migrationTargets: { scope: string; directory: MigrationTargetDirectory } | undefined;

  constructor(deps: IdentityLookupsDeps) {
    super(deps);
    this.#deps = deps;
  }

  /** Returns the user id of the personal identity, also while the user works as a member of an organisation. */
  async getPersonalIdentityId(): Promise<string | null> {
    const isCurrent = this.#captureScope();
    const token = await this.ensureFreshAccessToken();
    const credential = this.usableCredential;
    if (!token || !credential || !this.isIdentityCalibrated()) {
      throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    }
    const id = credential.webIdentitySession
      ? (await this.#readIdentities(credential)).find(({ target }) => target === 'c')?.userId
      : personalUserIdOf(await this.#readDirectory(credential));
    if (!isCurrent()) throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'identity changed');
    return id ?? null;
  }

  /** Returns the identities that the user can switch between. A premium sign-in has none. */
  async listIdentities(): Promise<ListedIdentity[]> {
    const isCurrent = this.#captureScope();
    const credential = this.usableCredential;
    if (!credential) throw new AuthError('UNAUTHORIZED', 'identity is unavailable');
    const identities = await this.#readIdentities(credential);
    if (!isCurrent()) throw new AuthError('IDENTITY_SELECTION_REQUIRED', 'identity changed');
    return identities;
  }

  async getMigrationTargetDirectory(): Promise<MigrationTargetDirectory> {
    const { credential, sessionGeneration } = this;
    if (!credential) throw new LocalIdentityError('IDENTITY_REQUIRED');
    const claimantIdentityKey = this.identityKeyOf(credential);
    if (!claimantIdentityKey) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    const scope = this.#scope;
    const accountDirectory = await this.#readDirectory(credential);
    if (scope !== this.#scope) throw new LocalIdentityError('IDENTITY_UNVERIFIED');
    const claimant = {
      authority: credential.endpoints.apiOrigin,
      authRealm: credential.authRealm,
      sessionRef: `${this.#migrationSessionRef}:${sessionGeneration}`,
      claimantIdentityKey,
    };
    const directory = createMigrationTargetDirectory(
      accountDirectory,
      claimant,
      ({ userId, orgId }) => {
        const user = { ...credential.user, id: userId, isBiz: orgId !== null, orgId };
        return this.identityKeyOf({ ...credential, user });
      },
    );
    this.#migrationTargets = { scope, directory };
    return structuredClone(directory);
  }

  /** Returns the reference by which migration telemetry names the user, if it is known without a request. */
  peekMigrationTelemetryAccountRef(): string | null {
    if (!this.isAuthenticated() || this.isPremiumLoginSession()) return null;
    if (this.#migrationTargets?.scope === this.#scope) {
      return this.#migrationTargets.directory.telemetryAccountRef;
    }
    const local = this.localIdentity.readSnapshot();
    if (!local?.identityKey || this.getUser()?.isBiz) return null;
    const { calibrated, credentialsValid, access, validUntil, identityKey } = local;
    const isVerified = calibrated && credentialsValid && access === 'allowed';
    return isVerified && validUntil > Date.now()
      ? migrationTelemetryAccountRefFromPersonalIdentity(identityKey)
      : null;
  }

  async getMigrationTelemetryAccountRef(): Promise<string | null> {
    if (!this.isAuthenticated() || this.isPremiumLoginSession()) return null;
    if (this.#migrationTargets?.scope !== this.#scope) await this.getMigrationTargetDirectory();
    return this.peekMigrationTelemetryAccountRef();
  }

  get #scope(): string {
    return `${this.sessionGeneration}:${this.getIdentityVersion()}`;
  }

  #captureScope(): IdentityGuard {
    const scope = this.#scope;
    return () => scope === this.#scope;
  }

  async #readIdentities(credential: AuthData, signal?: AbortSignal): Promise<ListedIdentity[]> {
    if (credential.authRealm === 'premiumIam') return [];
    const { accounts, services } = this.#deps;
    const webOrigin = credential.webIdentitySession && webIdentityOriginOf(services, credential);
    const options = { webOrigin, signal };
    const identities = await accounts.readIdentities(credential.endpoints, this, options);
    return identities;
  }

  #readDirectory({ endpoints, authRealm }: AuthData) {
    const { accounts, sessionStrategies } = this.#deps;
    const strategy = sessionStrategies?.()[authRealm] ?? 'standard';
    return withDeadline(
      directoryTimeoutMs,
      (signal) => accounts.readDirectory(endpoints, this, { strategy, signal }),
      { what: 'Reading the account directory' },
    );
  }
}
