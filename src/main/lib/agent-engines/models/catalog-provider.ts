import type { ApiRequest } from '#main/lib/config/product-api/send-request.ts';
import type { ModelCatalogScope } from './catalog-scope.ts';

export const defaultCatalogProviderId = 'chat-modes-v2';

/** A server that catalogues can be fetched from. */
export interface CatalogProvider {
  id: string;
  fetch(request: { scope: ModelCatalogScope; signal: AbortSignal }): Promise<{
    response: unknown;
    /** Used if the response states no version of its own. */
    catalogVersion?: string;
    /** When the server confirmed the data, as an ISO time. */
    confirmedAt: string;
  }>;
}

/** Returns the provider that fetches the catalogue from the model gateway. */
export function createChatModesProvider(deps: {
  request: (request: ApiRequest) => Promise<{ data: unknown }>;
  getLanguage: () => string;
}): CatalogProvider {
  return {
    id: defaultCatalogProviderId,
    async fetch({ scope: { scene }, signal }) {
      const { data } = await deps.request({
        method: 'GET',
        path: '/models/v2/chat-modes',
        query: { scene },
        // The server localises the names of the models.
        headers: { 'accept-language': deps.getLanguage() },
        signal,
      });
      return { response: data, confirmedAt: new Date().toISOString() };
    },
  };
}
