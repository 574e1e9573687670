import {
  createMcpHandler,
  type McpHttpHandler,
  Server,
  type ServerContext,
} from '@modelcontextprotocol/server';
import * as z from 'zod';
import { getApplicationVersion } from '#main/lib/config/release.ts';
import { callOriginKey, callOriginSchema } from '#shared/mcp/call-origin.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { refuseToolCall } from './call-control.ts';
import type { IdentityConnectorRuntimeService } from './identity-connector-runtime.ts';
import { parseMcpAdaptorRequestScope } from './request-scope.ts';
import {
  type CapabilityContext,
  capabilityHeader,
  type McpRuntimeCapabilities,
} from './runtime-capabilities.ts';
import { readIpcCaller } from './socket-transport.ts';

interface Deps {
  sessions: Pick<McpRuntimeCapabilities, 'find' | 'findBySubChat'>;
  tools: IdentityConnectorRuntimeService;
}

/** What differs between the HTTP and the IPC endpoint. */
interface Endpoint {
  findSession: (meta: unknown) => CapabilityContext | undefined;
  headers: ReadonlyMap<string, string>;
  forwardedHeaders?: ReadonlyMap<string, readonly string[]>;
  isRelay: boolean;
}

const discoveryModeHeader = 'x-internal-tool-discovery-mode';
const progressSchema = z.object({ progressToken: z.union([z.string(), z.number()]) });

/** Serves MCP over HTTP. Every request is stateless and carries the token of its session. */
export function createSessionHandler({ sessions, tools }: Deps): McpHttpHandler {
  return createMcpHandler(
    ({ requestInfo }) => {
      const session = findHttpSession(requestInfo!, sessions);
      const headers = readToolHeaders(requestInfo!.headers);
      const server = createServer(tools, {
        findSession: () => session,
        ...headers,
        isRelay: false,
      });
      // The call to cancel arrived with an earlier request, on another server object.
      server.setNotificationHandler('notifications/cancelled', ({ params }) => {
        if (params.requestId !== undefined) session?.calls.get(params.requestId)?.abort();
      });
      return server;
    },
    // A stream stays alive while the user is being asked, and shows when the caller has gone.
    { responseMode: 'sse' },
  );
}

/** Creates the server for an agent in this process, which calls its tools without HTTP. */
export function createAgentServer({ sessions, tools }: Deps, token: string): Server {
  const findSession = () => sessions.find(token);
  return createServer(tools, { findSession, headers: new Map(), isRelay: false });
}

/** Creates the one server behind the IPC endpoint, whose callers name their conversation in `_meta`. */
export function createSharedIpcServer({ sessions, tools }: Deps): Server {
  const findSession = (meta: unknown): CapabilityContext | undefined => {
    const { sourceChatId, subChatId = '' } = readIpcCaller(meta);
    const session = sessions.findBySubChat(subChatId);
    return session?.agent.chatId === sourceChatId ? session : undefined;
  };
  return createServer(tools, { findSession, headers: new Map(), isRelay: true });
}

function createServer(tools: Deps['tools'], endpoint: Endpoint): Server {
  const server = new Server(
    { name: 'NuvikWork', version: getApplicationVersion() },
    { capabilities: { tools: { listChanged: endpoint.isRelay }, resources: {} } },
  );
  registerToolHandlers(server, tools, endpoint);
  registerResourceHandlers(server, tools, endpoint);
  return server;
}

function registerToolHandlers(server: Server, tools: Deps['tools'], endpoint: Endpoint): void {
  const { findSession, headers, forwardedHeaders, isRelay } = endpoint;
  server.setRequestHandler('tools/list', async (_request, { mcpReq: { _meta: meta, signal } }) => {
    const session = findSession(meta);
    const mode = headers.get(discoveryModeHeader);
    return { tools: session ? await tools.listTools(session, { signal, mode }) : [] };
  });
  server.setRequestHandler('tools/call', async ({ params }, { mcpReq }) => {
    const { id, signal, _meta: meta } = mcpReq;
    const session = findSession(meta);
    if (!session) return refuseToolCall('MCP_CAPABILITY_DENIED');
    const origin = callOriginSchema.safeParse(meta?.[callOriginKey]).data;
    return runCancellable(session, id, (cancelled) =>
      tools.callTool(session, {
        name: params.name,
        input: params.arguments ?? {},
        callId: String(id),
        origin: origin ?? { sessionId: readIpcCaller(meta).sessionId },
        signal: AbortSignal.any([signal, cancelled]),
        headers,
        forwardedHeaders,
        isRelayCall: isRelay,
        reportProgress: (progress) => reportProgress(mcpReq, progress),
      }),
    );
  });
}

function registerResourceHandlers(server: Server, tools: Deps['tools'], endpoint: Endpoint): void {
  server.setRequestHandler('resources/list', async (_request, { mcpReq }) => {
    const session = endpoint.findSession(mcpReq._meta);
    return { resources: session ? await tools.listResources(session, mcpReq.signal) : [] };
  });
  server.setRequestHandler('resources/read', async ({ params: { uri } }, { mcpReq }) => {
    const session = endpoint.findSession(mcpReq._meta);
    if (!session) throw new ConnectorError('MCP_CAPABILITY_DENIED');
    return endpoint.isRelay
      ? tools.routeResourceRead(session, uri, mcpReq.signal)
      : tools.readResource(session, uri, mcpReq.signal);
  });
}

/** Returns the token's session if the URL names exactly the conversation and application it was issued for. */
function findHttpSession(
  { headers, url }: Request,
  sessions: Deps['sessions'],
): CapabilityContext | undefined {
  const session = sessions.find(headers.get(capabilityHeader) ?? '');
  if (!session) return undefined;
  const { chatId, subChatId, catalogContext } = session.agent;
  const scope = parseMcpAdaptorRequestScope(new URL(url));
  const isOwn =
    scope.sourceChatId === chatId &&
    scope.subChatId === subChatId &&
    scope.appUpstreamName === catalogContext?.appUpstreamName &&
    scope.executionScopeId === catalogContext?.executionScope?.id;
  return isOwn ? session : undefined;
}

async function runCancellable<Result>(
  { calls }: CapabilityContext,
  id: string | number,
  work: (cancelled: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const cancellation = new AbortController();
  calls.set(id, cancellation);
  try {
    return await work(cancellation.signal);
  } finally {
    if (calls.get(id) === cancellation) calls.delete(id);
  }
}

function reportProgress(request: ServerContext['mcpReq'], progress: { progress: number }): void {
  const token = progressSchema.safeParse(request._meta).data;
  if (!token) return;
  const params = { ...progress, ...token };
  // If the caller has gone, the call's signal reports that.
  request.notify({ method: 'notifications/progress', params }).catch(() => {});
}

/** Returns the headers that tell a tool about the calling session, model and turn. */
function readToolHeaders(all: Headers): Pick<Endpoint, 'headers' | 'forwardedHeaders'> {
  const headers = new Map<string, string>();
  const forwardedHeaders = new Map<string, string[]>();
  for (const [name, value] of all) {
    if (name === capabilityHeader) continue;
    if (name.startsWith('x-internal-')) headers.set(name, value);
    // The HTTP server has joined the values of a repeated header.
    if (name.startsWith('x-dovri-')) forwardedHeaders.set(name, value.split(', '));
  }
  return { headers, forwardedHeaders };
}
