import {
  createMcpHandler,
  type McpHttpHandler,
  type McpServerFactory,
  Server,
} from '@modelcontextprotocol/server';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { refuseToolCall } from './call-control.ts';
import type { IdentityConnectorRuntimeService } from './identity-connector-runtime.ts';
import { parseMcpAdaptorRequestScope } from './request-scope.ts';
import {
  capabilityHeader,
  type CapabilityContext,
  type McpRuntimeCapabilities,
} from './runtime-capabilities.ts';

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'find'>;
  tools: Pick<
    IdentityConnectorRuntimeService,
    'callTool' | 'listResources' | 'listTools' | 'readResource'
  >;
}

/** Headers that tell a tool for which model and turn it is called. */
const forwardedHeader = /^x-(internal|dovri)-/;

/**
 * Speaks MCP with the agents. Each request stands for itself: it shows the capability of its session, and
 * without one there are no tools.
 */
export function createSessionHandler({ sessions, tools }: Deps): McpHttpHandler {
  const serve: McpServerFactory = ({ requestInfo }) => {
    const { headers } = requestInfo!;
    const session = findSession(requestInfo!, sessions);
    const server = new Server(
      { name: 'NuvikWork', version: getApplicationVersion() },
      { capabilities: { tools: {}, resources: {} } },
    );
    server.setRequestHandler('tools/list', async () => ({
      tools: session ? await tools.listTools(session) : [],
    }));
    server.setRequestHandler('tools/call', async ({ params }, { mcpReq }) => {
      if (!session) return refuseToolCall('MCP_CAPABILITY_DENIED');
      const { name, arguments: input = {} } = params;
      const { id, signal } = mcpReq;
      return runCancellable(session, id, (cancelled) =>
        tools.callTool(session, {
          name,
          input,
          callId: String(id),
          signal: AbortSignal.any([signal, cancelled]),
          headers: forwardedHeaders(headers),
        }),
      );
    });
    server.setRequestHandler('resources/list', async (_request, { mcpReq }) => ({
      resources: session ? await tools.listResources(session, mcpReq.signal) : [],
    }));
    server.setRequestHandler('resources/read', async ({ params }, { mcpReq }) => {
      if (!session) throw new ConnectorError('MCP_CAPABILITY_DENIED');
      return tools.readResource(session, params.uri, mcpReq.signal);
    });
    // It names a call that came with another request.
    server.setNotificationHandler('notifications/cancelled', ({ params }) => {
      if (params.requestId !== undefined) session?.calls.get(params.requestId)?.abort();
    });
    return server;
  };
  // A stream shows at once that somebody is at work, and its end that nobody waits any more.
  return createMcpHandler(serve, { responseMode: 'sse' });
}

/** The capability counts only at the address of its own conversation. */
function findSession(
  { headers, url }: Request,
  sessions: Deps['sessions'],
): CapabilityContext | undefined {
  const session = sessions.find(headers.get(capabilityHeader) ?? '');
  const { sourceChatId, subChatId } = parseMcpAdaptorRequestScope(new URL(url));
  const isOwn = session?.agent.chatId === sourceChatId && session?.agent.subChatId === subChatId;
  return isOwn ? session : undefined;
}

async function runCancellable<Result>(
  { calls }: CapabilityContext,
  id: string | number,
  work: (cancelled: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const cancelling = new AbortController();
  calls.set(id, cancelling);
  try {
    return await work(cancelling.signal);
  } finally {
    if (calls.get(id) === cancelling) calls.delete(id);
  }
}

function forwardedHeaders(headers: Headers): Map<string, string> {
  return new Map(
    Array.from(headers).filter(([name]) => forwardedHeader.test(name) && name !== capabilityHeader),
  );
}
