import type { Server, Transport } from '@modelcontextprotocol/server';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { PluginContribution } from '#platform/agent-sdk/options.ts';
import { builtinServerName } from '#shared/mcp/tool-names.ts';
import { buildMcpAdaptorHeaders } from './gateway/adaptor-headers.ts';
import type { DevizOvevMcpAdaptor } from './gateway/host-gateway.ts';
import { formatSessionUrl } from './gateway/request-scope.ts';
import {
  capabilityHeader,
  type McpRuntimeCapabilities,
  type ToolAgent,
} from './gateway/runtime-capabilities.ts';

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'open'>;
  gateway: Pick<DevizOvevMcpAdaptor, 'ensureMcpAdaptorReady' | 'prepareForRequests'>;
  /** Creates the server for an agent in this process. */
  createAgentServer: (token: string) => Promise<Pick<Server, 'connect'>>;
  /** Returns a number that grows whenever the tools on offer change. */
  toolListVersion: () => number;
}

/** An engine session's access to the gateway. */
export interface AgentTools {
  /** Returns the `nk-builtin` entry for the MCP configuration of any engine. */
  getServerEntry: () => Promise<{ type: 'http'; url: string; headers: Record<string, string> }>;
  /** Returns the same tools as a plugin of the agent SDK. Loading it again picks up changed tools. */
  loadPlugin: () => Promise<PluginContribution>;
}

/** Issues a capability that lets the conversation's engine list tools, and call them during its turns. */
export function openAgentTools(
  session: ToolAgent,
  { sessions, gateway, createAgentServer, toolListVersion }: Deps,
): AgentTools {
  const catalogContext = session.catalogContext ?? grantApplicationTools(session);
  const agent = catalogContext ? { ...session, catalogContext } : session;
  const context = sessions.open(requireChatIdentityScope(), agent);
  const getServerEntry: AgentTools['getServerEntry'] = async () => {
    gateway.prepareForRequests();
    const { url: gatewayUrl, httpAuthToken } = await gateway.ensureMcpAdaptorReady();
    const url = formatSessionUrl(gatewayUrl, {
      sourceChatId: agent.chatId,
      subChatId: agent.subChatId,
      appUpstreamName: agent.catalogContext?.appUpstreamName,
      executionScopeId: agent.catalogContext?.executionScope?.id,
    });
    const headers = {
      ...buildMcpAdaptorHeaders({ httpAuthToken }),
      [capabilityHeader]: context.token,
      // A changed entry makes the engine reconnect and list the tools again.
      'x-internal-tool-list': String(toolListVersion()),
    };
    return { type: 'http', url, headers };
  };
  const connect = async (transport: Transport): Promise<void> =>
    (await createAgentServer(context.token)).connect(transport);
  let server = { version: toolListVersion(), connect };
  const loadPlugin: AgentTools['loadPlugin'] = async () => {
    // Another server object makes the agent reconnect and list the tools again.
    if (server.version !== toolListVersion()) server = { version: toolListVersion(), connect };
    const entry = { type: 'in-process' as const, server, authorizesCalls: true };
    return { name: builtinServerName, mcpServers: { [builtinServerName]: entry } };
  };
  return { getServerEntry, loadPlugin };
}

/** Gives an application's own agent the tools that it has declared, until its session closes. */
function grantApplicationTools({
  policy: { application },
  closed: signal = new AbortController().signal,
}: ToolAgent): ToolAgent['catalogContext'] {
  if (!application?.agent) return undefined;
  const { serverName: appUpstreamName, agent } = application;
  const executionScope = { id: 'agent', signal, appUpstreamName, tools: agent.tools };
  return { appUpstreamName, executionScope };
}
