import type { MarketErrorCode } from './market-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    connectorMarkets: MarketErrorCode;
  }
}
