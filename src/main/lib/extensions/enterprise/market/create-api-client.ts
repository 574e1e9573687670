import { createApiSession } from '#main/auth/accounts.ts';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { MarketplaceApiClient } from './marketplace-api-client.ts';

/** Creates a client that calls a market's service as the signed-in account. */
export function createMarketplaceApiClient(baseUrl: () => string): MarketplaceApiClient {
  return new MarketplaceApiClient({
    baseUrl,
    request: (base, request, options) =>
      createApiSession(createApiConfigFor(base)).request(request, options),
  });
}
