import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { AuthContextChange } from '#shared/auth-events.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AuthStore } from './credential/auth-store.ts';
import type { AuthData, AuthGrant } from './credential/credential.ts';
import type { TransitionTicket } from './local-identity/identity-transitions.ts';
import type { LoginServices } from './sign-in/login-services.ts';
import { revokeTokens } from './sign-in/token-renewal.ts';
import {
  type CommittedAuthContextSnapshot,
  SignedInAccount,
  type SignedInAccountDeps,
} from './signed-in-account.ts';

interface AuthContextCommit {
  reason: AuthContextChange['reason'] | 'identity-calibrated';
  snapshot: CommittedAuthContextSnapshot;
  /** False if the account service only confirmed the identity that was already known. */
  identityBoundaryChanged: boolean;
}

export interface AccountSessionDeps extends SignedInAccountDeps {
  store: AuthStore;
  services: LoginServices;
  /** Directs the application's API requests to the origin that the tokens belong to. */
  bindSessionOrigin: (apiOrigin: string | undefined, options: { isPremium: boolean }) => void;
  log: CategoryLogger;
}

/** Applies changes to the credential, persists them and announces them. */
export abstract class AccountSession extends SignedInAccount {
  readonly #deps: AccountSessionDeps;
  readonly #contextChanged = this.#createEmitter<AuthContextChange>('authContextChanged');
  readonly #contextCommitted = this.#createEmitter<AuthContextCommit>('authContextCommitted');
  protected readonly readinessChanged = this.#createEmitter<void>('authReadinessChanged');
  /** Serialises sign-in, sign-out and writes of the credential file. */
  protected readonly changes = new KeyedMutex();
  #identityBoundaryFingerprint: string | undefined;

  readonly onAuthContextChanged = this.#contextChanged.on;
  readonly onAuthContextCommitted = this.#contextCommitted.on;
  readonly onAuthReadinessChanged = this.readinessChanged.on;
  readonly onLocalIdentityStatusChanged = this.localIdentity.onStatusChanged;
  readonly onAuthContextCleared = (listener: () => void): Dispose => this.#on('logout', listener);
  readonly onAuthLoginCompleted = (listener: () => void): Dispose => this.#on('login', listener);
  readonly onAuthExpired = (listener: () => void): Dispose => this.#on('expired', listener);

  /** Fires each time the account service confirms the identity, even an unchanged one. */
  readonly onIdentityCalibrated = (listener: () => void): Dispose =>
    this.onAuthContextCommitted(({ reason }) => {
      if (reason === 'identity-calibrated') listener();
    });

  constructor(deps: AccountSessionDeps) {
    super(deps);
    this.#deps = deps;
  }

  /** Starts a new session with the credential, or with none. A `transition` ends before listeners hear of it. */
  protected commit(
    credential: AuthData | undefined,
    reason: AuthContextChange['reason'],
    transition?: TransitionTicket,
  ): void {
    this.credential = credential;
    this.credentialRejected = credential?.webIdentitySession?.phase === 'reauth_required';
    this.sessionGeneration += 1;
    const isPremium = this.isPremiumLoginSession();
    this.#deps.bindSessionOrigin(credential?.endpoints.apiOrigin, { isPremium });
    if (transition) this.localIdentity.finishTransition(transition);
    else this.localIdentity.update();
    this.announce(reason);
    this.emitAuthContextCommitted(reason);
  }

  /** Changes the credential within the current session and persists it. */
  protected updateCredential(change: Partial<AuthData>): void {
    if (!this.credential) return;
    this.credential = { ...this.credential, ...change };
    this.#persist();
    this.localIdentity.update();
    this.readinessChanged.emit();
  }

  /** Drops the tokens and pauses the identity until the same user signs in again. */
  protected rejectCredential(shouldEmitExpired: boolean): void {
    const sessionId = this.credential?.webIdentitySession?.sessionId;
    this.credentialRejected = true;
    this.updateCredential(
      sessionId ? { webIdentitySession: { sessionId, phase: 'reauth_required' } } : {},
    );
    if (shouldEmitExpired) this.announce('expired');
  }

  protected announce(reason: AuthContextChange['reason']): void {
    this.#contextChanged.emit({ reason, ...this.getIdentityScopeStatus() });
    this.readinessChanged.emit();
  }

  protected emitAuthContextCommitted(reason: AuthContextCommit['reason']): void {
    const snapshot = this.getCommittedAuthContextSnapshot();
    if (!snapshot) return;
    const hasChanged = this.#noteIdentityBoundary(snapshot);
    const identityBoundaryChanged = hasChanged || reason !== 'identity-calibrated';
    this.#contextCommitted.emit({ reason, snapshot, identityBoundaryChanged });
  }

  /** Ends a session on the server in the background. A failure is only logged. */
  protected revoke(ended: AuthGrant): void {
    revokeTokens(this.#deps.services, ended).catch((error: unknown) => {
      this.#deps.log.warn('Failed to revoke the session', { reason: errorMessage(error) });
    });
  }

  /** A failure is only logged, because the next change writes the whole record again. */
  #persist(): void {
    const { store, log } = this.#deps;
    const write = async (): Promise<void> => {
      const record = this.hasWebIdentitySession() ? this.credential : this.usableCredential;
      await (record ? store.save(record) : store.clear());
    };
    this.changes.run('', write).catch((error: unknown) => {
      log.error('Failed to store the credential', { reason: errorMessage(error) });
    });
  }

  #noteIdentityBoundary(snapshot: CommittedAuthContextSnapshot): boolean {
    const { identity, identityVersion, authRealm } = snapshot;
    const { userId, target, orgId, teamId } = identity;
    const fingerprint = JSON.stringify([userId, target, orgId, teamId, identityVersion, authRealm]);
    const hasChanged = fingerprint !== this.#identityBoundaryFingerprint;
    this.#identityBoundaryFingerprint = fingerprint;
    return hasChanged;
  }

  #on(wanted: AuthContextChange['reason'], listener: () => void): Dispose {
    return this.onAuthContextChanged(({ reason }) => {
      if (reason === wanted) listener();
    });
  }

  #createEmitter<Event>(name: string): Emitter<Event> {
    return new Emitter((error) => this.#deps.log.error(`${name} listener threw`, error));
  }
}
