import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { PluginContribution } from '#platform/agent-sdk/options.ts';
import type { DevizOvevMcpAdaptor } from './gateway/host-gateway.ts';
import { chatAddress } from './gateway/request-scope.ts';
import {
  capabilityHeader,
  type ToolAgent,
  type McpRuntimeCapabilities,
} from './gateway/runtime-capabilities.ts';

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'open'>;
  gateway: Pick<DevizOvevMcpAdaptor, 'ensureMcpAdaptorReady'>;
  /** Grows whenever the connectors offer something else. */
  toolListVersion: () => number;
}

/** The name of the application's own server, which is a part of every tool's name. */
export const builtinServerName = 'nk-builtin';

/**
 * Lets the agent of a conversation call tools, in its turns only. The answer belongs into the agent's
 * `loadPlugins`: each time that it is loaded again, the agent hears of changed tools.
 */
export function openAgentTools(
  agent: ToolAgent,
  { sessions, gateway, toolListVersion }: Deps,
): () => Promise<PluginContribution> {
  const { capability } = sessions.open(requireChatIdentityScope(), agent);
  return async () => {
    const { url: gatewayUrl, httpAuthToken } = await gateway.ensureMcpAdaptorReady();
    const url = chatAddress(gatewayUrl, agent.chatId, agent.subChatId);
    const headers = {
      'x-api-key': httpAuthToken,
      [capabilityHeader]: capability,
      // An agent connects anew, and asks for the tools again, when anything here has changed.
      'x-internal-tool-list': String(toolListVersion()),
    };
    return {
      name: builtinServerName,
      mcpServers: { [builtinServerName]: { type: 'http', url, headers } },
    };
  };
}
