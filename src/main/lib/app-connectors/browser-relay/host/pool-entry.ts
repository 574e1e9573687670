import type { CallToolResult, Client, Tool } from '@modelcontextprotocol/client';
import {
  canUseConnector,
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
} from '#main/lib/mcp/access/access-policy.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import type { McpClientPool } from '#main/lib/mcp/servers/client-pool.ts';
import type { ToolCallOptions } from '#main/lib/mcp/servers/pool-client.ts';
import { registerProviderClient } from '#main/lib/mcp/servers/provider-clients.ts';
import {
  browserConnectorLifecycleId,
  browserConnectorName,
} from '#shared/app-connectors/browser-relay.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { ensureProviderRecord } from '../../provider-record.ts';

export type CallBrowserTool = (
  name: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
  options?: ToolCallOptions,
) => Promise<CallToolResult>;

interface Deps {
  store: Pick<
    IdentityConnectorConfigStore,
    'byName' | 'mutateSync' | 'preference' | 'setPreference'
  >;
  pool: Pick<McpClientPool, 'registerIdentityExternalClient' | 'instances'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
}

/** Agents see this as the prefix of the tools' names. */
const displayName = 'Browser';
const provider = { source: 'builtin_connector', name: browserConnectorName };

export const RELAY_ENABLED_KEY = 'browserRelayEnabled';
export const RELAY_ENABLED_DEFAULT = false;

/** Keeps the connector's record and setting in the identity's store, and its tools in the pool. */
export class BrowserPoolEntry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isEnabled(scope: LocalIdentityScope): boolean {
    return (
      (this.#deps.store.preference(scope, RELAY_ENABLED_KEY) ?? RELAY_ENABLED_DEFAULT) === true
    );
  }

  setEnabled(scope: LocalIdentityScope, isEnabled: boolean): void {
    this.#deps.store.setPreference(scope, RELAY_ENABLED_KEY, isEnabled);
  }

  /** Returns whether the account's policy allows the connector. */
  isAllowed(): boolean {
    const policy = this.#deps.accessPolicy();
    const recommended = { source: 'recommended', id: browserConnectorLifecycleId } as const;
    return (
      decideConnectorAccess(policy, recommended, 'enable') && canUseConnector(policy, provider)
    );
  }

  assertAllowed(): void {
    if (!this.isAllowed()) throw new CodedError('BROWSER_RELAY_NOT_ALLOWED');
  }

  async register(
    scope: LocalIdentityScope,
    client: Client,
    tools: Tool[],
    executeTool: CallBrowserTool,
  ): Promise<void> {
    const { store, pool } = this.#deps;
    const { connectorId, configRevision } = ensureProviderRecord(
      store,
      scope,
      browserConnectorName,
      displayName,
    );
    await registerProviderClient(
      {
        name: browserConnectorName,
        client,
        status: 'connected',
        tools,
        hasTrustedAnnotations: true,
        executeTool,
      },
      { scope, connectorId, configRevision },
      { requireScope: () => scope, store, pool },
    );
  }

  async remove(): Promise<void> {
    await this.#deps.pool.instances.removeExternalClient(browserConnectorName);
  }

  /** Forgets the connector's record and setting. */
  forget(scope: LocalIdentityScope): void {
    this.setEnabled(scope, false);
    this.#deps.store.mutateSync(scope, (document) => {
      document.connectors = document.connectors.filter(({ name }) => name !== browserConnectorName);
    });
  }
}
