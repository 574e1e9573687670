import { MarketplaceApiClient } from './marketplace-api-client.ts';

/** Creates a client that calls a market's service as the signed-in account. */
export function createMarketplaceApiClient(baseUrl: () => string): MarketplaceApiClient {
  return new MarketplaceApiClient({ baseUrl });
}
