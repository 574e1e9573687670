import type { ConnectorErrorCode } from './connectors/connector-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    mcp: ConnectorErrorCode | 'CONNECTOR_ADDRESS_MISSING' | 'SELECTIVE_MCP_CLOSE_TIMEOUT';
  }
}
