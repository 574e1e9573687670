import { createServiceClient } from '#main/auth/api/service-client.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { SEARCH_TOOLS } from '#shared/profile/manifest/feature-defaults.ts';
import { AgentServiceClient } from './agent-service-client.ts';

let client: AgentServiceClient | undefined;

export function getAgentServices(): AgentServiceClient {
  client ??= new AgentServiceClient({
    service: createServiceClient({ baseUrl: () => createNuvikWorkApiConfig().baseUrl }),
    log: createCategoryLogger('AgentServices'),
  });
  return client;
}

/** Returns whether a search server is set up and the organisation permits its use. */
export async function canSearchWeb(): Promise<boolean> {
  if (AppProfile.policy.disallowedSearchTools().includes(SEARCH_TOOLS.webSearch)) return false;
  return (await getAgentServices().getOffer()).search !== null;
}
