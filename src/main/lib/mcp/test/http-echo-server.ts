import { randomUUID } from 'node:crypto';
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { startServer } from '#test/http-servers.ts';

/** Starts an HTTP MCP server that uses sessions and requires a bearer token. */
export async function startHttpEchoServer(): Promise<{
  url: string;
  forgetSessions: () => void;
  changePassword: () => void;
  /** The texts of the tool calls that the server has carried out. */
  executed: string[];
  /** Adds a tool without sending a notification. */
  addTool: (name: string) => void;
  /** Makes every later tool listing time out, or lose its connection. */
  breakListing: (how: 'timeout' | 'reset' | undefined) => void;
  /** Accepts the next tool call, but answers it only when `released` resolves. */
  holdNextCall: (released: Promise<void>) => void;
  requests: { method: string; headers: IncomingHttpHeaders }[];
}> {
  const tools = ['echo'];
  const executed: string[] = [];
  const requests: { method: string; headers: IncomingHttpHeaders }[] = [];
  let listingFault: 'timeout' | 'reset' | undefined;
  let held: Promise<void> | undefined;
  let password = 'open';
  let session = randomUUID();
  const respond = async (request: IncomingMessage, response: ServerResponse): Promise<void> => {
    const { id, method, params } = JSON.parse((await text(request)) || '{}');
    requests.push({ method, headers: request.headers });
    const answer = (status: number, result?: object, error?: object): void => {
      const headers = { 'content-type': 'application/json', 'mcp-session-id': session };
      response.writeHead(status, headers);
      response.end((result ?? error) && JSON.stringify({ jsonrpc: '2.0', id, result, error }));
    };
    if (request.headers.authorization !== `Bearer ${password}`) answer(401);
    else if (request.method !== 'POST') answer(404);
    else if (method === 'initialize') {
      const { protocolVersion } = params;
      const serverInfo = { name: 'echo', version: '1' };
      answer(200, { protocolVersion, capabilities: { tools: {} }, serverInfo });
    } else if (request.headers['mcp-session-id'] !== session) answer(404);
    else if (id === undefined) answer(202);
    else if (method === 'tools/list' && listingFault === 'reset') request.socket.resetAndDestroy();
    else if (method === 'tools/list' && listingFault) {
      answer(200, undefined, { code: -32_001, message: 'Too slow' });
    } else if (method === 'tools/list') {
      const inputSchema = { type: 'object' };
      answer(200, { tools: tools.map((name) => ({ name, inputSchema })) });
    } else {
      const released = held;
      held = undefined;
      await released;
      executed.push(params.arguments.text);
      answer(200, { content: [{ type: 'text', text: params.arguments.text }] });
    }
  };
  const port = await startServer((request, response) => void respond(request, response));
  return {
    url: `http://127.0.0.1:${port}/mcp`,
    forgetSessions: () => (session = randomUUID()),
    requests,
    executed,
    holdNextCall: (released) => void (held = released),
    breakListing: (how) => (listingFault = how),
    addTool: (name) => tools.push(name),
    changePassword: () => (password = randomUUID()),
  };
}
