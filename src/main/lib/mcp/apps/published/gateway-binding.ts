import { waitAtMost } from '#shared/async/deadline.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { PoolClient } from '../../servers/pool-client.ts';
import { getInstalledApiMarketDefinition } from '../../connector-service/cli/installed-market.ts';
import { acgProfileId, kibuyKelvaroAdapter } from '../../gateway-providers/definitions/profiles.ts';

interface CachedDefinition {
  key: string;
  expiresAt: number;
  pending: Promise<void>;
  definition?: MarketServer;
}

interface Deps {
  /** Reads the connector's definitions from its market. */
  readConnectorDefinitions: (
    config: StoredServerConfig,
    signal: AbortSignal | undefined,
  ) => Promise<readonly MarketServer[]>;
  /** Returns the pool's current client of that name. */
  getClient: (name: string) => PoolClient | undefined;
  resolveGatewayUrl: (url: string) => string | undefined;
  now?: () => number;
}

export interface PublishedGatewayBinding {
  serverName: string;
  gatewayUrl: string;
  allowedMethods: readonly string[];
}

const cacheLifetimeMs = 10 * 60_000;
const prefetchWaitMs = 3000;

/** Knows which connectors of the market serve views through the product's gateway. */
export class PublishedGatewayBindings {
  readonly #deps: Deps;
  readonly #definitions = new WeakMap<PoolClient, CachedDefinition>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Fetches the definition of a connector that was installed from a summary. Waits only briefly, and never throws. */
  async prefetchMarketConnectorDefinition(
    client: PoolClient,
    config: StoredServerConfig,
    signal?: AbortSignal,
  ): Promise<void> {
    const isEligible = isPublishedClient(client, config) && config._marketId !== undefined;
    if (!isEligible || findInstalledDefinition(client, config)) return;
    const now = this.#deps.now ?? Date.now;
    const key = JSON.stringify(config);
    let cached = this.#definitions.get(client);
    if (cached?.key !== key || cached.expiresAt <= now()) {
      cached = { key, expiresAt: now() + cacheLifetimeMs, pending: Promise.resolve() };
      cached.pending = this.#fetch(client, config, cached, signal);
      this.#definitions.set(client, cached);
    }
    const aborted = new Promise<void>((resolve) => {
      signal?.addEventListener('abort', () => resolve(), { once: true });
    });
    if (!signal?.aborted) await waitAtMost(prefetchWaitMs, Promise.race([cached.pending, aborted]));
  }

  /** Returns undefined if the connector serves no views through the gateway. */
  resolvePublishedGatewayBinding(
    client: PoolClient,
    config: StoredServerConfig,
  ): PublishedGatewayBinding | undefined {
    if (!isPublishedClient(client, config)) return undefined;
    const definition =
      findInstalledDefinition(client, config) ?? this.#definitions.get(client)?.definition;
    if (definition?.id !== client.name || !isSameMarketItem(definition, config)) return undefined;
    const { url, gatewayProfile, gatewayAdapterHandler, gatewayAllowedMethods } =
      definition.defaultConfig;
    const allowedMethods = Array.isArray(gatewayAllowedMethods)
      ? gatewayAllowedMethods.filter((method) => typeof method === 'string')
      : [];
    const isServed =
      typeof url === 'string' &&
      gatewayProfile === acgProfileId &&
      gatewayAdapterHandler === kibuyKelvaroAdapter &&
      allowedMethods.includes('resources/read') &&
      config.url === url &&
      config.gatewayProfile === gatewayProfile &&
      config.gatewayAdapterHandler === gatewayAdapterHandler;
    const gatewayUrl = isServed ? this.#deps.resolveGatewayUrl(url) : undefined;
    return gatewayUrl === undefined
      ? undefined
      : { serverName: client.name, gatewayUrl, allowedMethods };
  }

  async #fetch(
    client: PoolClient,
    config: StoredServerConfig,
    cached: CachedDefinition,
    signal: AbortSignal | undefined,
  ): Promise<void> {
    try {
      const definitions = await this.#deps.readConnectorDefinitions(config, signal);
      const [definition, ...others] = definitions.filter(
        (known) => known.id === client.name && isSameMarketItem(known, config),
      );
      const isCurrent =
        this.#deps.getClient(client.name) === client &&
        JSON.stringify(client.originalConfig ?? config) === cached.key;
      if (isCurrent && definition && others.length === 0) cached.definition = definition;
    } catch {
      // The connector then serves no views until the entry expires.
    }
  }
}

/** Only connectors that the market has installed for the identity are published. */
function isPublishedClient(client: PoolClient, config: StoredServerConfig): boolean {
  return client.identityBinding !== undefined && config._source === 'market';
}

function findInstalledDefinition(
  { name }: PoolClient,
  config: StoredServerConfig,
): MarketServer | undefined {
  const definition = getInstalledApiMarketDefinition(name, config);
  // A summary of the catalogue does not say which methods the gateway allows.
  return definition?.defaultConfig.gatewayAllowedMethods ? definition : undefined;
}

function isSameMarketItem(definition: MarketServer, config: StoredServerConfig): boolean {
  return (
    definition.marketId === config._marketId && definition.marketItemId === config._marketItemId
  );
}
