import {
  createMcpHandler,
  type McpHttpHandler,
  type McpServerFactory,
  Server,
} from '@modelcontextprotocol/server';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import {
  refuseToolCall,
  type IdentityConnectorRuntimeService,
} from './identity-connector-runtime.ts';
import {
  capabilityHeader,
  type CapabilityContext,
  type McpRuntimeCapabilities,
} from './runtime-capabilities.ts';

interface Parts {
  sessions: Pick<McpRuntimeCapabilities, 'find'>;
  tools: Pick<IdentityConnectorRuntimeService, 'list' | 'call'>;
}

/** Headers that tell a tool for which model and turn it is called. */
const forwardedHeader = /^x-(internal|dovri)-/;

/**
 * Speaks MCP with the agents. Each request stands for itself: it shows the capability of its session, and
 * without one there are no tools.
 */
export function createSessionHandler({ sessions, tools }: Parts): McpHttpHandler {
  const serve: McpServerFactory = ({ requestInfo }) => {
    const { headers } = requestInfo!;
    const session = sessions.find(headers.get(capabilityHeader) ?? '');
    const server = new Server(
      { name: 'NuvikWork', version: getApplicationVersion() },
      { capabilities: { tools: {} } },
    );
    server.setRequestHandler('tools/list', async () => ({
      tools: session ? await tools.list(session) : [],
    }));
    server.setRequestHandler('tools/call', async ({ params }, { mcpReq }) => {
      if (!session) return refuseToolCall('MCP_CAPABILITY_DENIED');
      const { name, arguments: input = {} } = params;
      const { id, signal } = mcpReq;
      return runCancellable(session, id, (cancelled) =>
        tools.call(session, {
          name,
          input,
          callId: String(id),
          signal: AbortSignal.any([signal, cancelled]),
          headers: forwardedHeaders(headers),
        }),
      );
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
