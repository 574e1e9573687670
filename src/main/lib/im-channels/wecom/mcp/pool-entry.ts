import type { CallToolResult } from '@modelcontextprotocol/client';
import { ensureProviderRecord } from '#main/lib/app-connectors/provider-record.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import { registerProviderClient } from '#main/lib/mcp/servers/provider-clients.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ProviderGuard, WecomMcpServer } from './wecom-mcp-server.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'mutateSync'>;
  pool: Pick<McpClientPool, 'callTool' | 'instances' | 'registerIdentityExternalClient'>;
}

export const wecomMcpName = 'wecom-mcp';

/** Makes WeCom's tools available to the agents of one identity. */
export class WecomPoolEntry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async register(
    scope: LocalIdentityScope,
    server: WecomMcpServer,
    guard: ProviderGuard,
  ): Promise<void> {
    const { store, pool } = this.#deps;
    const tools = await server.loadTools();
    guard(() => {});
    const record = ensureProviderRecord(store, scope, wecomMcpName, 'WeCom');
    const { connectorId, configRevision } = record;
    await registerProviderClient(
      {
        name: wecomMcpName,
        status: 'connected',
        // Every call goes through `executeTool`.
        client: { callTool: () => Promise.reject(new Error('Use executeTool')) },
        tools,
        prepareTools: () => guard(() => server.prepareTools()),
        executeTool: (name, input, signal) => guard(() => server.callTool(name, input, signal)),
      },
      { scope, connectorId, configRevision },
      { requireScope: () => scope, store, pool },
    );
  }

  /** The record stays for the next start, but agents are not offered a connector without a backend. */
  async remove(scope: LocalIdentityScope): Promise<void> {
    const { store, pool } = this.#deps;
    await pool.instances.removeExternalClient(wecomMcpName);
    store.mutateSync(scope, ({ connectors }) => {
      const record = connectors.find(({ name }) => name === wecomMcpName);
      if (record) record.enabled = false;
    });
  }

  callTool(
    scope: LocalIdentityScope,
    originalToolName: string,
    input: Record<string, unknown>,
    signal: AbortSignal,
  ): Promise<CallToolResult> {
    const tool = { upstreamName: wecomMcpName, originalToolName };
    return this.#deps.pool.callTool(scope, tool, input, { signal });
  }
}
