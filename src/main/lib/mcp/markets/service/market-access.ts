import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import {
  type ConnectorAccessPolicySnapshot,
  type ConnectorAction,
  decideConnectorAccess,
} from '../../access/access-policy.ts';
import { getCliExecutionMode } from '../../connector-service/cli/execution-mode.ts';
import { ConnectorError } from '../../connectors/connector-error.ts';
import { isDefined } from './install-entry.ts';

export type ConnectorMarketSource = 'market' | 'enterprise';

interface Deps {
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  /** Returns the installed connectors of the running operation's identity by name. */
  readInstalled: () => Record<string, StoredServerConfig>;
  /** Returns whether this build can run connectors that are command-line tools. */
  canRunCli: () => boolean;
}

/** Decides which connectors of a market the user may see and install. */
export class MarketAccess {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the policy allows the source and every given id. */
  mayDiscover(source: ConnectorMarketSource, ...ids: (string | undefined)[]): boolean {
    const policy = this.#deps.accessPolicy();
    return [undefined, ...ids].every((id) =>
      decideConnectorAccess(policy, { source, ...(id && { id }) }, 'discover'),
    );
  }

  assert(source: ConnectorMarketSource, action: ConnectorAction, id: string): void {
    if (decideConnectorAccess(this.#deps.accessPolicy(), { source, id }, action)) return;
    throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  }

  /** Returns whether this computer can run the connector. */
  isMarketDefinitionSupported({ defaultConfig }: MarketServer): boolean {
    const mode = getCliExecutionMode(defaultConfig);
    if (mode === null) return false;
    return mode === 'managed_mcp_proxy' || this.#deps.canRunCli();
  }

  /** Returns the connectors to show, and marks the installed ones. */
  selectOffered(source: ConnectorMarketSource, servers: readonly MarketServer[]): MarketServer[] {
    const offered = servers.filter(
      (server) => this.isMarketDefinitionSupported(server) && this.mayDiscover(source, server.id),
    );
    return this.decorateMcpMarketServers(offered);
  }

  decorateMcpMarketServers(servers: readonly MarketServer[]): MarketServer[] {
    // Without an identity there is nothing installed.
    const installed = getChatIdentityScope() ? this.#deps.readInstalled() : {};
    return servers.map((server) => ({
      ...server,
      installed: isFromSource(installed, server.id, server.marketSource ?? 'market'),
    }));
  }

  isInstalled(name: string, source: ConnectorMarketSource): boolean {
    return isFromSource(this.#deps.readInstalled(), name, source);
  }
}

function isFromSource(
  installed: Record<string, StoredServerConfig>,
  name: string,
  source: ConnectorMarketSource,
): boolean {
  const entry = Object.hasOwn(installed, name) ? installed[name] : undefined;
  return entry?._source === source && isDefined(entry);
}
