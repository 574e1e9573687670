import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import type { MarketServer } from '#shared/mcp/market.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import type { ServerDescription } from '#shared/skill-hub/connector-records.ts';
import { parseGatewayInstanceConfig, sanitizeInvalidJsonEscapes } from './market-config.ts';
import { apiKeyParameters } from './api-key.ts';

/** A connector as the markets' API describes it. */
export interface ApiConnector {
  /** The resource id at the hub. Organisations' connectors have none. */
  id?: string;
  server_key?: string | null;
  connector_id: string;
  connector_name: string;
  connector_name_cn?: string | null;
  connector_kind?: string | null;
  description?: string | null;
  description_cn?: string | null;
  icon_url?: string | null;
  category?: unknown;
  tags?: unknown;
  install_count?: number | null;
  provider_name?: string | null;
  config?: {
    servers?: ServerDescription[] | null;
    gateway?: unknown;
    oauth_provider?: unknown;
    cli_package?: unknown;
  } | null;
  extra?: Record<string, unknown> | null;
}

interface Options {
  /** Set for a definition of the business API, which is installed under its resource id. */
  isHubDefinition?: boolean;
  log: Pick<CategoryLogger, 'warn'>;
}

const transports = lookupTable<'http' | 'sse' | 'stdio'>({
  http: 'http',
  streamable_http: 'http',
  sse: 'sse',
  stdio: 'stdio',
});

const authTypes = lookupTable<string>({
  none: 'none',
  bearer: 'bearer',
  oauth: 'oauth',
  dynamic_token: 'dynamic-token',
  gateway_oauth: 'gateway-oauth',
});

/** Converts a connector to one definition for each of its servers. Servers without an address are skipped. */
export function apiConnectorToMarketMcpServers(
  connector: ApiConnector,
  source: 'market' | 'enterprise',
  options: Options,
): MarketServer[] {
  const { log, isHubDefinition = false } = options;
  const servers = connector.config?.servers ?? [];
  return servers.flatMap((server) => {
    if (!server.url && !server.command && !isRecord(connector.extra?.cli_bundle)) {
      log.warn('Skip invalid market MCP item', { connectorId: connector.connector_id });
      return [];
    }
    const id = server.server_key || connector.server_key || connector.connector_id;
    const isApiKey = isApiKeyHttpConnector(connector, server, log);
    return {
      id,
      name: connector.connector_name,
      name_zh: connector.connector_name_cn ?? undefined,
      description: connector.description ?? '',
      description_zh: connector.description_cn ?? undefined,
      defaultConfig: createDefaultConfig(connector, server, isApiKey, log),
      defaultEnabled: false,
      parameters: isApiKey ? apiKeyParameters(server) : (server.parameters ?? undefined),
      marketId: connector.connector_id,
      marketItemId: id,
      marketSource: source,
      ...(isHubDefinition && { marketDataSource: 'api', marketResourceId: connector.id }),
      iconUrl: connector.icon_url ?? undefined,
      fallbackIcon: 'DovriMcpLine',
      category: isRecord(connector.category)
        ? readText(connector.category.code)
        : readText(connector.category),
      tags: Array.isArray(connector.tags)
        ? connector.tags.filter((tag) => typeof tag === 'string')
        : undefined,
      installCount: connector.install_count ?? undefined,
      providerName: connector.provider_name ?? undefined,
    } satisfies MarketServer;
  });
}

/** Returns the OAuth settings of a server. Application connectors may add those of a loopback sign-in. */
export function parseConnectorAuthConfig(
  server: Pick<ServerDescription, 'auth_type' | 'auth_config'>,
  { connector_kind: kind, extra }: Pick<ApiConnector, 'connector_kind' | 'extra'>,
): Record<string, unknown> {
  const settings = readAuthConfig(parseJson(sanitizeInvalidJsonEscapes(server.auth_config ?? '')));
  const oauth = extra?.oauth;
  const isOverridden =
    kind === 'application' &&
    server.auth_type === 'oauth' &&
    isRecord(oauth) &&
    oauth.useLocalCallback === true;
  return isOverridden ? { ...settings, ...readAuthConfig(oauth) } : settings;
}

/** Returns the `cli` field of a connector that runs as a command-line tool, if it is one. */
export function buildCliConfigField(
  {
    connector_id: connectorId,
    config,
    extra,
  }: Pick<ApiConnector, 'connector_id' | 'config' | 'extra'>,
  log: Pick<CategoryLogger, 'warn'>,
): Record<string, unknown> | undefined {
  const contract = isRecord(extra?.execution_contract) ? { ...extra.execution_contract } : {};
  const namesMode =
    Object.hasOwn(contract, 'execution_mode') || Object.hasOwn(contract, 'executionMode');
  const plain = namesMode ? { execution_contract: contract } : undefined;
  const bundle = extra?.cli_bundle;
  if (!isRecord(bundle)) return plain;
  const serverCount = config?.servers?.length ?? 0;
  if (serverCount !== 1) {
    const message = 'Connector CLI bundle ignored: cli_bundle requires exactly one server';
    log.warn(message, { connectorId, serverCount });
    return plain;
  }
  const { command, artifact, content_hash, output_contract, artifacts } = bundle;
  return {
    command,
    artifact,
    content_hash,
    ...(output_contract !== undefined && { output_contract }),
    artifacts,
    execution_contract: contract,
  };
}

/** Returns whether the connector is one remote server that takes API keys, and nothing else. */
export function isApiKeyHttpConnector(
  connector: Pick<ApiConnector, 'connector_id' | 'config' | 'extra'>,
  server: ServerDescription,
  log: Pick<CategoryLogger, 'warn'>,
): boolean {
  const { config, extra } = connector;
  return (
    server.auth_type === 'key' &&
    server.protocol === 'http' &&
    config?.servers?.length === 1 &&
    !readText(server.command) &&
    !readText(server.gateway_type) &&
    !config.gateway &&
    !extra?.cli_bundle &&
    extra?.runtime_kind !== 'cli' &&
    (config.cli_package ?? null) === null &&
    buildCliConfigField(connector, log) === undefined &&
    isHttpUrl(server.url ?? '')
  );
}

function createDefaultConfig(
  connector: ApiConnector,
  server: ServerDescription,
  isApiKey: boolean,
  log: Pick<CategoryLogger, 'warn'>,
): Record<string, unknown> {
  const { args, env, headers, timeout } = server;
  const cli = buildCliConfigField(connector, log);
  const common = { ...(timeout && { timeout }), ...(cli && { cli }) };
  if (server.command) {
    return { ...common, type: 'stdio', command: server.command, ...pickPresent({ args, env }) };
  }
  // A tool without a server of its own has nobody to sign in to.
  if (!server.url) return { ...common, gatewayProtocol: 'http', authType: 'none' };
  const remote = {
    ...common,
    ...pickPresent({ type: transports[server.protocol ?? ''], url: server.url, headers }),
  };
  if (isApiKey) {
    return {
      ...remote,
      _marketCredentialSchema: server.credential_schema,
      _marketCredentialMapping: server.credential_mapping,
    };
  }
  return {
    ...remote,
    ...pickPresent({ authType: authTypes[server.auth_type ?? ''] }),
    ...parseConnectorAuthConfig(server, connector),
    ...createGatewayFields(connector, server, log),
  };
}

function createGatewayFields(
  { connector_id: connectorId, config }: ApiConnector,
  server: ServerDescription,
  log: Pick<CategoryLogger, 'warn'>,
): Record<string, unknown> {
  const gateway = parseGatewayInstanceConfig(
    { gateway: config?.gateway, oauthProvider: config?.oauth_provider, server, connectorId },
    log,
  );
  if (!gateway) return {};
  const { authorizationUrl, tokenUrl, clientId } = gateway;
  const gatewayAuth = pickPresent({ authorizationUrl, tokenUrl, clientId });
  return pickPresent({
    authType: 'gateway-oauth',
    gatewayProfile: gateway.gatewayType,
    gatewayAdapterHandler: gateway.adapterHandler,
    gatewayRequireProviderToken: gateway.requireProviderToken,
    gatewayAllowedMethods: gateway.allowedMethods.length > 0 ? gateway.allowedMethods : undefined,
    gatewayAuth: Object.keys(gatewayAuth).length > 0 ? gatewayAuth : undefined,
    scope: gateway.scopes,
  });
}

function readAuthConfig(value: unknown): Record<string, unknown> {
  if (!isRecord(value)) return {};
  const { scope, useLocalCallback } = value;
  const isScope =
    typeof scope === 'string' ||
    (Array.isArray(scope) && scope.every((part) => typeof part === 'string'));
  return pickPresent({
    oauthClientId: readText(value.oauthClientId),
    oauthBaseUrl: readText(value.oauthBaseUrl),
    tokenProvider: readText(value.tokenProvider),
    scope: isScope ? scope : undefined,
    useLocalCallback: useLocalCallback === true ? true : undefined,
    oauthCallbackHost: readText(value.oauthCallbackHost),
    oauthCallbackPath: readText(value.oauthCallbackPath),
  });
}

function readText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined;
}

function pickPresent(fields: Record<string, unknown>): Record<string, unknown> {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined && value !== null),
  );
}
