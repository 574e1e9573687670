import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  captureCurrentHostIdentityLease,
  type HostIdentityLease,
  runWithHostIdentityLease,
  waitForNkappIdentity,
} from './host-identity.ts';

type Wait = () => Promise<void>;

/** Runs the sessions that applications have with their agents. */
export interface AppSessionHost {
  /** Resolves once the host can read and write the sessions of applications. */
  appProviderReady?: Promise<void>;
}

interface Deps {
  readonly accounts: Pick<IdentityStatusSource, 'onLocalIdentityStatusChanged'>;
  readonly isShuttingDown: () => boolean;
  /** Opens the store of desk sessions for the identity of the running operation. */
  readonly initializeSessionStore: () => void | Promise<void>;
  readonly onSessionHostReady: (listener: (host: AppSessionHost) => void) => Dispose;
  readonly waitForSessionHost: (signal?: AbortSignal) => Promise<AppSessionHost>;
  readonly initializeAppProvider: (host: AppSessionHost) => Promise<void>;
  /** Tells the platform that it may use the database. */
  readonly markDatabaseReady: () => void | Promise<void>;
  /** Resolves once the data of identities that were removed is cleaned up. */
  readonly waitForIdentityCleanup?: Wait;
  readonly reportStartupFailure: (step: string, error: unknown) => void;
  readonly log: Pick<CategoryLogger, 'error'>;
}

/** Prepares the sessions of applications for whoever is signed in, once the database is open. */
export class HostReadiness {
  readonly #deps: Deps;
  #waitForIdentityShutdown: Wait = async () => {};
  #stopFollowing: Dispose | undefined;
  #stopProviding: Dispose | undefined;
  #isDatabaseWorkCreated = false;
  #preparation = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Prepares the desk sessions now and after each change of the identity. */
  notifySessionHostDatabaseReady(waitForIdentityShutdown?: Wait): void {
    if (waitForIdentityShutdown) this.#waitForIdentityShutdown = waitForIdentityShutdown;
    if (this.#stopFollowing) return;
    const prepare = (): void => {
      this.#prepareSessionStore().catch((error: unknown) => {
        this.#deps.log.error('Native Session Host initialization failed', { error });
      });
    };
    this.#stopFollowing = this.#deps.accounts.onLocalIdentityStatusChanged(prepare);
    prepare();
  }

  async #prepareSessionStore(): Promise<void> {
    const { isShuttingDown, initializeSessionStore } = this.#deps;
    if (isShuttingDown()) return;
    this.#preparation += 1;
    const preparation = this.#preparation;
    const lease = captureLeaseIfActive();
    if (!lease) return;
    await runWithHostIdentityLease(lease, async () => {
      await this.#waitForIdentityShutdown();
      lease.assertCurrent();
      if (isShuttingDown() || preparation !== this.#preparation) {
        const message = 'Session Host preparation was revoked';
        throw new AgentCapabilityError('CAPABILITY_REVOKED', message);
      }
      await initializeSessionStore();
    });
  }

  /** Gives each session host access to the sessions of applications, and admits the platform to the database. */
  notifyNkappHostDatabaseReady(waitForIdentityShutdown?: Wait): void {
    if (waitForIdentityShutdown) this.#waitForIdentityShutdown = waitForIdentityShutdown;
    if (this.#isDatabaseWorkCreated) return;
    this.#isDatabaseWorkCreated = true;
    queueMicrotask(() => {
      const { isShuttingDown, onSessionHostReady, reportStartupFailure } = this.#deps;
      if (isShuttingDown()) return;
      try {
        this.#stopProviding = onSessionHostReady((host) => this.#provideAppSessions(host));
      } catch (error) {
        reportStartupFailure('app-host-database', error);
        return;
      }
      // The platform asks again when it needs the database.
      void (async () => this.#deps.markDatabaseReady())().catch(() => {});
    });
  }

  #provideAppSessions(host: AppSessionHost): void {
    const ready = this.#deps.initializeAppProvider(host);
    host.appProviderReady = ready;
    ready.catch((error: unknown) => {
      this.#deps.reportStartupFailure('app-session-provider', error);
    });
  }

  /** Calls `onReady` once the applications of the signed-in identity may start. */
  async preparePersistentHost(
    onReady: (lease: HostIdentityLease) => void | Promise<void>,
    signal?: AbortSignal,
  ): Promise<void> {
    const { isShuttingDown, waitForIdentityCleanup, waitForSessionHost } = this.#deps;
    const lease = captureCurrentHostIdentityLease();
    await runWithHostIdentityLease(lease, async () => {
      await this.#waitForIdentityShutdown();
      await waitForIdentityCleanup?.();
      await waitForNkappIdentity(lease, signal);
      if (isShuttingDown()) return;
      const host = await waitForSessionHost(signal);
      await host.appProviderReady;
      await waitForNkappIdentity(lease, signal);
      await onReady(lease);
    });
  }

  dispose(): void {
    this.#preparation += 1;
    this.#stopFollowing?.();
    this.#stopProviding?.();
  }
}

function captureLeaseIfActive(): HostIdentityLease | undefined {
  try {
    return captureCurrentHostIdentityLease();
  } catch (error) {
    if (error instanceof LocalIdentityError) return undefined;
    throw error;
  }
}
