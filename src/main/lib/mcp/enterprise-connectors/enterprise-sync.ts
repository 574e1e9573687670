import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { PoolClient } from '../servers/pool-client.ts';
import { type EnterpriseServers, parseEnterpriseMcp } from './enterprise-config.ts';
import type { EnterpriseConnectorState } from './enterprise-connector-state.ts';

interface EnterpriseConfig {
  enterprise?: { mcp?: unknown };
}

interface Deps {
  state: Pick<EnterpriseConnectorState, 'beginGeneration' | 'apply'>;
  /** Brings the connectors that all accounts share onto the servers. Set in shared mode only. */
  syncSharedServers?: (servers: EnterpriseServers) => Promise<void>;
  pool: Pick<McpClientPool, 'getAll' | 'reconnectOnce'>;
  requireScope: () => LocalIdentityScope;
  now: () => number;
  log: CategoryLogger;
}

export const STUCK_PENDING_THRESHOLD_MS = 60_000;

/** Brings the connectors that an organisation configures for its members onto their computers. */
export class EnterpriseConnectorSync {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Applies what `load` returns. A failed read or a missing field removes nothing; an invalid text throws. */
  async refreshIdentityEnterpriseMcp(
    scope: LocalIdentityScope,
    load: () => Promise<EnterpriseConfig | null>,
  ): Promise<void> {
    const { state, log } = this.#deps;
    const generation = state.beginGeneration(scope);
    let config: EnterpriseConfig | null;
    try {
      config = await load();
    } catch (error) {
      log.warn('Failed to read the enterprise connectors', { error: errorMessage(error) });
      await state.apply({ intent: 'preserve' });
      return;
    }
    assertLocalIdentityScope(scope);
    const text = config?.enterprise?.mcp;
    // An organisation that has configured none may send an empty text.
    if (typeof text !== 'string' || text.trim() === '') {
      await state.apply({ intent: 'preserve' });
      return;
    }
    const servers = parseEnterpriseMcp(text, { strict: true });
    await state.apply({ intent: 'replaceSnapshot', scope, generation, servers });
  }

  /** Applies a configuration to the connectors that all accounts share. Never rejects. */
  async syncEnterpriseMcpFromConfig(
    config: EnterpriseConfig | null,
    intent: 'preserve' | 'replaceSnapshot' = 'replaceSnapshot',
  ): Promise<void> {
    const { state, syncSharedServers, log } = this.#deps;
    const name = 'syncEnterpriseMcpFromConfig';
    if (!syncSharedServers || intent === 'preserve') {
      await state.apply({ intent: 'preserve' });
      return;
    }
    if (!config) return log.info(`${name}: no config provided, skipping`);
    const text = config.enterprise?.mcp;
    if (typeof text !== 'string') return log.info(`${name}: no enterprise.mcp field, skipping`);
    try {
      await syncSharedServers(parseEnterpriseMcp(text));
      log.info(`Enterprise MCP config synced successfully via ${name}`);
    } catch (error) {
      const message = `${name}: failed to sync enterprise MCP config`;
      log.warn(message, { error: errorMessage(error) });
    }
    try {
      await this.recheckDynamicTokenHealth();
    } catch (error) {
      const message = `${name}: dynamic-token health recheck failed`;
      log.warn(message, { error: errorMessage(error) });
    }
  }

  /** Reconnects the organisation's connectors that wait for a token in vain. */
  async recheckDynamicTokenHealth(): Promise<void> {
    const { pool, requireScope, now, log } = this.#deps;
    const scope = requireScope();
    const time = now();
    const stuck = pool.getAll(scope).filter((client) => isStuck(client, time));
    if (stuck.length === 0) return;
    log.info('Re-triggering dynamic-token MCP after enterprise config sync', {
      servers: stuck.map(({ name, status, lastUpdated = time }) => ({
        name,
        status,
        ageMs: time - lastUpdated,
      })),
    });
    await Promise.all(
      stuck.map(async ({ name }) => {
        try {
          await pool.reconnectOnce(scope, name, 'enterprise-config-sync');
        } catch (error) {
          const message = 'Failed to reconnect dynamic-token MCP during health recheck';
          log.warn(message, { name, error: errorMessage(error) });
        }
      }),
    );
  }
}

function isStuck({ originalConfig, status, lastUpdated }: PoolClient, now: number): boolean {
  if (originalConfig?._source !== 'enterprise' || originalConfig.authType !== 'dynamic-token') {
    return false;
  }
  if (status === 'failed' || status === 'unhealthy') return true;
  const age = now - (lastUpdated ?? now);
  return status === 'pending' && age > STUCK_PENDING_THRESHOLD_MS;
}
