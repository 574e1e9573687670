import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { parseJson } from '#shared/json.ts';
import { connectorGatewayEnvironments } from '#shared/profile/manifest/connector-gateways.ts';
import { gatewayEnvironmentManifestSchema } from '#shared/profile/static-records.ts';
import type { AuthErrorRule, GatewayEnvironment, GatewayProfile } from './gateway-config.ts';

export const acgProfileId = 'acg';

/** The one connector through which all of a hosted provider's applications are reached, and its adapter. */
export const composioServerName = 'composio';
export const composioAdapterHandler = 'composio_v1';
export const kibuyOpenPlatformAdapter = 'kibuy_open_platform_v1';
export const kibuyKelvaroAdapter = 'kibuy_kelvaro_v1';
export const httpProviderTokenAdapter = 'http_provider_token_v1';

/** The device variable that replaces the profile's gateways, as a JSON list. */
const environmentsVariable = 'NUVIKWORK_CONNECTOR_GATEWAYS';
/** The device variable with the client id for connectors whose definition names none. */
const clientIdVariable = 'NUVIKWORK_CONNECTOR_GATEWAY_CLIENT_ID';

const authErrorRules: readonly AuthErrorRule[] = [
  { kind: 'provider', dataErrCode: 'MCP_GATEWAY_PROVIDER_AUTH_REQUIRED' },
  { kind: 'provider', dataErrCode: 'MCP_GATEWAY_PROVIDER_TOKEN_INVALID' },
  { kind: 'account', dataErrCode: 'MCP_GATEWAY_ACCOUNT_AUTH_REQUIRED' },
  { kind: 'provider', messageIncludes: 'provider authorization required' },
  { kind: 'provider', messageIncludes: 'provider token expired' },
  { kind: 'account', messageIncludes: 'gateway token expired' },
];

interface ProfileSettings {
  environments: readonly GatewayEnvironment[];
  clientId?: string;
}

/** Returns the connector gateways that this system can talk to. */
export function createGatewayProfiles({
  environments,
  clientId = '',
}: ProfileSettings): GatewayProfile[] {
  return [
    {
      id: acgProfileId,
      clientId,
      environments,
      allowedMcpHostSuffixes: environments.map(({ mcpOrigin }) => new URL(mcpOrigin).host),
      allowedOAuthHostSuffixes: environments.map(({ oauthOrigin }) => new URL(oauthOrigin).host),
      oauthEndpointPathPattern: /^\/connector-oauth\/([\w-]+)\/(authorize|token)$/,
      adapterHandlers: [
        kibuyOpenPlatformAdapter,
        kibuyKelvaroAdapter,
        httpProviderTokenAdapter,
        composioAdapterHandler,
      ],
      defaultAllowedMethods: ['initialize', 'tools/list', 'tools/call'],
      authErrorRules,
      tokenRefreshMode: 'refresh',
      requestContext: true,
      credentials: [
        {
          kind: 'nuvikwork-jwt',
          header: 'Authorization',
          pattern: 'Bearer {value}',
          requiredFor: ['initialize', 'tools/list', 'tools/call', 'resources/read'],
        },
        {
          kind: 'provider-oauth',
          header: 'X-Provider-Authorization',
          pattern: 'Bearer {value}',
          requiredFor: ['tools/call', 'resources/read'],
        },
        { kind: 'agent-session', header: 'X-Agent-Session', requiredFor: [], onMissing: 'omit' },
      ],
    },
  ];
}

/** Reads the gateways from the device's `.env` file, or else from the product profile. */
export function getGatewayProfiles(
  environment: Readonly<Record<string, string | undefined>> = getDeviceEnvironment().read(),
): GatewayProfile[] {
  const configured = environment[environmentsVariable]?.trim();
  const environments = gatewayEnvironmentManifestSchema.parse(
    configured ? parseJson(configured) : connectorGatewayEnvironments,
  );
  return createGatewayProfiles({ environments, clientId: environment[clientIdVariable]?.trim() });
}
