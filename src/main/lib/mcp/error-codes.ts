import type { KibuyErrorCode } from './gateway-providers/kibuy/errors.ts';
import type { PreparationFailure } from './servers/pool-client.ts';
import type { ConnectorServiceErrorCode } from './connector-service/service-error.ts';
import type { ConnectorErrorCode } from './connectors/connector-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    toolSearch: 'INVALID_QUERY' | 'INVALID_LIMIT' | 'INVALID_CURSOR';
    computerUse: 'COMPUTER_USE_UNSUPPORTED';
    mcpOAuth:
      | 'MCP_OAUTH_CLIENT_INVALID'
      | 'MCP_OAUTH_TOKEN_REQUEST_FAILED'
      /** The server names no authorisation server, or one that may not be used. */
      | 'MCP_OAUTH_DISCOVERY_FAILED'
      /** The authorisation server or the user has refused the sign-in. */
      | 'MCP_OAUTH_DENIED'
      /** The user, the connector or its configuration has changed during the sign-in. */
      | 'IDENTITY_OAUTH_STALE'
      /** The sign-in was cancelled or given up, or another one has replaced it. */
      | 'MCP_OAUTH_FLOW_STALE'
      | 'MCP_OAUTH_USER_REQUIRED'
      | 'IDENTITY_PROVIDER_NOT_INSTALLED'
      /** The connector has changed since its provider was started. */
      | 'IDENTITY_PROVIDER_REVISION_STALE'
      | 'IDENTITY_PROVIDER_CLOSE_FAILED'
      | 'PELLUM_IDENTITY_UNAVAILABLE'
      | 'PELLUM_IDENTITY_CHANGED'
      /** The token could not be renewed for now. The sign-in is still valid. */
      | 'MCP_OAUTH_REFRESH_UNAVAILABLE';
    connectorGateway:
      /** This system does not serve the gateway or the adapter that a connector names. */
      | 'IDENTITY_GATEWAY_UNSUPPORTED'
      /** The connector's addresses do not belong to one environment of its gateway. */
      | 'IDENTITY_GATEWAY_CONFIG_INVALID'
      /** The account or the connector has changed since a token provider was bound to it. */
      | 'CONNECTOR_AUTH_CONTEXT_CHANGED'
      | KibuyErrorCode
      | 'invalid-response'
      | 'request-failed';
    mcpApps:
      | 'SCHEMA_MISMATCH'
      /** The view's tool call, connector or identity is no longer what it was. */
      | 'REVOKED'
      | 'DISCOVERY_FAILED';
    connectorService: ConnectorServiceErrorCode;
    mcp:
      | ConnectorErrorCode
      | 'CONNECTOR_ADDRESS_MISSING'
      | 'SELECTIVE_MCP_CLOSE_TIMEOUT'
      | PreparationFailure['code']
      | 'CONNECTOR_PROGRAM_FAILED';
  }
}
