import type { ConnectorErrorCode } from './connectors/connector-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    toolSearch: 'INVALID_QUERY' | 'INVALID_LIMIT' | 'INVALID_CURSOR';
    computerUse: 'COMPUTER_USE_UNSUPPORTED';
    mcp: ConnectorErrorCode | 'CONNECTOR_ADDRESS_MISSING' | 'SELECTIVE_MCP_CLOSE_TIMEOUT';
  }
}
