import { createServiceClient } from '#main/auth/api/service-client.ts';
import { createNuvikWorkApiConfig } from '#main/lib/config/product-api/api-config.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AgentServiceClient } from './agent-service-client.ts';

let client: AgentServiceClient | undefined;

export function getAgentServices(): AgentServiceClient {
  client ??= new AgentServiceClient({
    service: createServiceClient({ baseUrl: () => createNuvikWorkApiConfig().baseUrl }),
    log: createCategoryLogger('AgentServices'),
  });
  return client;
}
