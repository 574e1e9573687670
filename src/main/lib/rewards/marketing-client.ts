import {
  codeAndDataEnvelope,
  createServiceClient,
  type ServiceClient,
  type ServiceClientOptions,
} from '#main/auth/api/service-client.ts';
import { createNuvikWorkApiConfig, noReadRetry } from '#main/lib/config/product-api/api-config.ts';

/**
 * Creates a client of the marketing service. Nothing is repeated, because each request belongs to one moment of one
 * identity.
 */
export function createMarketingClient(options: Partial<ServiceClientOptions> = {}): ServiceClient {
  return createServiceClient({
    baseUrl: () => createNuvikWorkApiConfig().baseUrl,
    envelope: codeAndDataEnvelope,
    errorCodes: { default: 'REWARD_REQUEST_FAILED' },
    readRetry: noReadRetry,
    ...options,
  });
}
