import { createApiSession } from '#main/auth/accounts.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { AgentServiceClient } from './agent-service-client.ts';

let client: AgentServiceClient | undefined;

export function getAgentServices(): AgentServiceClient {
  client ??= new AgentServiceClient({
    request: (request) => createApiSession().request(request),
    log: createCategoryLogger('AgentServices'),
  });
  return client;
}
