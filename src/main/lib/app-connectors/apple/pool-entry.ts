import { Client, InMemoryTransport } from '@modelcontextprotocol/client';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { registerProviderClient } from '#main/lib/mcp/servers/provider-clients.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { ensureProviderRecord } from '../provider-record.ts';
import type { AppleMcpServer } from './servers/apple-mcp-server.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'mutateSync'>;
  pool: Pick<McpClientPool, 'registerIdentityExternalClient' | 'instances'>;
  log: CategoryLogger;
}

interface Registration {
  scope: LocalIdentityScope;
  poolName: string;
  displayName: string;
  logTag: string;
  createServer: () => AppleMcpServer;
}

interface Removal<Server> {
  poolName: string;
  server: Server | undefined;
  /** By default, the server is disconnected. */
  destroyServer?: (server: Server) => Promise<void>;
  logTag: string;
}

/** Longer than any script may run, so that its own failure is reported. */
const callTimeoutMs = 90_000;

/** Connects servers within the main process to the pool, where agents find their tools. */
export class InProcessPoolEntry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async registerConnectorToPool(registration: Registration): Promise<AppleMcpServer> {
    const { scope, poolName, displayName, logTag, createServer } = registration;
    const { store, pool, log } = this.#deps;
    const server = createServer();
    const client = new Client({ name: poolName, version: '1.0.0' });
    try {
      const [ours, theirs] = InMemoryTransport.createLinkedPair();
      await server.connectTransport(theirs);
      await client.connect(ours);
      const { tools } = await client.listTools();
      const record = ensureProviderRecord(store, scope, poolName, displayName);
      const { connectorId, configRevision } = record;
      await registerProviderClient(
        {
          name: poolName,
          client,
          status: 'connected',
          tools,
          hasTrustedAnnotations: true,
          executeTool: (name, input, signal) =>
            client.callTool({ name, arguments: input }, { signal, timeout: callTimeoutMs }),
        },
        { scope, connectorId, configRevision },
        { requireScope: () => scope, store, pool },
      );
    } catch (error) {
      await server.disconnect().catch(() => {});
      throw error;
    }
    log.info('Connector registered to pool', { logTag });
    return server;
  }

  /** Removes the entry and stops its server, whose own failure does not matter any more. */
  async unregisterConnectorFromPool<Server extends Pick<AppleMcpServer, 'disconnect'>>({
    poolName,
    server,
    destroyServer = (running) => running.disconnect(),
    logTag,
  }: Removal<Server>): Promise<void> {
    await this.#deps.pool.instances.removeExternalClient(poolName);
    if (server) await destroyServer(server).catch(() => {});
    this.#deps.log.info('Connector unregistered from pool', { logTag });
  }

  /** Keeps agents from being offered a connector that the user has switched off. */
  markDisabled(scope: LocalIdentityScope, poolName: string): void {
    this.#deps.store.mutateSync(scope, ({ connectors }) => {
      const record = connectors.find(({ name }) => name === poolName);
      if (record) record.enabled = false;
    });
  }
}
