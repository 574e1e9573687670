import type { CategoryLogger } from '#shared/logger.ts';
import type { ActiveOAuthFlows } from '../oauth/active-flows.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { InProcessConnectors } from './in-process-connectors.ts';

/** The features that act for the user through connectors and have to follow the user too. */
export interface LifecycleFollowers {
  hostedProvider?: {
    cancelPendingAuthorizations(): void;
    reset(options: { refreshConfigurations: boolean }): void;
  };
  cliProxy?: { resetSecurityState(): void };
  applicationServices?: {
    deactivateMcpClients(lifecycle: string): Promise<void>;
    reconcileMcpClients(reason: string): Promise<void>;
  };
}

interface Deps {
  isIdentityMode: boolean;
  getUserId: () => string | undefined;
  pool: Pick<McpClientPool, 'deactivateIdentity' | 'setLifecycleSuspended'>;
  /** Connects the connectors of the current user. */
  initMcpClientPool: () => Promise<void> | void;
  /** Forgets for which connector policy the pool was last configured. */
  clearPolicyFingerprint?: () => void;
  flows: Pick<ActiveOAuthFlows, 'cancelAllPendingFlows'>;
  connectors: InProcessConnectors;
  log: CategoryLogger;
}

/** Starts the connectors afresh for each user who signs in, and ends them at sign-out. */
export class McpPoolLifecycle {
  readonly #deps: Deps;
  #followers: LifecycleFollowers = {};

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Adds features that are reset together with the pool. */
  registerFollowers(followers: LifecycleFollowers): void {
    this.#followers = { ...this.#followers, ...followers };
  }

  async startOrResetMcpPoolForLogin(reason = 'login'): Promise<void> {
    const { isIdentityMode, getUserId, pool, connectors, initMcpClientPool, log } = this.#deps;
    if (isIdentityMode) {
      await initMcpClientPool();
      return;
    }
    this.#resetHostedProvider();
    if (getUserId() === undefined) {
      log.info('Skipping MCP pool login reset without authenticated user', { reason });
      return;
    }
    await this.#deactivateFollowers(reason);
    await this.#disconnectAll(`prepare_${reason}`, reason);
    pool.setLifecycleSuspended(false, reason);
    await initMcpClientPool();
    await connectors.startExternalMcpClientsForLogin();
    await this.#followers.applicationServices?.reconcileMcpClients(reason);
    log.info('MCP pool started for authenticated user', { reason });
  }

  /** In shared mode, the pool stays suspended until the next sign-in. */
  async destroyMcpPoolForLogout(reason = 'logout'): Promise<void> {
    const { isIdentityMode, pool, clearPolicyFingerprint, log } = this.#deps;
    this.#resetHostedProvider();
    if (isIdentityMode) {
      await pool.deactivateIdentity();
      return;
    }
    await this.#deactivateFollowers(reason);
    await this.#disconnectAll(reason, reason);
    clearPolicyFingerprint?.();
    log.info('MCP pool destroyed for logout', { reason });
  }

  #resetHostedProvider(): void {
    const { hostedProvider } = this.#followers;
    hostedProvider?.cancelPendingAuthorizations();
    hostedProvider?.reset({ refreshConfigurations: false });
  }

  async #deactivateFollowers(reason: string): Promise<void> {
    const { cliProxy, applicationServices } = this.#followers;
    cliProxy?.resetSecurityState();
    await applicationServices?.deactivateMcpClients(`mcp-${reason}`);
  }

  /** Suspends the pool first, so that nothing reconnects meanwhile. */
  async #disconnectAll(suspension: string, reason: string): Promise<void> {
    const { pool, flows, connectors } = this.#deps;
    pool.setLifecycleSuspended(true, suspension);
    flows.cancelAllPendingFlows();
    await connectors.teardownExternalMcpClients(reason);
    await pool.deactivateIdentity();
  }
}
