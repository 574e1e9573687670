import { featureOrigins, serviceOrigins } from '../origins.ts';

/** The connector gateways, each with its authorisation server. */
export const connectorGatewayEnvironments = [
  {
    id: 'production',
    mcpOrigin: featureOrigins.mcp,
    oauthOrigin: serviceOrigins.account,
    tokenOverride: {
      envVar: 'NUVIKWORK_CONNECTOR_GATEWAY_TOKEN',
      identityEndpoint: `${serviceOrigins.account}/user/info`,
    },
  },
];
