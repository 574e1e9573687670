import type { MarketErrorCode } from './definitions/market-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    connectorMarkets: MarketErrorCode | 'CLI_CONFIG_UNREPAIRABLE' | 'MCP_MARKET_NAME_TAKEN';
  }
}
