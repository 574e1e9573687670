import { randomUUID } from 'node:crypto';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CloudTaskErrorCode } from './cloud-task-error.ts';

export interface CloudScopeSnapshot {
  /** False while nobody is signed in and while the identity's credential recovers. */
  ready: boolean;
  scope: CloudScope;
}

/** The right to call the cloud services as one identity. It is held for one request. */
export interface CloudLease {
  token: string;
  identityKey: string;
  scope: CloudScope;
}

type NoCredential =
  | { kind: 'aborted' }
  /** The identity's credential is being recovered. */
  | { kind: 'not-ready' }
  | { kind: 'error'; code: CloudTaskErrorCode };
export type CredentialResult = { kind: 'ready'; lease: CloudLease } | NoCredential;

interface OwnedLease {
  lease: CloudLease;
  owner: { userId: string };
}

type Accounts = Pick<
  AuthManager,
  | 'ensureFreshAccessToken'
  | 'getAccessToken'
  | 'getLocalIdentityStatus'
  | 'getUser'
  | 'onAuthContextChanged'
  | 'onLocalIdentityStatusChanged'
>;

/** What one period of cloud work stands for. */
interface Period {
  identity: LocalIdentityScope | undefined;
  scope: CloudScope;
  sidebarAuthorization: object;
}

/**
 * Tells in which scope cloud work runs, and lends the credential for it. Services capture the scope when an operation
 * starts and compare it after every wait.
 */
export class CloudContext {
  readonly #accounts: Accounts;
  #period: Period = {
    identity: undefined,
    scope: Object.freeze({ runtimeId: randomUUID(), generation: 1 }),
    sidebarAuthorization: {},
  };
  #credential: { token: string | null; revision: number } = { token: null, revision: 0 };

  constructor(accounts: Accounts) {
    this.#accounts = accounts;
  }

  getScopeSnapshot(): CloudScopeSnapshot {
    const { scope } = this.#getPeriod();
    return { ready: this.#accounts.getLocalIdentityStatus().scope !== undefined, scope };
  }

  /** Calls the listener after each change, also if the scope stays the same. */
  subscribeContext(listener: (snapshot: CloudScopeSnapshot) => void): Dispose {
    const notify = (): void => listener(this.getScopeSnapshot());
    const stops = [
      this.#accounts.onLocalIdentityStatusChanged(notify),
      this.#accounts.onAuthContextChanged(notify),
    ];
    return () => stops.forEach((stop) => stop());
  }

  /** The authorisation is another object as soon as the cloud tasks in the sidebar belong to somebody else. */
  getTaskContextSnapshot(): CloudScopeSnapshot & { sidebarAuthorization: object } {
    const { sidebarAuthorization } = this.#getPeriod();
    return { ...this.getScopeSnapshot(), sidebarAuthorization };
  }

  onSidebarAuthorizationChanged(listener: () => void): Dispose {
    let known = this.#getPeriod().sidebarAuthorization;
    return this.subscribeContext(() => {
      const { sidebarAuthorization } = this.#getPeriod();
      if (sidebarAuthorization === known) return;
      known = sidebarAuthorization;
      listener();
    });
  }

  async acquireCredential(scope: CloudScope, signal?: AbortSignal): Promise<CredentialResult> {
    const stale = { kind: 'error', code: 'STALE_CONTEXT' } as const;
    const { identity, scope: current } = this.#getPeriod();
    if (!sameCloudScope(scope, current)) return stale;
    if (!identity) return { kind: 'error', code: 'AUTH_REQUIRED' };
    if (!this.getScopeSnapshot().ready) return { kind: 'not-ready' };
    let token: string | null;
    try {
      signal?.throwIfAborted();
      token = await this.#accounts.ensureFreshAccessToken({ signal });
    } catch {
      if (signal?.aborted) return { kind: 'aborted' };
      return this.#isCurrentScope(scope) ? { kind: 'error', code: 'NETWORK_UNAVAILABLE' } : stale;
    }
    if (signal?.aborted) return { kind: 'aborted' };
    if (!this.#isCurrentScope(scope)) return stale;
    if (token === null) return { kind: 'error', code: 'AUTH_REQUIRED' };
    return { kind: 'ready', lease: { token, identityKey: identity.identityKey, scope: current } };
  }

  /** Works like `acquireCredential`, and adds whose credential it is. */
  async acquireScopedCredential(
    scope: CloudScope,
    signal?: AbortSignal,
  ): Promise<{ kind: 'ready'; credential: OwnedLease } | NoCredential> {
    const result = await this.acquireSchedulerCredential(scope, signal);
    if (result.kind !== 'ready') return result;
    const { lease, owner } = result;
    return { kind: 'ready', credential: { lease, owner } };
  }

  async acquireSchedulerCredential(
    scope: CloudScope,
    signal?: AbortSignal,
  ): Promise<({ kind: 'ready' } & OwnedLease) | NoCredential> {
    const result = await this.acquireCredential(scope, signal);
    if (result.kind !== 'ready') return result;
    const userId = this.#accounts.getUser()?.id;
    if (!userId) return { kind: 'error', code: 'IDENTITY_NOT_READY' };
    return { ...result, owner: { userId } };
  }

  /** Returns whether the lease still belongs to the active identity. */
  isCurrent(lease: CloudLease): boolean {
    return (
      this.#isCurrentScope(lease.scope) &&
      lease.identityKey === this.#getPeriod().identity?.identityKey
    );
  }

  /** Returns a number that changes with the token. */
  getCredentialRevision(): number {
    const token = this.#accounts.getAccessToken();
    if (token !== this.#credential.token)
      this.#credential = { token, revision: this.#credential.revision + 1 };
    return this.#credential.revision;
  }

  canUseCloudFiles(scope: CloudScope): boolean {
    return this.#isCurrentScope(scope);
  }

  #isCurrentScope(scope: CloudScope): boolean {
    const { ready, scope: current } = this.getScopeSnapshot();
    return ready && sameCloudScope(scope, current);
  }

  /** Begins another period if the identity has changed since the last call. One that is paused has not left. */
  #getPeriod(): Period {
    const { scope: active, pausedScope } = this.#accounts.getLocalIdentityStatus();
    const identity = active ?? pausedScope;
    const { identity: known, scope } = this.#period;
    const isSame = identity && known ? isSameIdentityScope(identity, known) : identity === known;
    if (!isSame) {
      const next = Object.freeze({ ...scope, generation: scope.generation + 1 });
      this.#period = { identity, scope: next, sidebarAuthorization: {} };
    }
    return this.#period;
  }
}

let cloudContext: CloudContext | undefined;

export function getCloudContext(): CloudContext {
  cloudContext ??= new CloudContext(getAuthManagerV2());
  return cloudContext;
}

/** What a request to the cloud services runs under. */
export interface CloudRequestContext {
  lease: CloudLease;
  signal: AbortSignal;
  /** Returns whether the operation may still take effect. */
  isCurrent: () => boolean;
}
