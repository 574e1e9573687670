import { featureOrigins, serviceOrigins } from '#shared/profile/origins.ts';
import type { HubCategory } from '#shared/skill-hub/connector-records.ts';
import type { HubConnector } from '../connector-market/hub-connector.ts';
import type { GatewayConnector } from './gateway-connector.ts';

const gatewayType = 'acg';

/** Describes a connector to the market, or each application that is reached through it. */
export function toHubConnectors(
  connector: GatewayConnector,
  category: HubCategory,
): HubConnector[] {
  const { id, toolkits } = connector;
  const gatewayPath = `/connectors/${id}/mcp`;
  if (!toolkits) return [toGatewayConnector(connector, gatewayPath, category)];
  return toolkits.map(({ slug, name }) => {
    const key = `${id}-${slug}`;
    const identity = {
      id: `gateway.${key}`,
      server_key: key,
      connector_kind: 'composio' as const,
    };
    return {
      detail: { ...identity, display_name: name, category, works_in_background: false },
      installConfig: { ...identity, toolkit_slug: slug, gateway_path: gatewayPath },
    };
  });
}

function toGatewayConnector(
  { id, name, description, oauth }: GatewayConnector,
  gatewayPath: string,
  category: HubCategory,
): HubConnector {
  const identity = { id: `gateway.${id}`, server_key: id, connector_kind: 'mcp' as const };
  const endpoint = `${serviceOrigins.account}/connector-oauth/${id}`;
  const provider = {
    enabled: true,
    status: 'published',
    authorization_url: `${endpoint}/authorize`,
    token_url: `${endpoint}/token`,
    // The gateway replaces it with the provider's own client.
    client_id: 'desktop',
  };
  return {
    detail: {
      ...identity,
      display_name: name ?? id,
      description,
      category,
      works_in_background: oauth === undefined,
    },
    installConfig: {
      ...identity,
      config: {
        gateway: { gateway_type: gatewayType, require_provider_token: oauth !== undefined },
        oauth_provider: oauth && provider,
        servers: [
          {
            server_key: id,
            protocol: 'http',
            url: featureOrigins.mcp + gatewayPath,
            credential_schema: undefined,
            credential_mapping: undefined,
          },
        ],
      },
    },
  };
}
